/*
 * Creates and edits product lines, each a rule within one parent range, on top of the shared
 * operations of createRangeRecords. Create fills the common fields through begun, while update has
 * to pass editable first; both then check the parent, copy the rule and hand the whole record to
 * put. Assignments are only read here, to find a line's holders.
 */
import type { Clock, Store } from "@plenvaro/core";
import type { AssignmentRecords } from "../assignments/assignment-records.ts";
import { RoleError } from "../role-error.ts";
import {
  createRangeRecords,
  type NamedRangeInput,
  type ProductLine,
  type SharedRangeOperations,
} from "./range-records.ts";
import type { RangeRef } from "./range.ts";

export type ProductLineInput = NamedRangeInput & Pick<ProductLine, "parent" | "rule">;
export type ProductLinePatch = Partial<Pick<ProductLine, "name" | "parent" | "rule" | "origin">>;

/** Assignments name a line by its id, so a change of the line changes no assignment. */
export interface ProductLines extends SharedRangeOperations<ProductLine> {
  create(input: ProductLineInput): ProductLine;
  update(id: string, patch: ProductLinePatch): ProductLine;
  /** Another brand's is not found. */
  require(id: string, workspace_id: string): ProductLine;
}

export const PRODUCT_LINE_PARENT_KINDS: readonly string[] = ["store", "account", "market"];

const WORDING = { noun: "产品线 ", nameless: "产品线要有名字", missing: "没有这条产品线" };

export function createProductLines(store: Store, clock: Clock, assignments: AssignmentRecords): ProductLines {
  // A holder carries the line itself among its ranges. The shared delete counts these holders and
  // refuses while there are some.
  const holdersOf = (line: ProductLine) =>
    assignments
      .list({ workspace_id: line.workspace_id })
      .filter(({ ranges }) => ranges.some(({ kind, id }) => kind === "product_line" && id === line.id));
  const lines = createRangeRecords({
    store,
    clock,
    table: "product_lines",
    idPrefix: "pl",
    wording: WORDING,
    holdersOf,
  });

  return {
    ...lines.shared,
    require: lines.found,
    create: (input) =>
      lines.put({ ...lines.begun(input), parent: checkedParent(input.parent), rule: structuredClone(input.rule) }),

    update(id, patch) {
      // Throws for an unknown id and for a superseded line, before anything is written.
      const line = lines.editable(id);
      const parent = checkedParent(patch.parent ?? line.parent);
      return lines.put({ ...lines.edited(line, patch), parent, rule: structuredClone(patch.rule ?? line.rule) });
    },
  };
}

function checkedParent({ kind, id }: RangeRef): RangeRef {
  // A new object with these two fields alone, so nothing else on the caller's parent gets stored.
  if (PRODUCT_LINE_PARENT_KINDS.includes(kind)) return { kind, id };
  throw new RoleError("invalid_input", `产品线只能切在店铺 / 平台账号 / 市场里面，给的是 ${kind}`);
}
