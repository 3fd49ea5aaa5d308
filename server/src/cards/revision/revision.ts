/*
 * Checks who may revise a card before passing the request to the reviser, and turns its results
 * into what callers expect. Requests from a person go through a rights check and act under that
 * person's own position; a stale redraft has no caller, so it picks a holder of the card's role
 * instead. The card tools get the same reviser, so they share its guard against overlapping
 * rewrites.
 */
import { ApiError, type CardCaller } from "@plenvaro/api";
import type { RevisionPort } from "@plenvaro/api/routes/cards/lifecycle";
import type { ApprovalItem } from "@plenvaro/contracts";
import type { ToolCall, ToolResult } from "@plenvaro/contracts/runs";
import type { Brand } from "../../assembly/brand.ts";
import { cards } from "../feature.ts";
import { actingFor } from "../index.ts";
import { createCardToolCaller } from "./card-tools.ts";
import { AUTOMATIC_FEEDBACK } from "./earlier-drafts.ts";
import { notRewritten } from "./not-rewritten.ts";
import { createCardReviser } from "./reviser.ts";
import { settleStagedOnDecided, stagedNotesOf } from "./staged-notes.ts";

const STALE_REDRAFT_ASK = `${AUTOMATIC_FEEDBACK}这一稿放了很久还没有人批。按现在的时间重写一遍：意思不变，过时的日期和说法改掉，不加新的承诺。`;

/** What `brand.use(cardRevision)` gives. */
export interface Revision extends RevisionPort {
  /** A rewrite that no person asked for. It acts for `for_person` while they hold the card's role, else for its first holder. */
  redraftStale(
    card: ApprovalItem,
    instruction?: string,
    for_person?: string,
  ): Promise<"rewritten" | "failed" | "unsupported">;
  callTool(call: ToolCall): Promise<ToolResult>;
  settleNotes(card_id: string): Promise<void>;
}

export async function createRevision(brand: Brand): Promise<Revision> {
  const { rights } = await brand.use(cards);
  const reviser = createCardReviser(brand);

  function requestOf(caller: CardCaller, id: string) {
    const item = brand.cards.require(id);
    rights.assertMaySettle(caller, item);
    const actor = actingFor(brand, caller.person_id, item.role_id);
    if (!actor) throw new ApiError("forbidden", "你在这个品牌里没有岗位");
    return { item, actor };
  }

  return {
    async revise(caller, id, { feedback, revert, version }) {
      const request = requestOf(caller, id);
      // A caller that saw revision 4 gets a conflict once the card is at 5. Leaving the version
      // out skips the check.
      if (version !== undefined && version !== request.item.revision) {
        throw new ApiError("conflict", "这张卡已经变了，刷新后再改");
      }
      return (
        (await reviser.revise({ ...request, text: feedback, revert })) ?? notRewritten("这一类卡没法改稿，卡没动。")
      );
    },

    restage: async (caller, id, { feedback }) => reviser.restage({ ...requestOf(caller, id), feedback }),

    async redraftStale(item, text = STALE_REDRAFT_ASK, for_person) {
      const holders = brand.server.roles.assignments
        .listByWorkspace(brand.id)
        .filter(({ role_id, revoked_at }) => role_id === item.role_id && !revoked_at);
      // With no for_person, or one who no longer holds the role, the first unrevoked assignment is
      // taken.
      const held = holders.find(({ person_id }) => person_id === for_person) ?? holders[0];
      const actor = held && actingFor(brand, held.person_id, held.role_id);
      const result = actor && (await reviser.revise({ item, text, actor, auto: true }));
      // Covers both a role that nobody can act for and a card that no rewriter handles.
      if (!result) return "unsupported";
      // A scheduled-task card handed to a run counts as rewritten here, though its new card may
      // not exist yet.
      return result.outcome === "not_rewritten" ? "failed" : "rewritten";
    },

    callTool: createCardToolCaller(brand, reviser),

    async settleNotes(card_id) {
      const card = brand.cards.get(card_id);
      // A card that can't be found is passed over, and one in a state that is neither passed nor
      // dropped settles nothing.
      if (card) await settleStagedOnDecided(card, () => stagedNotesOf(brand));
    },
  };
}
