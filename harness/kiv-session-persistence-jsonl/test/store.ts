/*
 * Gives the tests a running store and the data to fill it with. startHarness plugs the session
 * store and then the JSONL store into a new context, and disposal undoes both. The other helpers
 * rely on each other's defaults: logFileOf points into the directory that headerOf's cwd leads to,
 * and storedTurns returns the numbers that turns() wrote.
 */
import { mkdtempSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { format } from "node:util";
import { type SessionEvent, type SessionHeader, SessionId, SessionSeq, SessionStore } from "@quorvane-ai/kiv-session";
import { type Compression, JsonlSessionPersistence } from "@quorvane-ai/kiv-session-persistence-jsonl";
import { Context, type Fiber } from "@quorvane-ai/trellon";

export interface Harness extends AsyncDisposable {
  readonly ctx: Context;
  readonly root: string;
  readonly persistence: Fiber;
  readonly warnings: string[];
}

/** A harness that keeps its sessions below a root, by default a new one that goes with it. */
export async function startHarness({
  root,
  compression = "none",
}: { readonly root?: string; readonly compression?: Compression } = {}): Promise<Harness> {
  const ctx = new Context();
  const warnings: string[] = [];
  // Takes messages of every level, so a test that expects no warnings rules out debug messages
  // too.
  const record = (message: unknown, ...values: unknown[]): void => void warnings.push(format(message, ...values));
  ctx.logger = { debug: record, info: record, warn: record, error: record };
  const directory = root ?? mkdtempSync(join(tmpdir(), "kiv-sessions-"));
  await ctx.plugin(SessionStore);
  // Kept apart from the await, so that a test can dispose of this plugin alone.
  const persistence = ctx.plugin(JsonlSessionPersistence, { root: directory, compression });
  await persistence;
  return {
    ctx,
    root: directory,
    persistence,
    warnings,
    async [Symbol.asyncDispose]() {
      // The plugins end before their directory goes. A root that was passed in is left to its
      // maker.
      await ctx.fiber.dispose();
      if (root === undefined) await rm(directory, { recursive: true });
    },
  };
}

export function headerOf(id: string, members: Partial<SessionHeader> = {}): SessionHeader {
  return {
    version: 4,
    id: SessionId(id),
    createdAt: 1_700_000_000_000,
    cwd: "/work/notes",
    isSeeded: false,
    ...members,
  };
}

/**
 * Fits only uncompressed logs with the default cwd, and ids that need no escaping.
 */
export function logFileOf(root: string, id: string): string {
  return join(root, "--work-notes--", id, "v4.jsonl");
}

/** The starts of turns, as a log holds them from a seq on. */
export function turns(count: number, from = 0): SessionEvent[] {
  // turns(2, 3) gives seqs 3 and 4 with turns 4 and 5.
  return Array.from({ length: count }, (_, place) => ({
    type: "turn/start",
    seq: SessionSeq(from + place),
    time: 1_700_000_000_000,
    data: { turn: from + place + 1 },
  }));
}

export async function storedTurns(ctx: Context, id: string): Promise<number[]> {
  const handle = await ctx.sessionPersistence.open(SessionId(id), "read");
  const { events } = await handle.read(0);
  await handle.close();
  // An event of another type shows up as 0 instead of being skipped.
  return events.map((event) => (event.type === "turn/start" ? event.data.turn : 0));
}
