import type { Agent } from "@quorvane-ai/kiv-agent";
import type { CommandId } from "@quorvane-ai/kiv-brand";
import type { MessageSource } from "@quorvane-ai/kiv-llm";
import type { CompactionIdentity, SessionSeq, SurfaceSpan } from "@quorvane-ai/kiv-session";
import { type Context, Service } from "@quorvane-ai/trellon";
import { compactCommand } from "./compact-command.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    compaction: CompactionEngine;
  }
}

const CHECKPOINT_KIND = "compact-checkpoint";

export interface ManualCompactionOptions {
  /** The command that asked for it. */
  readonly sourceCommandId?: CommandId;
  readonly signal?: AbortSignal;
}

/** What a compaction replaced, and by what. */
export interface CompactionResult extends CompactionIdentity, SurfaceSpan {
  readonly summary: string;
  /** The message that holds the summary. */
  readonly checkpointSeq: SessionSeq;
}

/**
 * Replaces older parts of a session's surface by summaries: by itself when the context window fills, and on request.
 * A request needs an idle agent, and fails with a `ManualCompactionError` or the reason of its signal.
 */
export abstract class CompactionEngine extends Service {
  constructor(ctx: Context) {
    super(ctx, "compaction");
    ctx.inject(["commands"], (inner) => void inner.commands.register(compactCommand(this)));
  }

  /** Summarises all but the most recent part. Answers nothing when there is no older part. */
  abstract compact(agent: Agent, options?: ManualCompactionOptions): Promise<CompactionResult | undefined>;

  /** Summarises the surface nodes from `start` to `end`. These must not part a tool call from its result. */
  abstract compactRegion(
    agent: Agent,
    start: SessionSeq,
    end: SessionSeq,
    options?: ManualCompactionOptions,
  ): Promise<CompactionResult>;
}

export interface CompactCheckpointSource extends MessageSource, CompactionIdentity {
  readonly kind: typeof CHECKPOINT_KIND;
}

/** The source of the message that holds a compaction's summary. */
export function compactCheckpointSource(compactionId: string, sourceCommandId?: CommandId): CompactCheckpointSource {
  return { kind: CHECKPOINT_KIND, compactionId, ...(sourceCommandId !== undefined && { sourceCommandId }) };
}

export function isCompactCheckpoint(source: MessageSource): source is CompactCheckpointSource {
  return source.kind === CHECKPOINT_KIND;
}
