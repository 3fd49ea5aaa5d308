/*
 * Notices when a list or search tool brings nothing that it has not brought before, and answers
 * with a hint to go on with the results at hand. A guard remembers item keys per tool name for as
 * long as it lives, so one instance has to see the results in turn. The size of that memory before
 * and after a result decides.
 */
import { canonicalJson } from "@plenvaro/contracts";
import { bareToolName } from "@plenvaro/contracts/runs";
import { isCount, isRecord } from "@quorvane-ai/kiv-util-values";

const RETRIEVAL_TOOL = /(?:^|_)(?:list|search|find|query)(?:_|$)/;
const LIST_FIELDS = ["items", "hits", "results", "rows", "records", "sources"];

export interface NoNewResultsGuard {
  /** Speaks up when a list or search tool brings only items that it has brought before. */
  observe(tool: string, data: unknown): { text: string; seen: number; total?: number } | undefined;
}

export function createNoNewResultsGuard(): NoNewResultsGuard {
  const seenByTool = new Map<string, Set<string>>();
  return {
    observe(tool, data) {
      const items = RETRIEVAL_TOOL.test(bareToolName(tool)) ? itemsOf(data) : undefined;
      if (!items) return undefined;
      const before = seenByTool.get(tool);
      const seen = new Set([...(before ?? []), ...items.map(itemKey)]);
      seenByTool.set(tool, seen);
      // With 3 keys known, two known items leave the size at 3 and give the hint; one new item
      // makes it 4 and gives none. An empty list on a later call also adds nothing, so it gives
      // the hint too.
      if (!before || seen.size > before.size) return undefined;
      const total = totalOf(data);
      return { text: noNewResultsHint(seen.size, total), seen: seen.size, ...(total !== undefined && { total }) };
    },
  };
}

function itemsOf(data: unknown): unknown[] | undefined {
  if (Array.isArray(data)) return data;
  if (!isRecord(data)) return undefined;
  // The first array wins, even an empty one; the named fields go before the other values.
  return [...LIST_FIELDS.map((field) => data[field]), ...Object.values(data)].find(Array.isArray);
}

/** A search scores the same item anew for each query, so its id counts where it has one. */
function itemKey(item: unknown): string {
  return canonicalJson(isRecord(item) ? (item.id ?? item.url ?? item) : item);
}

function totalOf(data: unknown): number | undefined {
  if (!isRecord(data)) return undefined;
  return [data.total, isRecord(data.page) ? data.page.total : undefined].find(isCount);
}

function noNewResultsHint(seen: number, total: number | undefined): string {
  const ofAll = total === undefined ? "" : `，它报的总数是 ${total} 条`;
  return `no_new_results：这次没有新的结果（这个工具至今给过 ${seen} 条${ofAll}）。别再换着说法重查了，用手上的结果往下做；不够就照实说缺什么。`;
}
