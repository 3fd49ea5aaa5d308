/*
 * Splits the cards decided in the current window by how they were decided, and counts each group.
 */
import type { QueryContext } from "../../blocks/query-context.ts";
import { empty, ok, splitOf, type BlockResult, type Split } from "../block-result.ts";
import { cardsDecidedWithin, outcomeOf } from "../dated-cards.ts";
import type { ReportWindows } from "../report-windows.ts";

const PARTS = [
  { key: "auto", label: "AI 自己处理", tone: "good" },
  { key: "as_is", label: "你点了通过", tone: "neutral" },
  { key: "edited", label: "你改过再发", tone: "neutral" },
  { key: "rejected", label: "没要", tone: "bad" },
] as const;

export function decisionSplit(context: QueryContext, { current }: ReportWindows): BlockResult<Split> {
  const byOutcome = Map.groupBy(cardsDecidedWithin(context, current), outcomeOf);
  if (byOutcome.size === 0) return empty("这一段还没有处理完的事");
  // Parts keep the order of `PARTS`, even at zero: three automatic and one rejected give 3, 0, 0,
  // 1 and a total of 4.
  return ok(splitOf(PARTS.map((part) => ({ ...part, value: byOutcome.get(part.key)?.length ?? 0 }))));
}
