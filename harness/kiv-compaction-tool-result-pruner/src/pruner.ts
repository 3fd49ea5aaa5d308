import type { ContentBlock } from "@quorvane-ai/kiv-llm";
import type { Session, SessionEventOf, SessionSeq } from "@quorvane-ai/kiv-session";
import type {} from "@quorvane-ai/kiv-token-meter";
import { type Context, Service } from "@quorvane-ai/trellon";
import { PRUNE_MARKER, type PruneLimits, resolvePruneConfig, type ToolResultPruneConfig } from "./config.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    toolResultPruner: ToolResultPruner;
  }
}

/** Frees context without a model call. The whole results stay in the log; only the surface gets the short ones. */
export class ToolResultPruner extends Service {
  static readonly inject = ["tokenMeter"];

  private readonly limits: PruneLimits;

  constructor(ctx: Context, config?: ToolResultPruneConfig) {
    super(ctx, "toolResultPruner");
    this.limits = resolvePruneConfig(config);
  }

  /** Shortens the oversized tool results among these surface nodes. Answers how many there were. */
  prune(session: Session, seqs: readonly SessionSeq[]): number {
    let pruned = 0;
    // A copy, because the list may be the surface itself.
    for (const seq of seqs.slice()) {
      const event = session.eventAt(seq);
      if (event?.type !== "tool/result") continue;
      // The message as the model sees it by now: an image that was offloaded stays so.
      const content = prunedContent(session.deriveEventMessage(event)?.content ?? [], this.limits);
      if (content === undefined) continue;
      this.replace(session, event, content);
      pruned += 1;
    }
    return pruned;
  }

  private replace(session: Session, { seq, data }: SessionEventOf<"tool/result">, content: ContentBlock[]): void {
    const shadowedTokenCount = this.ctx.tokenMeter.estimateMessage(data.message);
    session.append([
      {
        type: "compaction/prune",
        data: { shadowedRange: { start: seq, end: seq }, shadowedSeqs: [seq], shadowedTokenCount },
      },
      {
        type: "tool/result",
        data: { ...data, message: { ...data.message, content } },
        surfaceOp: { startSeq: seq, endSeq: seq },
        sourceEventSeqs: [seq],
      },
    ]);
  }
}

/** The text blocks count as one text, whose middle goes. Other blocks keep their places. Nothing for a short result. */
function prunedContent(content: readonly ContentBlock[], limits: PruneLimits): ContentBlock[] | undefined {
  const texts = content.map((block) => (block.type === "text" ? block.text : ""));
  // No text has more code points than code units, so most results need no counting.
  if (totalLength(texts) <= limits.thresholdChars) return undefined;
  const characters = texts.map((text) => Array.from(text));
  const total = totalLength(characters);
  if (total <= limits.thresholdChars) return undefined;

  let offset = 0;
  return content.flatMap((block, position): ContentBlock[] => {
    if (block.type !== "text") return [block];
    const own = characters[position] ?? [];
    const cutFrom = limits.headChars - offset;
    const cutTo = total - limits.tailChars - offset;
    offset += own.length;
    const marker = cutFrom >= 0 && cutFrom < own.length ? PRUNE_MARKER : "";
    const text = own.slice(0, Math.max(cutFrom, 0)).join("") + marker + own.slice(Math.max(cutTo, 0)).join("");
    return text === "" ? [] : [{ ...block, text }];
  });
}

function totalLength(parts: readonly { readonly length: number }[]): number {
  return parts.reduce((sum, { length }) => sum + length, 0);
}
