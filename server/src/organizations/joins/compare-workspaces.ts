import {
  comparison,
  deriveStoreRanges,
  joinSummary,
  matchOrgObjects,
  orgUniqueKey,
  pickBest,
  type JoinVerdict,
  type OrgObject,
  type StoreRangeRow,
} from "@plenvaro/catalog";
import type { RoleStore } from "@plenvaro/roles";
import type { Org } from "../org.ts";
import type { JoinRecord } from "./join-store.ts";

type Payload = JoinRecord["payload"];

/** One row for each of the person's objects, beside the company's that is most like it. */
export function compareWorkspaces(roles: RoleStore, personal: Org, company: Org): Pick<Payload, "objects" | "stores"> {
  const stores = storesOf(roles, personal);
  // Product lines come first, since a range group may hold one.
  const mine: OrgObject[] = [
    ...personal.existingOrgObjects("product_line"),
    ...personal.existingOrgObjects("range_group"),
    ...stores.map(({ range, ...store }) => ({ kind: "store_range" as const, id: range.id, ...store })),
  ];
  const theirs = (["product_line", "range_group", "store_range"] as const).flatMap((kind) =>
    company.existingOrgObjects(kind),
  );
  const taken = new Set<string>();
  const objects = mine.map((object) => {
    // A choice names its row by this key, and the person may have two objects that count as the same.
    const key = orgUniqueKey(object);
    const unique_key = taken.has(key) ? `${key}#${object.id}` : key;
    taken.add(key);
    const best = pickBest(
      theirs,
      (candidate) => matchOrgObjects(object, candidate),
      (candidate) => candidate,
    );
    return comparison(object.kind, unique_key, object, best);
  });
  return { objects, stores };
}

export function summaryOf({ objects, connections }: Payload): string {
  const count = (wanted: JoinVerdict) => objects.filter(({ verdict }) => verdict === wanted).length;
  const counts = { same: count("same"), similar: count("similar"), missing: count("missing") };
  return joinSummary({ counts, connections, objects });
}

/** The range of the whole personal workspace is no shop that the company could have. */
function storesOf(roles: RoleStore, personal: Org): StoreRangeRow[] {
  const { workspace_id } = personal;
  const isLive = ({ superseded_by }: { superseded_by?: string }) => superseded_by === undefined;
  return deriveStoreRanges({
    assignment_ranges: roles.assignments.listByWorkspace(workspace_id).flatMap(({ ranges }) => ranges),
    range_groups: roles.rangeGroups.list(workspace_id).filter(isLive),
    product_lines: roles.productLines.list(workspace_id).filter(isLive),
  }).filter(({ range }) => range.kind !== "brand");
}
