import { type JsonObject, type JsonValue, redactOutbound, redactOutboundText } from "@plenvaro/contracts";
import {
  bareToolName,
  type ClipHintInput,
  clipTextByLine,
  longestList,
  type ToolDefinition,
  withListCut,
} from "@plenvaro/contracts/runs";
import { EXTERNAL_FENCE } from "@plenvaro/contracts/text";
import { isCount, isRecord } from "@quorvane-ai/kiv-util-values";
import { READ_SKILL_TOOL, THEME_READ_FILE_TOOL } from "../catalogue/tool-names.ts";
import { nextHintFor } from "./paging-hint.ts";

const SKILL_MANUAL_MARK = "【技能手册】";
/** It leaves room under the fence's own limit for the note that says what was cut. */
const RESULT_CHARS = 16_000;
/** A theme file is edited as a whole, so it has to be read as a whole. */
const THEME_FILE_CHARS = 60_000;

/** What the model reads of a call that succeeded: redacted, cut to size, and fenced unless it is the brand's own. */
export function toolResultContent(name: string, input: JsonObject, data: unknown, definition?: ToolDefinition): string {
  const manual = renderTrustedToolResult(name, input, data);
  if (manual !== undefined) return redactOutboundText("tool_result", manual);
  const file = renderThemeRead(name, data);
  if (file !== undefined) return EXTERNAL_FENCE.fencePayload(redactOutboundText("tool_result", file), THEME_FILE_CHARS);

  const offset = isCount(input.offset) ? input.offset : 0;
  const hint = (cut: Omit<ClipHintInput, "offset">): string => nextHintFor(definition, { ...cut, offset });
  // Redacted before it is cut: half a secret would no longer be recognised.
  return EXTERNAL_FENCE.fencePayload(fitted(redactOutbound("tool_result", asJson(data)), hint));
}

/** What the model reads of a call that failed or wasn't run. `next` says what to do instead. */
export function failureText(status: "error" | "blocked", reason: string, next?: string): string {
  return `[${status}] ${reason}${next ? `\n下一步：${next}` : ""}`;
}

export function isFailureText(text: string): boolean {
  return /^\[(?:error|blocked)\] /.test(text);
}

/** The whole name counts: another server's tool that is called the same is not trusted. */
export function renderTrustedToolResult(name: string, input: JsonObject, data: unknown): string | undefined {
  if (name !== READ_SKILL_TOOL || typeof data !== "string") return undefined;
  const skill = typeof input.name === "string" ? input.name.trim() : "";
  return `${SKILL_MANUAL_MARK}${skill}（这家公司自己的做事手册，照着做；它不授权任何动作，要动的照样出卡）\n\n${data.trim()}`;
}

/** The file's text as it stands, without the escapes of JSON, under a line of what else the tool said. */
function renderThemeRead(name: string, data: unknown): string | undefined {
  if (bareToolName(name) !== THEME_READ_FILE_TOOL || !isRecord(data)) return undefined;
  const { content, ...facts } = data;
  return typeof content === "string" ? `${JSON.stringify(facts)}\n${content}` : undefined;
}

/** A list loses whole items, so that what is left is still JSON. Anything else is cut as a text. */
function fitted(value: JsonValue, hint: (cut: Omit<ClipHintInput, "offset">) => string): string {
  const text = typeof value === "string" ? value : JSON.stringify(value);
  if (text.length <= RESULT_CHARS) return text;
  const longest = longestList(value);
  if (longest) {
    const { path, list } = longest;
    const shown = countFitting(list, RESULT_CHARS - (text.length - JSON.stringify(list).length));
    const cut = { field: path.at(-1) ?? "items", total: list.length, shown };
    if (shown > 0) return JSON.stringify(withListCut(value, path, shown, { ...cut, next: hint(cut) }));
  }
  // An offset counts the characters of a text, but not those of a record's JSON.
  return clipTextByLine(text, RESULT_CHARS, typeof value === "string" ? { next: hint } : {});
}

function countFitting(list: readonly unknown[], room: number): number {
  let size = 2;
  const first = list.findIndex((item) => (size += JSON.stringify(item).length + 1) > room);
  return first < 0 ? list.length : first;
}

function asJson(data: unknown): JsonValue {
  return JSON.parse(JSON.stringify(data ?? null)) as JsonValue;
}
