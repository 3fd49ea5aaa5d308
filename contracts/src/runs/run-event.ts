import type { JsonObject, JsonValue } from "../json.ts";
import type { RecordRef } from "../record-ref.ts";

/** What a runtime reports while it runs, in order. */
export type RunEvent =
  | { type: "prompt.assembled"; hash: string; static_prefix_hash: string; total_tokens: number }
  | { type: "turn.started"; turn: number }
  | { type: "turn.ended"; turn: number; reason: string }
  /** The whole text of one message, not a fragment. */
  | { type: "text.delta"; text: string }
  | { type: "tool.call"; call_id: string; tool: string; input: JsonValue }
  | {
      type: "tool.result";
      call_id: string;
      status: "ok" | "error" | "blocked";
      reason?: string;
      provenance_added?: RecordRef[];
    }
  | { type: "progress"; step: string; note: string }
  | { type: "proposal.created"; approval_item_id: string; kind: string }
  | { type: "change.staged"; change_id: string }
  | { type: "budget.exhausted"; which: string }
  | { type: "run.completed"; usage: RunUsage; outputs: RunOutput[]; summary: string }
  | { type: "run.cancelled" }
  | { type: "run.failed"; error: RunError };

export interface RunResult {
  request_id: string;
  status: "completed" | "budget_exhausted" | "cancelled" | "failed";
  summary: string;
  outputs: RunOutput[];
  usage: RunUsage;
  /** `details` are the gateway's. They stay out of the event. */
  error?: RunError & { details?: JsonObject };
}

export type RunOutput =
  | { kind: "answer"; text: string }
  | { kind: "proposal" | "draft"; approval_item_id: string }
  | { kind: "staged_change"; change_id: string };

export interface RunUsage {
  input_tokens: number;
  output_tokens: number;
  cached_tokens: number;
  tool_calls: number;
  seconds: number;
  cost_base: number;
}

export interface RunError {
  code: string;
  message: string;
  retryable: boolean;
}
