/*
 * Measures whether a snapshot of a projection goes on from what it has folded before. The floor
 * registers the projection anew and takes a snapshot over the whole log, then appends one event.
 * The work takes the next snapshot, which has just that event left to fold. Both share one session
 * and one registration, so a round needs the floor to run before the work.
 */
import { Session, SessionId, SessionSeq, snapshotSessionHeader } from "@quorvane-ai/kiv-session";
import { type ProjectionDefinition, SessionProjectionRegistry } from "@quorvane-ai/kiv-session-projection";
import { Context } from "@quorvane-ai/trellon";
import type { Measure } from "../measure.ts";

const turns: ProjectionDefinition<number> = {
  key: "turns",
  stateVersion: 1,
  stateSchema: { parse: Number },
  init: () => 0,
  // The state is a plain count of turns. After 100,000 starts it is 100,000, and the event that
  // the floor appends makes it 100,001.
  apply: (count, event) => (event.type === "turn/start" ? count + 1 : count),
  wire: { view: (count) => count, viewSchema: { parse: Number } },
};

/**
 * Unlike in a race against a minimum, the limit lies below 1: the work has to be far quicker than
 * its floor.
 */
export const measures: Measure[] = [
  {
    name: "snapshot after one more event on 100,000, against the first",
    limit: 1 / 20,
    async prepare() {
      const root = new Context();
      await root.plugin(SessionProjectionRegistry);
      const projections = root.sessionProjections;
      const session = longSession(100_000);
      // Each floor releases this registration and puts a new one in its place, hence `let`.
      let release = projections.register(turns);
      return {
        floor: () => {
          // A projection that was taken back and registered again has folded nothing yet.
          void release();
          release = projections.register(turns);
          projections.snapshot(session);
          // The one event more for the other side. Beside 100,000 folded ones it doesn't count.
          session.append("turn/start", { turn: 1 });
        },
        work: () => projections.snapshot(session),
        end: () => root.fiber.dispose(),
      };
    },
  },
];

function longSession(length: number): Session {
  const id = SessionId("long");
  // Sequence numbers begin at 0 and turns at 1, so event 0 starts turn 1.
  const events = Array.from({ length }, (_, seq) => ({
    type: "turn/start",
    seq: SessionSeq(seq),
    time: 0,
    data: { turn: seq + 1 },
  }));
  return Session.create(id, events, snapshotSessionHeader(id));
}
