/*
 * Shows the payload fields that earlier section builders left over. The builders that claim keys
 * have to run first, since `consumed` is only read here. Each remaining entry becomes either a
 * table or a row in one "fields" section, which comes before the tables whatever the payload's
 * order. A value that formats to nothing gets no row.
 */
import { isRecord } from "@quorvane-ai/kiv-util-values/guards";
import { type Fields, tableOf } from "../fields.ts";
import { amountOf, moneyText } from "../money.ts";
import type { DetailSection, KvRow, TableSection } from "./section.ts";
import { formatKvValue, type Names, toTableCell } from "./values.ts";

/** Records that share no fields would make a table that grows with the square of their number. */
const MOST_COLUMNS = 24;

/** What ties a card to its machinery, or shows elsewhere on it. */
const UNLISTED = new Set([
  "change_id",
  "kind",
  "form",
  "approved_draft_hash",
  "zh_slots",
  "options",
  "revise_chain",
  "commitment_known",
  "outward_internal",
  "outward_public",
  "outward_retried",
]);

const FIELD_LABELS = tableOf({
  target: "对象",
  field: "字段",
  money: "金额",
  notes: "备注",
  reason: "原因",
  channel: "渠道",
  to: "发给",
  recipients: "收件人",
  cc: "抄送",
  bcc: "密送",
  reply_to: "回复地址",
  attachments: "附件",
  title: "标题",
  text: "内容",
  summary: "摘要",
  question: "问题",
  answer: "回答",
  rule: "规矩",
  detail_lines: "说明",
  takes: "一并交接的",
  count: "数量",
  items: "条目",
  candidates: "候选",
  affected: "受影响的",
  hold_until: "不早于此时发送",
  manual_send: "由人手动发送",
  child_change_ids: "须先施行的改动",
  redaction_preview: "脱敏预览",
});

/** All that no other section took: a table for each list of records, and a row for every other value. */
export function buildPayloadSections(payload: Fields, consumed: ReadonlySet<string>, names: Names): DetailSection[] {
  const rows: KvRow[] = [];
  const tables: DetailSection[] = [];
  for (const [key, value] of Object.entries(payload)) {
    if (consumed.has(key) || UNLISTED.has(key)) continue;
    // An empty array passes `every` too, but has no fields, so `tableSection` declines it and
    // `formatKvValue` then drops it. A list with too many columns also falls through, and is shown
    // as JSON in a row.
    const table = Array.isArray(value) && value.every(isRecord) ? tableSection(key, value) : undefined;
    if (table) {
      tables.push(table);
      continue;
    }
    // Wrapped alone, so that `amountOf` can't fall back to the payload's `after`. Money without
    // both an amount and a currency is shown as it stands.
    const money = key === "money" ? amountOf({ money: value }) : undefined;
    const shown = formatKvValue(money ? moneyText(money) : value, names);
    if (shown) rows.push({ label: labelOfField(key), ...shown });
  }
  return rows.length > 0 ? [{ id: "fields", kind: "kv", title: "详情", rows }, ...tables] : tables;
}

function tableSection(key: string, records: Fields[]): TableSection | undefined {
  // Columns are the union of all keys in order of first appearance: {a, b} and {b, c} give a, b,
  // c, and the first record's row ends in null.
  const fields = [...new Set(records.flatMap((record) => Object.keys(record)))];
  if (fields.length === 0 || fields.length > MOST_COLUMNS) return undefined;
  return {
    id: `table:${key}`,
    kind: "table",
    title: labelOfField(key),
    columns: fields.map(labelOfField),
    rows: records.map((record) =>
      fields.map((field) => (Object.hasOwn(record, field) ? toTableCell(record[field]) : null)),
    ),
  };
}

function labelOfField(key: string): string {
  return FIELD_LABELS.get(key) ?? key;
}
