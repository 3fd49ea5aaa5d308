import type { SessionId } from "@quorvane-ai/kiv-brand";
import type { JsonObject } from "@quorvane-ai/kiv-util-values";
import type { CallConfig } from "./call-config.ts";
import type { ModelMessage } from "./message.ts";

export interface ToolDeclaration {
  readonly name: string;
  readonly description: string;
  /** The JSON Schema of the arguments. */
  readonly parameters: JsonObject;
  /** Declared, but not to be called before a tool-addition block names it. */
  readonly deferLoading?: true;
}

/** One model call. */
export interface CallOptions extends CallConfig {
  readonly system?: string;
  readonly messages: readonly ModelMessage[];
  readonly tools?: readonly ToolDeclaration[];
  /** The session on whose behalf the call runs. */
  readonly sessionId?: SessionId;
  /** Names the caller, such as "auto-review". */
  readonly purpose?: string;
  readonly signal?: AbortSignal;
}
