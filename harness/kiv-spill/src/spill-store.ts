import { type Brand, brandString, type SessionId, type ToolCallId } from "@quorvane-ai/kiv-brand";
import { type Context, Service } from "@quorvane-ai/trellon";

declare module "@quorvane-ai/trellon" {
  interface Context {
    spillStore: SpillStore;
  }
}

/** Names a stored text. Only the store that gave it knows its form. */
export type SpillLocator = Brand<string, "SpillLocator">;
export const SpillLocator = (text: string): SpillLocator => brandString(text);

/** What produced a text. */
export type SpillSource =
  | { readonly kind: "tool"; readonly toolName: string; readonly callId: ToolCallId; readonly label: string }
  | { readonly kind: "session-reference"; readonly sessionId: SessionId; readonly label: string };

export interface SaveTextRequest {
  readonly owner: { readonly sessionId: SessionId };
  readonly source: SpillSource;
  /** Any text: the store makes a safe name of it. */
  readonly suggestedName: string;
  readonly content: string;
}

export interface SpillReference {
  readonly locator: SpillLocator;
  /** A sentence to put after the locator. It tells the model how to read the text. */
  readonly retrievalHint: string;
  /** Given by a store that keeps files on this machine. */
  readonly path?: string;
  /** The text's length in UTF-8. */
  readonly bytes: number;
}

/** Keeps texts that are too large to hand to a model whole. Callers must get along without a store, and when it fails. */
export abstract class SpillStore extends Service {
  constructor(ctx: Context) {
    super(ctx, "spillStore");
  }

  abstract saveText(request: SaveTextRequest): Promise<SpillReference>;
}
