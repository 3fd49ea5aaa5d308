/*
 * Words the advice that goes with a clipped result, built from the input names in the tool's
 * schema so that it suggests no parameter the tool lacks.
 */
import type { ClipHintInput, ToolDefinition } from "@plenvaro/contracts/runs";
import { isRecord } from "@quorvane-ai/kiv-util-values";

const PAGING_PARAMS = new Set(["offset", "limit", "first", "page", "page_size", "cursor", "after"]);
const MOST_FILTERS_NAMED = 6;

/** How the model gets at the rest of a result that was cut, with the inputs that this tool has. */
export function nextHintFor(tool: ToolDefinition | undefined, { field, shown, offset }: ClipHintInput): string {
  const properties = tool?.input_schema.properties;
  const inputs = isRecord(properties) ? Object.keys(properties) : [];
  const pages = inputs.includes("offset");
  // With offset 40 and 20 items shown, the next call starts at 60.
  const rest = offset + shown;
  if (field === "text")
    return pages ? `要看后面的用 offset=${rest} 再调一次` : "要看别的部分，请把要读的范围说得更具体";
  if (pages) return `要看后面的用 offset=${rest} 再调一次这个工具（limit 照旧；也可以加筛选条件缩小范围）`;

  // Paging inputs are taken out first, so they neither pass for filters nor use up the six places.
  const filters = inputs.filter((input) => !PAGING_PARAMS.has(input)).slice(0, MOST_FILTERS_NAMED);
  const narrow = filters.length > 0 ? `加筛选条件（${filters.join(" / ")}）把范围缩小` : "把问法说得更具体些";
  const limit = ["limit", "first"].find((input) => inputs.includes(input));
  return `这个工具没有翻页参数：${narrow}${limit ? `，或用 ${limit} 要少一点` : ""}`;
}
