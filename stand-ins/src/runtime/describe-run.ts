/*
 * Tells a run's summary from the state that its branch left behind, so it has to be called after
 * the branch is done. Each fact becomes a clause, and the clauses are joined into one sentence.
 */
import { toolWordZh } from "../direct/catalogue/tool-words.ts";
import { readToolsOf } from "../direct/loop/running-turn.ts";
import { STOP_REASONS } from "../direct/replies/wrap-up.ts";
import type { StubRun } from "./stub-run.ts";

/** What a run did, in one line. Empty when it did nothing that can be told. */
export function describeRun({ turn, order, body, refunded, askedBoundaries, exhausted }: StubRun): string {
  // The set holds words, not tool names, so two tools that share a word are told once.
  const read = [...new Set(readToolsOf(turn).map(toolWordZh))];
  // A clause that doesn't apply is false or undefined, and the filter drops it. A refund of 0 is
  // still told.
  const parts = [
    read.length > 0 && `查了${read.join("、")}`,
    order && `订单 ${order.name}`,
    order && refunded !== undefined && `提了${moneyText(refunded, order.currency)}的退款`,
    body !== "" && "起草了回信",
    askedBoundaries.length > 0 && `在等你定${askedBoundaries.map((label) => `「${label}」`).join("、")}`,
    exhausted && STOP_REASONS[exhausted],
  ].filter((part) => typeof part === "string");
  return parts.length > 0 ? `${parts.join("，")}。` : "";
}

function moneyText(amount: number, currency: string): string {
  // 12 stays "12", while 12.5 becomes "12.50".
  return `一笔 ${Number.isInteger(amount) ? amount : amount.toFixed(2)} ${currency} `;
}
