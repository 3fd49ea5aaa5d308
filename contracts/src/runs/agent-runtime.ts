import type { JsonValue } from "../json.ts";
import type { RecordRef } from "../record-ref.ts";
import type { RunEvent, RunResult } from "./run-event.ts";
import type { RunRequest } from "./run-request.ts";
import type { ToolCall, ToolResult } from "./tool-call.ts";

/** Runs an agent. The abort reason "user" means that a person stopped or paused the run. */
export interface AgentRuntime {
  readonly name: string;
  capabilities(): { tool_choice: boolean; streaming: boolean; followup: boolean; seedable: boolean };
  /** Never throws. */
  health(): Promise<{ ok: boolean; detail: string }>;
  /** Only a runtime with the capability `followup` reads `steering`. */
  run(
    request: RunRequest,
    sink: (event: RunEvent) => void,
    signal: AbortSignal,
    steering?: Steering,
  ): Promise<RunResult>;
}

/** Lines that were said while the run goes on. The runtime takes them between two steps. */
export interface Steering {
  pending(): number;
  take(): string[];
  /** From now on lines go to the next run. */
  close(): void;
  onPush(listener: () => void): () => void;
}

/** What the server does for a runtime. Nothing here acts outside: it ends in a card. */
export interface RunOperations {
  callTool(call: ToolCall): Promise<ToolResult>;
  /** The data of a success holds `change_id`. */
  stage(intent: StageIntent): Promise<ToolResult>;
  /**
   * The data of a success holds `approval_item_id`, and as `direct` what became of a card that was settled at once. A
   * refusal goes back to the model, which may write anew. "rewrite" is the refusal of a channel's own rules for a body.
   */
  createDraft(draft: DraftPayload): Promise<ToolResult | { status: "rewrite"; reason: string }>;
}

export interface StageIntent {
  request: RunRequest;
  kind: string;
  target: RecordRef;
  field?: string;
  before: JsonValue;
  after: JsonValue;
  money?: { amount: number; currency: string };
  notes: string[];
}

export interface DraftPayload {
  request: RunRequest;
  channel: string;
  to: string[];
  subject: string;
  /** Exactly as the model wrote it. */
  body: string;
  /** Every change that the run has staged so far. */
  child_change_ids: string[];
  citations?: { fact_card_id: string; quote: string }[];
  thread_external_id?: string;
  attachments?: JsonValue[];
  reply_to?: string;
}
