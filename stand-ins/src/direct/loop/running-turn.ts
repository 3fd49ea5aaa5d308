import type { RunEvent, RunOperations, RunOutput, RunRequest, Steering, ToolResult } from "@plenvaro/contracts/runs";
import { isReadOnlyToolName, type ToolCallFacts } from "@plenvaro/contracts/text";
import type { Clock } from "@plenvaro/core";
import type { ChatMessage, TokenUsage } from "@plenvaro/model-gateway";
import { createDraftRewriteLoop } from "../guards/draft-rewrite.ts";
import { createNoNewResultsGuard } from "../guards/no-new-results.ts";
import { createRepeatCallGuard } from "../guards/repeat-call.ts";
import { createRepeatFailureGuard } from "../guards/repeat-failure.ts";
import { WebUsageCounter } from "../guards/web-usage.ts";
import type { OrderView } from "../orders/order-view.ts";
import { assembleDirect, type DirectPrompt } from "../prompt/assemble.ts";
import type { FactsBefore, SelfCheckHit } from "../replies/self-check.ts";
import { IdempotencyStore } from "../results/idempotency-store.ts";

/** What a runtime works with, in all of its runs. */
export interface TurnOptions {
  operations: RunOperations;
  clock: Clock;
  /** "write" for a tool that changes something outside without a card. */
  sideEffectOf?: (tool: string) => string | undefined;
}

export interface RunArguments {
  request: RunRequest;
  sink: (event: RunEvent) => void;
  signal: AbortSignal;
  steering: Steering | undefined;
}

/** All that lives for one run. A run is one turn: as many steps as the model needs to answer. */
export interface Turn extends TurnOptions, RunArguments {
  readonly prompt: DirectPrompt;
  readonly guards: ReturnType<typeof createGuards>;
  readonly usage: Required<TokenUsage>;
  readonly calls: ToolCallFacts[];
  readonly callIds: Set<string>;
  readonly outputs: RunOutput[];
  /** The orders that tools have shown, by id, in the order of their first sight. */
  readonly orders: Map<string, OrderView>;
  /** What the output tools answered, by what they were asked for. */
  readonly handedIn: IdempotencyStore<ToolResult>;
  messages: ChatMessage[];
  steps: number;
  /** Whether the model has asked for more tool calls than the budget allows. */
  outOfCalls: boolean;
  /** Whether a tool has made a card. */
  madeCard: boolean;
  /** The last thing that the model said beside its tool calls. */
  said: string;
  /** The say-do nudge: given once, and open until the next reply settles it. */
  nudge?: { hit: SelfCheckHit; before: FactsBefore } | "settled";
  urgedToFinish: boolean;
}

export function startTurn(options: TurnOptions, run: RunArguments): Turn {
  const prompt = assembleDirect(run.request);
  return {
    ...options,
    ...run,
    prompt,
    guards: createGuards(run),
    usage: { input_tokens: 0, output_tokens: 0, cached_tokens: 0, cache_write_tokens: 0, cost_base: 0 },
    calls: [],
    callIds: new Set(),
    outputs: [],
    orders: new Map(),
    handedIn: new IdempotencyStore(options.clock),
    messages: [...prompt.messages],
    steps: 0,
    outOfCalls: false,
    madeCard: false,
    said: "",
    urgedToFinish: false,
  };
}

export function reportProgress({ sink }: Turn, step: string, note: string | number = ""): void {
  sink({ type: "progress", step, note: String(note) });
}

/** The reads that succeeded, in their order. */
export function readToolsOf({ calls }: Turn): string[] {
  return calls.filter(({ tool, status }) => status === "ok" && isReadOnlyToolName(tool)).map(({ tool }) => tool);
}

export function tellModel(turn: Turn, content: string): void {
  turn.messages.push({ role: "user", content });
}

function createGuards({ request, sink }: RunArguments) {
  return {
    repeatCall: createRepeatCallGuard(),
    repeatFailure: createRepeatFailureGuard(),
    noNewResults: createNoNewResultsGuard(),
    draftRewrite: createDraftRewriteLoop(sink),
    web: new WebUsageCounter(request),
  };
}
