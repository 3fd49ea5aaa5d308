/*
 * Gathers a run's words and its successful host tool calls as they come in, and renders them as
 * short text on demand. Words are kept whole and cut only when read, whereas a tool call becomes
 * one finished line at once and its data isn't kept. The line builder is exported because the step
 * log uses it too, for calls that have no data yet.
 */
import type { JsonObject } from "@plenvaro/contracts";
import type { ToolResult } from "@plenvaro/contracts/runs";
import { cutText } from "@plenvaro/contracts/text";
import { toolWordZh } from "@plenvaro/stand-ins/direct";
import { isRecord } from "@quorvane-ai/kiv-util-values";

const MAX_TEXT_CHARS = 4000;
const MAX_TOOL_LINES = 12;
const MAX_TITLES = 3;
const KEY_INPUTS = ["query", "keyword", "url", "video", "asin", "subreddit", "order_id", "name"];
const KEY_INPUT_CHARS = 80;
const DETAIL_CHARS = 60;

export interface HostToolEntry {
  tool: string;
  input: JsonObject;
  status: ToolResult["status"];
  data?: unknown;
}

/** What a run has said and fetched so far. When it is stopped, this is shown instead of being thrown away. */
export class PartialRunLog {
  private words = "";
  private readonly toolLines: string[] = [];

  text(delta: string): void {
    this.words += delta;
  }

  hostTool(entry: HostToolEntry): void {
    // Once the list is full, later calls are dropped, so the earliest twelve stay.
    if (entry.status === "ok" && this.toolLines.length < MAX_TOOL_LINES) this.toolLines.push(toolLine(entry));
  }

  said(): string {
    return shortened(this.words.trim(), MAX_TEXT_CHARS);
  }

  fetched(): string[] {
    return [...this.toolLines];
  }

  /** As Markdown. */
  digest(): string | undefined {
    const lines = this.fetched().map((line) => `- ${line}`);
    const list = lines.length > 0 ? ["**已经取回的数据**", ...lines].join("\n") : "";
    // With nothing said and nothing fetched, the join gives an empty string, which becomes
    // undefined.
    return [this.said(), list].filter((part) => part !== "").join("\n\n") || undefined;
  }
}

export function toolLine({ tool, input, data }: Omit<HostToolEntry, "status">): string {
  // The order of the list decides, not that of the input: given both a url and a query, the query
  // is shown. Blank or non-string values are passed over.
  const key = KEY_INPUTS.map((name) => input[name]).find(isText);
  const head = toolWordZh(tool) + (key === undefined ? "" : `「${cutText(key, KEY_INPUT_CHARS)}」`);
  if (!isRecord(data) || !Array.isArray(data.items)) return head;
  const { items, missing } = data;
  if (items.length === 0) return `${head}：没取到${isText(missing) ? `（${cutText(missing, DETAIL_CHARS)}）` : ""}`;
  // Items without a usable title drop out before the cut to three, yet the count in the line below
  // still includes them.
  const titles = items
    .filter(isRecord)
    .flatMap(({ title, name }) => [title, name].find(isText) ?? [])
    .slice(0, MAX_TITLES)
    .map((title) => `「${shortened(title, DETAIL_CHARS)}」`);
  return `${head}：${items.length} 条${titles.length > 0 ? `，如${titles.join("、")}` : ""}`;
}

function shortened(text: string, most: number): string {
  return text.length > most ? `${cutText(text, most)}…` : text;
}

function isText(value: unknown): value is string {
  return typeof value === "string" && value.trim() !== "";
}
