/*
 * Gives each test its own service over a clock that stands still until the test moves it, plus a
 * list of the events emitted. Records can be made through the service or written straight to its
 * store, which allows states that are hard to reach by normal calls.
 */
import { Work, type Matter, type MatterInput, type Todo, type WorkEvent, type WorkOptions } from "../src/index.ts";

export const START = "2026-03-02T02:00:00.000Z";
export const DAY_MS = 86_400_000;
export const ANN = { person_id: "ann", assignment_id: "asg_ann" };
export const BY_ANN = { kind: "person", id: "ann" } as const;
export const OFFER_TO_BOB = { from: "ann", to: "bob", state: "offered", at: START } as const;

/**
 * The options are spread last, so a test may replace the defaults, the clock and the event list
 * included.
 */
export function setUp(options: Partial<WorkOptions> = {}) {
  let nowMs = Date.parse(START);
  const events: WorkEvent[] = [];
  const clock = { now: () => new Date(nowMs).toISOString() };
  const work = new Work({ workspace_id: "ws", clock, emit: (event) => events.push(event), ...options });
  // Time moves by this call alone, so two records made without it share the same timestamp.
  const advance = (ms: number) => void (nowMs += ms);
  /** `stored` is written past the service, as other features do. */
  const open = (title: string, input: Partial<MatterInput> = {}, stored: Partial<Matter> = {}): Matter => {
    const matter = { ...work.createMatter({ kind: "project", title, ...input }), ...stored };
    // Nothing is checked or emitted on this second write, so the stored members win over whatever
    // the service set.
    work.store.putMatter(matter);
    return matter;
  };
  return { work, events, advance, open };
}

/**
 * Builds a plain record and stores nothing. The id doubles as the title unless `members` gives
 * another.
 */
export function todo(id: string, members: Partial<Todo> = {}): Todo {
  const usual = { workspace_id: "ws", owner: "ann", horizon: "week", status: "open", source: "plan" } as const;
  return { id, title: id, ...usual, cards: [], created_at: START, updated_at: START, ...members };
}
