import type { SessionSeq } from "@quorvane-ai/kiv-brand";
import type { SessionEvent } from "./event.ts";
import { openTurnClosers } from "./open-turn.ts";

/**
 * The log that a fork begins with: the source up to and including `boundary`, the mark that ends what is inherited, and
 * what closes a turn that was open there. The mark's seq is the length of the inherited prefix.
 */
export function buildForkSeed(events: readonly SessionEvent[], boundary: SessionSeq): SessionEvent[] {
  const seed = events.slice(0, boundary + 1);
  const time = seed.at(-1)?.time ?? 0;
  seed.push({ type: "session/end-seed", seq: (boundary + 1) as SessionSeq, time, data: { inherited: true } });
  return [...seed, ...openTurnClosers(seed, { kind: "forked" })];
}
