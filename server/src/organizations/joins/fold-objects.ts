import { hash } from "node:crypto";
import {
  storeRangeKey,
  unionRule,
  type JoinChoice,
  type JoinComparison,
  type OrgObject,
  type ProductLineObject,
  type RangeGroupObject,
} from "@plenvaro/catalog";
import type { RangeRef, RoleStore } from "@plenvaro/roles";
import type { ObjectChoice } from "./join-card.ts";
import type { Alias, JoinRecord, JoinStore } from "./join-store.ts";

type OwnObject = RangeGroupObject | ProductLineObject;
type Origin = { workspace_id: string; person_id: string };

/** Gives the company the person's objects, row by row as chosen. Doing it again changes nothing more. */
export function foldObjects(
  roles: RoleStore,
  store: JoinStore,
  join: JoinRecord,
  picks: readonly ObjectChoice[],
): Alias[] {
  const { rangeGroups, productLines } = roles;
  const { person_id, source_workspace_id, objects, stores } = join.payload;
  const origin = { workspace_id: source_workspace_id, person_id };
  const aliases: Alias[] = [];

  /** A range that means something only in the personal workspace stays behind. */
  function inCompany(range: RangeRef): RangeRef[] {
    if (range.kind === "brand") return [];
    if (range.kind !== "product_line") return [range];
    const alias = aliases.find(({ kind, from }) => kind === "product_line" && from === range.id);
    return alias ? [{ kind: range.kind, id: alias.to }] : [];
  }

  function create(mine: OwnObject): string {
    const id = `${mine.kind === "range_group" ? "rg" : "pl"}_${hash("sha256", join.id + mine.id).slice(0, 20)}`;
    if (recordsOf(roles, mine.kind).get(id)) return id;
    const copy = { id, workspace_id: join.workspace_id, name: mine.name, origin, created_by: person_id };
    if (mine.kind === "range_group")
      return rangeGroups.create({ ...copy, members: mine.members.flatMap(inCompany) }).id;
    return productLines.create({ ...copy, parent: mine.parent, rule: mine.rule }).id;
  }

  function merge(mine: OwnObject, id: string, name: string): void {
    if (mine.kind === "range_group") {
      const members = [...rangeGroups.require(id, join.workspace_id).members, ...mine.members.flatMap(inCompany)];
      rangeGroups.update(id, { name, members });
    } else {
      productLines.update(id, { name, rule: unionRule(productLines.require(id, join.workspace_id).rule, mine.rule) });
    }
  }

  /** The id of the company's object that stands for the person's from now on. */
  function adopt(mine: OwnObject, theirs: OrgObject | undefined, choice: JoinChoice, pick?: ObjectChoice): string {
    const kept = theirs && recordsOf(roles, mine.kind).get(theirs.id);
    // The company's may have been deleted or merged away while the card waited.
    if (choice === "create" || !kept || kept.superseded_by !== undefined) return create(mine);
    if (choice === "merge") merge(mine, kept.id, pick?.name_choice === "personal" ? mine.name : kept.name);
    return kept.id;
  }

  for (const row of objects) {
    const { mine, theirs } = row;
    const pick = picks.find(({ unique_key }) => unique_key === row.unique_key);
    const choice = choiceOf(row, pick);
    if (choice === "skip") continue;
    if (mine.kind === "store_range") {
      const shop = stores.find(({ range }) => range.id === mine.id);
      if (shop && choice === "create") store.putStoreRange(storeRangeKey(shop), shop);
      continue;
    }
    const to = adopt(mine, theirs, choice, pick);
    keepPersonalAlias(roles, mine, origin, to);
    aliases.push({ kind: mine.kind, from: mine.id, to });
  }
  return aliases;
}

/** A choice that the row doesn't offer does nothing, rather than something that the decider didn't ask for. */
function choiceOf({ options, suggested }: JoinComparison<OrgObject>, pick: ObjectChoice | undefined): JoinChoice {
  return pick ? (options.find((option) => option === pick.chosen) ?? "skip") : suggested;
}

/** The person's object stays, read-only, and leads to the company's. One that was deleted meanwhile is put back. */
function keepPersonalAlias(roles: RoleStore, mine: OwnObject, origin: Origin, to: string): void {
  const { id, name } = mine;
  const records = recordsOf(roles, mine.kind);
  const alias = { id, name, workspace_id: origin.workspace_id, origin, superseded_by: to };
  if (records.get(id)) records.supersede(id, to);
  else if (mine.kind === "range_group") roles.rangeGroups.create({ ...alias, members: mine.members });
  else roles.productLines.create({ ...alias, parent: mine.parent, rule: mine.rule });
}

export function recordsOf(roles: RoleStore, kind: Alias["kind"]): RoleStore["rangeGroups" | "productLines"] {
  return kind === "range_group" ? roles.rangeGroups : roles.productLines;
}
