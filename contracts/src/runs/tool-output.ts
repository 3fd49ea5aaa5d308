import { isCount, isRecord } from "@quorvane-ai/kiv-util-values/guards";
import { cutText } from "../text/cut-text.ts";
import { listOf, recordOf, textOf, textsOf } from "../text/lenient.ts";

/** How many characters of JSON the rows of one tool result may take. */
export const TOOL_RESULT_LIST_BUDGET = 12_000;

const GENERIC_NEXT_HINT = "要看后面的，缩小范围或加筛选再调一次";
const DEEPEST_LIST_PATH = 3;

export interface Page {
  total: number;
  offset: number;
  returned: number;
  /** Present only while rows remain. */
  next_offset?: number;
  /** Tells the model what it got and how to ask for the rest. */
  next: string;
}

export interface PagingOptions {
  /** As the model sent it. */
  offset?: unknown;
  /** As the model sent it. Without one, only the budget ends the page. */
  limit?: unknown;
  budgetChars?: number;
  /** The rows are the requested page already. */
  sliced?: boolean;
  total?: number;
}

/** A text or a list that was cut. `field` is "text", or names the list. */
export interface ClipHintInput {
  field: string;
  total: number;
  shown: number;
  offset: number;
}

export interface FoundList {
  path: string[];
  list: unknown[];
}

/** A page of rows within the budget, and never less than one row. There is no `page` when the rows are all there is. */
export function pageRows<Row>(all: readonly Row[], options: PagingOptions = {}): { rows: Row[]; page?: Page } {
  const asked = recordOf(options);
  const given = listOf(all) as Row[];
  const offset = wholeNumber(asked.offset, 0) ?? 0;
  const isSliced = asked.sliced === true;
  const window = isSliced ? given : given.slice(offset, offset + (wholeNumber(asked.limit, 1) ?? Infinity));
  const total = isCount(asked.total) ? asked.total : given.length + (isSliced ? offset : 0);
  const rows = rowsWithin(window, wholeNumber(asked.budgetChars, 0) ?? TOOL_RESULT_LIST_BUDGET);
  const end = offset + rows.length;
  if (offset === 0 && end >= total) return { rows };
  const next = pageNote(total, offset, end);
  return { rows, page: { total, offset, returned: rows.length, ...(end < total && { next_offset: end }), next } };
}

/** The list of two or more items that takes the most room in a result. Lists are not searched inside. */
export function longestList(root: unknown): FoundList | undefined {
  let longest: FoundList | undefined;
  let longestSize = 0;
  for (const found of listsIn(root, [])) {
    const size = jsonLength(found.list);
    if (size > longestSize) [longest, longestSize] = [found, size];
  }
  return longest;
}

/** A copy of `root` with only the first `count` items of the list at `path`, and the note `truncated` in front. */
export function withListCut(
  root: unknown,
  path: readonly string[],
  count: number,
  truncated: unknown,
): Record<string, unknown> {
  const cut = cutAlong(root, textsOf(path), wholeNumber(count, 0) ?? 0);
  if (!isRecord(cut)) return { truncated, items: cut };
  // The result may have called itself whole, which it no longer is.
  return { truncated, ...cut, ...(cut.truncated === false && { truncated }) };
}

/** Cuts a long text at a line break, unless that would lose half of the room, and says so in a first line. */
export function clipTextByLine(
  text: string,
  maxChars: number,
  options?: { next?: (cut: ClipHintInput) => string },
): string {
  const whole = textOf(text);
  const most = wholeNumber(maxChars, 0) ?? Infinity;
  if (whole.length <= most) return whole;
  const lineBreak = whole.lastIndexOf("\n", most);
  const kept = cutText(whole, lineBreak > most / 2 ? lineBreak : most);
  const cut = { field: "text", total: whole.length, shown: kept.length, offset: 0 };
  const hint = typeof options?.next === "function" ? options.next(cut) : GENERIC_NEXT_HINT;
  return `[已截断：共 ${cut.total} 字，这里给前 ${cut.shown} 字（${kept.split("\n").length} 行）；${hint}]\n${kept}`;
}

/** Models also send "20", 2.5 and -1. */
function wholeNumber(value: unknown, least: number): number | undefined {
  const number = typeof value === "string" && value.trim() !== "" ? Number(value) : value;
  return typeof number === "number" && !Number.isNaN(number)
    ? Math.min(Math.max(least, Math.floor(number)), Number.MAX_SAFE_INTEGER)
    : undefined;
}

function rowsWithin<Row>(window: Row[], budget: number): Row[] {
  let size = "[]".length;
  for (const [index, row] of window.entries()) {
    size += jsonLength(row) + ",".length;
    if (size > budget && index > 0) return window.slice(0, index);
  }
  return [...window];
}

function pageNote(total: number, offset: number, end: number): string {
  const range = offset === 0 ? `前 ${end} 条` : `第 ${offset + 1}–${end} 条`;
  const rest = end < total ? `；要看后面的用 offset=${end} 再调一次（limit 照旧，或加筛选缩小范围）` : "，到底了";
  return `共 ${total} 条，这里给${end === offset ? "空（已经到底）" : range}${rest}`;
}

function jsonLength(value: unknown): number {
  try {
    return JSON.stringify(value ?? null).length;
  } catch {
    // What can't be written as JSON, for its depth or a cycle, fits no budget.
    return Infinity;
  }
}

function* listsIn(value: unknown, path: string[]): Generator<FoundList> {
  if (Array.isArray(value) && value.length >= 2) yield { path, list: value };
  if (!isRecord(value) || path.length === DEEPEST_LIST_PATH) return;
  for (const [name, member] of Object.entries(value)) yield* listsIn(member, [...path, name]);
}

function cutAlong(value: unknown, [step, ...rest]: string[], count: number): unknown {
  if (step === undefined) return listOf(value).slice(0, count);
  if (!isRecord(value)) return value;
  const isStalePage = (name: string): boolean => rest.length === 0 && name === "page" && name !== step;
  return Object.fromEntries(
    Object.entries(value)
      .filter(([name]) => !isStalePage(name))
      .map(([name, member]) => [name, name === step ? cutAlong(member, rest, count) : member]),
  );
}
