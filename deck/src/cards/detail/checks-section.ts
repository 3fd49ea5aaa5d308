/*
 * Gathers check results from the precheck, the outward check and the payload's own lists into one
 * section of labelled rows. Precheck pairs become rows directly, while outward hits and payload
 * entries go through `checkRow`, which accepts several spellings of the same field. `labelOfCheck`
 * and `normalizeCheckStatus` serve both ways. Payload lists that were read are noted in
 * `consumed`, which the caller shares between sections.
 */
import type { OutwardCheck } from "@plenvaro/contracts";
import { listOf, recordOf } from "@plenvaro/contracts/lenient";
import { type Fields, firstText, tableOf } from "../fields.ts";
import type { CheckRow, ChecksSection, CheckStatus } from "./section.ts";
import { fullText } from "./values.ts";

const OUTWARD_PREFIX = "outward_check:";

const CHECK_LABELS = tableOf({
  secrets: "密钥与敏感信息",
  text: "正文",
  hold_until: "发送时间",
  kind: "卡片种类",
  outward_check: "对外文字检查",
  duplicate: "重复",
  commitment: "承诺",
  leak: "内部信息",
  test_marker: "测试标记",
  classification: "内部分类",
  score: "内部评分",
  fencing: "外来文字已隔离",
  fact: "事实",
  error: "出错",
});

const STATUS_WORDS: Record<CheckStatus, string[]> = {
  pass: ["ok", "pass", "passed", "within", "clean"],
  warn: ["warn", "warning", "review", "empty", "confirmed"],
  fail: ["fail", "failed", "error", "block", "blocked", "gate_error", "flagged"],
};
const STATUSES: readonly CheckStatus[] = ["pass", "warn", "fail"];

/** The lists in which a proposer reports checks of its own. */
const CHECK_LISTS = ["checks", "issues", "findings", "warnings"];

/**
 * `true` and " Passed " both give "pass". A number or an unlisted word gives undefined, which
 * leaves the row without a verdict.
 */
export function normalizeCheckStatus(value: unknown): CheckStatus | undefined {
  if (typeof value === "boolean") return value ? "pass" : "fail";
  const word = typeof value === "string" ? value.trim().toLowerCase() : "";
  return STATUSES.find((status) => STATUS_WORDS[status].includes(word));
}

/**
 * "outward_check:leak" becomes "对外文字检查（内部信息）". A key without a label is shown as it is.
 */
export function labelOfCheck(key: string): string {
  const label = CHECK_LABELS.get(key);
  if (label !== undefined || !key.startsWith(OUTWARD_PREFIX)) return label ?? key;
  const rest = key.slice(OUTWARD_PREFIX.length).trim();
  return rest === "" ? "对外文字检查" : `对外文字检查（${CHECK_LABELS.get(rest) ?? rest}）`;
}

export function buildChecksSection(
  checks: { precheck: Record<string, string>; outward_check?: OutwardCheck },
  payload: Fields,
  consumed: Set<string>,
): ChecksSection | undefined {
  const rows: CheckRow[] = [
    ...Object.entries(checks.precheck).map(([key, outcome]) => ({
      label: labelOfCheck(key),
      status: normalizeCheckStatus(outcome),
    })),
    ...outwardRows(checks.outward_check),
  ];
  for (const key of CHECK_LISTS) {
    // A value that isn't a list stays out of `consumed`, so that a later section can still show
    // it.
    if (!Array.isArray(payload[key])) continue;
    for (const entry of listOf(payload[key])) rows.push(checkRow(entry));
    consumed.add(key);
  }
  if (rows.length === 0) return undefined;
  // A row without a verdict opens the section as well, since undefined isn't "pass".
  return {
    id: "checks",
    kind: "checks",
    title: "检查",
    rows,
    default_open: rows.some(({ status }) => status !== "pass"),
  };
}

function outwardRows(check: OutwardCheck | undefined): CheckRow[] {
  if (!check) return [];
  const { status, hits } = check;
  // A check without hits still gets one row, to carry its status; the empty kind leaves the bare
  // prefix, which has a label of its own.
  const entries = hits.length > 0 ? hits : [{ kind: "" }];
  // `status` comes after the spread, so the status of the whole check applies to each hit.
  return entries.map((hit) => checkRow({ ...hit, kind: OUTWARD_PREFIX + hit.kind, status }));
}

function checkRow(value: unknown): CheckRow {
  const entry = recordOf(value);
  const kind = firstText(entry.kind, entry.key);
  // `??` rather than `||`, so that `ok: false` counts as stated and becomes "fail".
  const stated = entry.status ?? entry.ok ?? entry.passed ?? entry.result ?? entry.severity;
  // Used when no status is stated: a "fact" or "error" fails, another kind warns, and an entry
  // without a kind has no verdict. A stated but unknown word doesn't fall back to this.
  const implied = kind && (kind === "fact" || kind === "error" ? "fail" : "warn");
  const [quote, prior] = [firstText(entry.quote), firstText(entry.prior)];
  const parts = [
    firstText(entry.detail, entry.message, entry.summary),
    quote && `“${quote}”`,
    prior && `已说过：${prior}`,
  ];
  const detail = parts.filter(Boolean).join(" · ");
  return {
    label: firstText(entry.label, entry.name, entry.id, entry.rule) ?? (kind ? labelOfCheck(kind) : fullText(value)),
    status: normalizeCheckStatus(stated ?? implied),
    ...(detail && { detail }),
  };
}
