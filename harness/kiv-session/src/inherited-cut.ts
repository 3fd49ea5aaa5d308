import { SessionLogOffset } from "@quorvane-ai/kiv-brand";
import type { SessionEvent } from "./event.ts";
import type { SessionHeader } from "./header.ts";

/**
 * The length of the inherited prefix: the seq of the last `session/end-seed`, as earlier ones were inherited themselves.
 * `expected` is what the caller knows of it.
 */
export function inheritedCutOf(
  header: SessionHeader,
  events: readonly SessionEvent[],
  expected: number | undefined,
): SessionLogOffset {
  const cut = header.isSeeded ? events.findLastIndex(({ type }) => type === "session/end-seed") : 0;
  if (cut < 0) throw new Error(`seeded session "${header.id}" has no session/end-seed after what it inherited`);
  if (expected !== undefined && expected !== cut) {
    throw new Error(`session "${header.id}" inherits ${cut} events, not ${expected}`);
  }
  return SessionLogOffset(cut);
}
