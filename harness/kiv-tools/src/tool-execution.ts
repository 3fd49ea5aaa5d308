import type { Agent } from "@quorvane-ai/kiv-agent";
import type { ToolCallId } from "@quorvane-ai/kiv-brand";
import type { SandboxMode } from "@quorvane-ai/kiv-sandbox-policy";
import type { ToolSet } from "@quorvane-ai/kiv-system-prompt";
import type { JsonObject } from "@quorvane-ai/kiv-util-values";

/** One call while it runs, as its tool and the hooks around it see it. */
export interface ToolExecution {
  readonly name: string;
  readonly callId: ToolCallId;
  /** The model's own call to which this one belongs. For the model's own calls it is `callId`. */
  readonly rootCallId: ToolCallId;
  readonly arguments: JsonObject;
  /** Absent when nobody's agent made the call. */
  readonly agent?: Agent;
  /** Fires when the call is to end. */
  readonly signal: AbortSignal;
  /** Stands for this execution alone. Keep what belongs to it in a weak map by this. */
  readonly token: object;
  /** The token of the execution from which the call was made, if it was made from inside another tool. */
  readonly parent?: object;
  readonly toolSet?: ToolSet;
  /**
   * The sandbox mode that was approved for this call alone. Absent: the session's mode holds, whatever the arguments ask
   * for.
   */
  readonly sandboxMode?: SandboxMode;
}
