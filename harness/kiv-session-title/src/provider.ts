import { type Brand, brandString } from "@quorvane-ai/kiv-brand";
import type { Session, SessionEvents, SessionSeq, SessionTitle } from "@quorvane-ai/kiv-session";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import { normalizeSessionTitle } from "./title-text.ts";
import type { TitleMessage } from "./user-messages.ts";

export type SessionTitleProviderId = Brand<string, "SessionTitleProviderId">;
export const SessionTitleProviderId = (text: string): SessionTitleProviderId => brandString(text);

export interface TitleRoute {
  readonly provider: string;
  readonly model: string;
}

export interface TitleRequest {
  readonly session: Session;
  /** Oldest first, and at least one. */
  readonly messages: readonly TitleMessage[];
  /** The route of the agent's logged request. */
  readonly route?: TitleRoute;
  readonly currentTitle?: SessionTitle;
  /** Fires when the result is no longer wanted. */
  readonly signal: AbortSignal;
}

export interface TitleResult {
  readonly title: string;
  /** Those of the request's messages that the title was made from, in their order. */
  readonly messageSeqs: readonly SessionSeq[];
  readonly model?: TitleRoute;
}

export interface TitleProvider {
  readonly id: SessionTitleProviderId;
  /** Which prompts of a session it is asked about. */
  readonly automatic: "first-prompt" | "all-prompts";
  generate(request: TitleRequest): Promise<TitleResult>;
}

/** Providers come from plugins, which may be plain JavaScript. */
export function assertProvider(provider: unknown): void {
  if (!isRecord(provider)) throw new TypeError("session-title provider must be an object");
  const { id, automatic, generate } = provider;
  if (typeof id !== "string" || id === "") throw new TypeError("session-title provider id must be a non-empty string");
  if (automatic !== "first-prompt" && automatic !== "all-prompts") {
    throw new TypeError("session-title provider automatic mode is invalid");
  }
  if (typeof generate !== "function") throw new TypeError(`session-title provider "${id}" requires generate()`);
}

/** A provider's result as the log takes it. A title that is too long is cut. */
export function acceptedTitle(
  { id }: TitleProvider,
  result: TitleResult,
  messages: readonly TitleMessage[],
  maxBytes: number,
): SessionEvents["session/title"] {
  const title = typeof result?.title === "string" ? normalizeSessionTitle(result.title, maxBytes) : "";
  if (title === "") throw new Error(`session-title provider "${id}" answered no title with visible characters`);
  const claimed = new Set(result.messageSeqs);
  const messageSeqs = messages.map(({ seq }) => seq).filter((seq) => claimed.has(seq));
  if (claimed.size === 0 || messageSeqs.length < claimed.size) {
    throw new Error(`session-title provider "${id}" must name some of the messages that it was given, and no others`);
  }
  return {
    title,
    messageSeqs,
    source: { kind: "provider", provider: id, ...(result.model && { model: result.model }) },
  };
}
