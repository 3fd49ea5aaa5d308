/*
 * Measures the JSONL session store on a real disk, once for durable appends and once for the first
 * list of many sessions. Each measure works in a temporary directory of its own and starts the
 * store there through `startStore`. The floors do the same file work by hand: a write and a sync
 * for each line, or one read at the start of each file. For the list, `writeSessions` lays out the
 * files in advance, and each round of work opens a new store over them.
 */
import { closeSync, mkdtempSync, openSync, readSync } from "node:fs";
import { mkdir, open, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { type SessionEvent, SessionId, SessionSeq, snapshotSessionHeader } from "@quorvane-ai/kiv-session";
import { sessionFormatCatalog } from "@quorvane-ai/kiv-session-format-catalog";
import { JsonlSessionPersistence } from "@quorvane-ai/kiv-session-persistence-jsonl";
import { Context } from "@quorvane-ai/trellon";
import type { Measure } from "../measure.ts";

const APPENDS = 20;
const SESSIONS = 10_000;

export const measures: Measure[] = [
  {
    name: "durable append, against a write and a sync on an open file",
    limit: 2.5,
    async prepare() {
      const root = newRoot();
      const { persistence, end } = await startStore(root);
      const handle = await persistence.create(snapshotSessionHeader(SessionId("measured")));
      // The file lies in the same directory as the store, so both sides sync to the same file
      // system.
      const file = await open(join(root, "floor"), "a");
      const line = `${JSON.stringify(toolCall(0))}\n`;
      let seq = 0;
      return {
        async floor() {
          for (let count = 0; count < APPENDS; count += 1) {
            await file.write(line);
            // A sync after each line is what makes the floor durable too. One sync for the whole
            // round would be a far smaller task.
            await file.sync();
          }
        },
        async work() {
          // `seq` lives outside the round and runs on, because the session stays open: the first
          // round appends 0 to 19, the second 20 to 39.
          for (let count = 0; count < APPENDS; count += 1) await handle.append([toolCall(seq++)]);
        },
        // Both files are closed before the store ends, and the directory goes last, when nothing
        // in it is in use.
        async end() {
          await file.close();
          await handle.close();
          await end();
          await rm(root, { recursive: true });
        },
      };
    },
  },
  {
    name: "first list of 10,000 sessions, against reading the start of each file",
    limit: 3,
    async prepare() {
      const root = newRoot();
      const files = await writeSessions(root);
      // One buffer serves all files, as nobody looks at its content. With 40 rows of some 320
      // characters, a file is longer than these 8,192 bytes, so the floor reads just its
      // beginning.
      const start = Buffer.alloc(8192);
      return {
        floor() {
          for (const path of files) {
            const file = openSync(path, "r");
            readSync(file, start, 0, start.length, 0);
            closeSync(file);
          }
        },
        // A store of its own each time, as in a process that has just started.
        async work() {
          const { persistence, end } = await startStore(root);
          const { length } = await persistence.list();
          // The store ends before the count is checked, so a wrong count doesn't leave it running.
          await end();
          if (length !== SESSIONS) throw new Error(`${length} of ${SESSIONS} sessions were listed`);
        },
        end: () => rm(root, { recursive: true }),
      };
    },
  },
];

function newRoot(): string {
  return mkdtempSync(join(tmpdir(), "kiv-bench-"));
}

async function startStore(root: string) {
  const ctx = new Context();
  await ctx.plugin(JsonlSessionPersistence, { root });
  return { persistence: ctx.sessionPersistence, end: () => ctx.fiber.dispose() };
}

function toolCall(seq: number): SessionEvent {
  // `arguments` is JSON inside JSON, so its quotes are escaped once more when the event is
  // written.
  const data = { callId: `call-${seq}`, name: "read", arguments: JSON.stringify({ path: "x".repeat(200) }) };
  return { type: "tool/call", seq: SessionSeq(seq), time: 1_700_000_000_000, data } as SessionEvent;
}

/** Sessions of 50 projects, each with some events. They aren't made by the store, which would sync each of them. */
async function writeSessions(root: string): Promise<string[]> {
  // The rows are the same for all sessions and are built once. Only the header tells the files
  // apart.
  const rows = Array.from({ length: 40 }, (_, seq) => `${JSON.stringify(toolCall(seq))}\n`).join("");
  const files = Array.from({ length: SESSIONS }, (_, place) => {
    // Session 57 belongs to `project-7` and lies in `--project-7--/session-57/v4.jsonl`, with
    // `/project-7` as its `cwd`. Each project gets 200 sessions. The store has to find this layout
    // by itself, and the count in `work` shows whether it did.
    const project = `project-${place % 50}`;
    const id = SessionId(`session-${place}`);
    const header = { ...snapshotSessionHeader(id), cwd: `/${project}` };
    return { path: join(root, `--${project}--`, id, "v4.jsonl"), header };
  });
  for (const { path, header } of files) {
    await mkdir(dirname(path), { recursive: true });
    // The header is the first line and the events follow, each on a line of its own.
    await writeFile(path, `${JSON.stringify(sessionFormatCatalog.encodeCurrentHeader(header))}\n${rows}`);
  }
  return files.map(({ path }) => path);
}
