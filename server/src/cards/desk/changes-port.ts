/*
 * Lists, cancels and reconciles one brand's changes, finding the card of each to settle what the
 * caller may do. Listing quietly leaves out what they may not see, while the other two throw
 * before anything is changed.
 */
import { placeOf, type ChangesPort } from "@plenvaro/api";
import type { ChangeRecord } from "@plenvaro/contracts";
import type { Txn } from "@plenvaro/txn";
import type { Brand } from "../../assembly/brand.ts";
import { DEFAULT_PAGE_SIZE } from "./card-lists.ts";
import type { CardRights } from "./card-rights.ts";
import { readPage } from "./paging.ts";

/** What a person does with the changes of one brand. Their rights to a change are those to its card. */
export function createChangesPort({ id: workspace_id, cards }: Brand, txn: Txn, rights: CardRights): ChangesPort {
  // Undefined when the change has no card or the card isn't found in this brand. Seeing and
  // reconciling are then left to owners.
  const cardOf = ({ approval_item_id }: ChangeRecord) =>
    approval_item_id === undefined ? undefined : cards.get(approval_item_id);

  return {
    list(caller, { status, cursor, limit = DEFAULT_PAGE_SIZE }) {
      // The cursor holds one number, the row of a change, and the next page continues from there.
      const before = placeOf<[number]>(cursor, 1)?.[0];
      const seesAll = rights.maySee(caller, undefined);
      const source = {
        following: (count: number) =>
          txn.runtime.store
            .pageChanges({ workspace_id, status }, count, before)
            .map(({ id, row }) => ({ id, place: [row] })),
        open(id: string) {
          const change = cards.getChange(id);
          return change && (seesAll || rights.maySee(caller, cardOf(change))) ? change : undefined;
        },
      };
      // True when `open` may drop changes for lack of rights, which can't happen to an owner.
      return readPage(source, limit, !seesAll);
    },

    async cancel(caller, id) {
      const change = cards.requireChange(id);
      rights.assertMayCancel(caller, change, cardOf(change));
      return cards.cancel(id);
    },

    async reconcile(caller, id, outcome) {
      rights.assertMaySettle(caller, cardOf(cards.requireChange(id)));
      return cards.reconcile(id, outcome);
    },
  };
}
