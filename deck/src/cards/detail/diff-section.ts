import { isRecord } from "@quorvane-ai/kiv-util-values/guards";
import type { CardDetail } from "../deck-card.ts";
import { type Fields, firstText } from "../fields.ts";
import type { DiffRow, DiffSection } from "./section.ts";
import { isHiddenKey } from "./strip-secrets.ts";
import { fullText } from "./values.ts";

/** The field of a change that isn't made of fields. */
const WHOLE_VALUE = "value";

export function buildDiffSection(
  diff: CardDetail["diff"],
  payload: Fields,
  consumed: Set<string>,
): DiffSection | undefined {
  if (!diff && payload.before === undefined && payload.after === undefined) return undefined;
  const seen = new Set<string>();
  const rows = [
    ...collectDiffRows(payload.before, payload.after, seen),
    ...collectDiffRows(diff?.before, diff?.after, seen),
  ];
  if (rows.length === 0) return undefined;
  consumed.add("before").add("after").add("diff_summary").add("diff_text");
  const summary = firstText(diff?.summary, payload.diff_summary, payload.diff_text);
  return { id: "diff", kind: "diff", title: "变更对比", rows, ...(summary && { summary }) };
}

/** A row for each field that `seen` doesn't hold yet, and holds afterwards. */
function collectDiffRows(before: unknown, after: unknown, seen: Set<string>): DiffRow[] {
  const [old, next] = [sideOf(before), sideOf(after)];
  const rows: DiffRow[] = [];
  for (const field of Object.keys(old).concat(Object.keys(next))) {
    if (seen.has(field) || isHiddenKey(field)) continue;
    seen.add(field);
    rows.push({ field, before: textAt(old, field), after: textAt(next, field) });
  }
  return rows;
}

/** A plain value stays in view even where the other side is a record. */
function sideOf(value: unknown): Fields {
  if (isRecord(value)) return value;
  return value === undefined || value === null ? {} : { [WHOLE_VALUE]: value };
}

function textAt(side: Fields, field: string): string {
  return Object.hasOwn(side, field) ? fullText(side[field]) : "";
}
