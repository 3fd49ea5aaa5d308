import type { Agent } from "@quorvane-ai/kiv-agent";
import type { UserMessage } from "@quorvane-ai/kiv-llm";
import type { Session, SessionSeq } from "@quorvane-ai/kiv-session";

/** A summary call that failed. */
export interface SummaryError {
  readonly session: Session;
  /** The surface nodes that were to be summarised, oldest first. */
  readonly sourceEventSeqs: readonly SessionSeq[];
  readonly error: unknown;
  readonly signal?: AbortSignal;
}

/** A summary has just replaced part of the surface, and the agent's next request is about to be built. */
export interface RestoreContext {
  readonly agent: Agent;
  /** What the step enters anyway. It was decided before the compaction, and isn't on the surface yet. */
  readonly entering: readonly UserMessage[];
  readonly signal: AbortSignal;
}

declare module "@quorvane-ai/trellon" {
  interface Events {
    /** A listener that has repaired the cause answers true, and the span is summarised again. */
    "compaction/summary-error"(event: SummaryError, next: () => Promise<boolean>): Promise<boolean>;
    /**
     * Collects what the model must be told again, word for word, now that a summary stands in its place. A listener adds
     * its messages to those of `next`; the engine enters them before the request.
     *
     * No "agent/pre-step" runs between an automatic compaction and its request: before a step the compaction comes last,
     * and the retry after an overflow has none. After a manual compaction the next step's runs as usual, and this doesn't.
     */
    "compaction/restore-context"(
      event: RestoreContext,
      next: () => Promise<readonly UserMessage[]>,
    ): Promise<readonly UserMessage[]>;
  }
}
