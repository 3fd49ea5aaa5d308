import type { Session, TurnEndReason } from "@quorvane-ai/kiv-session";

/** What a run has come to. */
export interface RunSummary {
  /** The last thing that the model said. Empty when it said nothing. */
  readonly text: string;
  /** How the last turn ended. Absent when none has. */
  readonly reason?: TurnEndReason;
}

/** Reads the turns that a session has taken from `firstSeq` on. */
export function summarize(session: Pick<Session, "eventAt" | "seq">, firstSeq: number): RunSummary {
  const length = session.seq;
  let text = "";
  let reason: TurnEndReason | undefined;
  let hasTurn = false;
  for (let seq = firstSeq; seq < length; seq += 1) {
    const event = session.eventAt(seq);
    if (event === undefined) {
      throw new Error(`headless summary cannot read seq ${seq} below captured length ${length}`);
    }
    if (event.type === "turn/start") {
      hasTurn = true;
      reason = undefined;
    }
    if (!hasTurn) continue;
    if (event.type === "assistant/message") {
      const blocks = event.data.message.content;
      text = blocks.map((block) => (block.type === "text" ? block.text : "")).join("") || text;
    }
    if (event.type === "turn/end") reason = event.data.reason;
  }
  return reason === undefined ? { text } : { text, reason };
}
