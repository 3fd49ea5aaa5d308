import type { JsonObject } from "@plenvaro/contracts";
import type { RunRequest } from "@plenvaro/contracts/runs";
import { spentBudget } from "../direct/loop/budget.ts";
import type { Turn } from "../direct/loop/running-turn.ts";
import { runToolCall } from "../direct/loop/tool-calls.ts";
import type { OrderView } from "../direct/orders/order-view.ts";
import type { BudgetKind } from "../direct/replies/wrap-up.ts";
import type { StubRuntimeOptions } from "./stub-runtime.ts";

/** One run. Its turn is the direct runner's own, so calls, cards and claims pass the same checks. */
export interface StubRun {
  readonly options: StubRuntimeOptions;
  readonly turn: Turn;
  /** The reply that it drafted. */
  body: string;
  exhausted?: BudgetKind | undefined;
  order?: OrderView | undefined;
  refunded?: number;
  /** The decisions that it waits for, by their labels. */
  askedBoundaries: string[];
}

/** What a tool answered, or why it gave nothing. */
export type Answer = { data: unknown; failed?: undefined } | { data?: undefined; failed: string };

/** Each call is a step, as a model that calls one tool at a time would take it. */
export async function callTool(run: StubRun, name: string, input: JsonObject): Promise<Answer> {
  const { turn } = run;
  run.exhausted ??= spentBudget(turn);
  if (run.exhausted) return { failed: "这一轮的额度用完了" };
  const { result } = await runToolCall(turn, { id: `call_${turn.calls.length + 1}`, name, input });
  turn.signal.throwIfAborted();
  turn.steps += 1;
  if (turn.outOfCalls) run.exhausted = "max_tool_calls";
  return result.status === "ok" ? { data: result.data } : { failed: result.reason };
}

export function mayCall({ tools }: RunRequest, tool: string): boolean {
  return tools.allow.includes(tool);
}

/** For an answer that has nothing to tell but that. */
export function stuckAt(failed: string | undefined): string {
  return `这一步没走通：${failed?.replace(/。$/, "") || "工具没回话"}。`;
}
