/*
 * Sets up what the projection tests share: a context with the session store and the registry,
 * sessions that begin with a given log, and a projection that counts. `start` comes first, since
 * `publish` needs its root with the store loaded. The events of `switches` can go into a session
 * or be folded without one.
 */
import type { TestContext } from "node:test";
import { format } from "node:util";
import { type Session, type SessionEvent, SessionId, SessionSeq, SessionStore } from "@quorvane-ai/kiv-session";
import { Schema } from "@quorvane-ai/plaxen";
import { Context } from "@quorvane-ai/trellon";
import { type ProjectionDefinition, SessionProjectionRegistry } from "../src/index.ts";

export interface Harness {
  readonly root: Context;
  readonly projections: SessionProjectionRegistry;
  readonly logged: string[];
}

export async function start(t: TestContext): Promise<Harness> {
  const root = new Context();
  t.after(() => root.fiber.dispose());
  const logged: string[] = [];
  const record = (message: unknown, ...values: unknown[]): void => void logged.push(format(message, ...values));
  // All levels go into one list as formatted text, so a test that counts the lines counts warnings
  // too.
  root.logger = { debug: record, info: record, warn: record, error: record };
  await root.plugin(SessionStore);
  await root.plugin(SessionProjectionRegistry);
  return { root, projections: root.sessionProjections, logged };
}

export async function publish(root: Context, id: string, events: readonly SessionEvent[] = []): Promise<Session> {
  const session = root.sessions.prepare(SessionId(id), { events });
  await root.sessions.publish(session);
  return session;
}

/** A log whose events turn the plan mode on and off, on first. */
export function switches(count: number): SessionEvent[] {
  // The seq equals the index, so `slice(6)` begins at seq 6. Ten events turn the mode on five
  // times.
  return Array.from({ length: count }, (_, seq) => ({
    type: "plan/mode",
    seq: SessionSeq(seq),
    time: 0,
    data: { active: seq % 2 === 0 },
  }));
}

export interface PlanCount {
  readonly count: number;
}

/** Counts how often the plan mode was turned on, and notes what it folds. */
export function planCount(
  key: string,
  changes: Partial<ProjectionDefinition<PlanCount, number>> = {},
): ProjectionDefinition<PlanCount, number> & { readonly folded: number[] } {
  const folded: number[] = [];
  return {
    key,
    stateVersion: 1,
    stateSchema: Schema.object({ count: Schema.natural().required() }).required(),
    init: () => ({ count: 0 }),
    apply(state, event) {
      // Noted before the event is looked at, so events that change nothing are listed too. An
      // `apply` in `changes` replaces this one, and the list then stays empty.
      folded.push(event.seq);
      // Answering with the same object lets `advanceCell` keep the cached view.
      return event.type === "plan/mode" && event.data.active ? { count: state.count + 1 } : state;
    },
    wire: { view: ({ count }) => count, viewSchema: Schema.natural().required() },
    folded,
    ...changes,
  };
}
