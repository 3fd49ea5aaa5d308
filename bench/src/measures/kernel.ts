/*
 * Measures an event log in two ways: appending against bare SQL inserts of equal rows, and reading
 * a page from a long log against a short one. For the appends, both sides write to database files
 * in one temporary directory, which goes away at the end. For the pages, both logs are filled
 * before the timing and read from a cursor in their middle.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { EventInput } from "@plenvaro/contracts";
import { openSqliteDriver } from "@plenvaro/core";
import { EVENT_COLUMNS, SqliteEventLog } from "@plenvaro/kernel";
import type { Measure } from "../measure.ts";

const APPENDS = 500;
const PAGES = 50;

const event: EventInput = {
  schema_version: 1,
  workspace_id: "w1",
  type: "approval.created",
  actor: { kind: "agent", id: "agent_1", run_id: "run_1" },
  subject: { type: "approval_item", id: "apr_01JQ0000000000000001" },
  correlation: { trace_id: "tr_01JQ0000000000000001", run_id: "run_1" },
  payload: { kind: "outbound_draft", revision: 1, dedupe_key: "dk_w1|mail|1", title: "An answer", state: "pending" },
};

export const measures: Measure[] = [
  { name: "appending an event, against inserting its row", limit: 1.5, prepare: () => appending(false) },
  { name: "appending an event with its emitter's id, against its rows", limit: 1.5, prepare: () => appending(true) },
  {
    name: "a page of events, at 1,000,000 rows against 1,000",
    limit: 1.5,
    prepare() {
      const short = filledLog(1_000);
      const long = filledLog(1_000_000);
      return {
        floor: () => times(PAGES, () => short.log.readSync({ workspace_id: "w1", since: short.middle, limit: 100 })),
        work: () => times(PAGES, () => long.log.readSync({ workspace_id: "w1", since: long.middle, limit: 100 })),
        end() {
          short.log.close();
          long.log.close();
        },
      };
    },
  },
];

/** An event that comes with an id of its emitter, as those of cards do, has a second row for that id. */
function appending(hasId: boolean): ReturnType<Measure["prepare"]> {
  const directory = mkdtempSync(join(tmpdir(), "plenvaro-bench-"));
  const log = new SqliteEventLog({ dbPath: join(directory, "log.db") });
  const barePath = join(directory, "bare.db");
  // Opening a log on this path and closing it leaves behind the tables that the two prepared
  // inserts need.
  new SqliteEventLog({ dbPath: barePath }).close();
  const bare = openSqliteDriver({ path: barePath });
  // Built once and reused, so the floor pays for the insert and not for turning the event into
  // values.
  const row = rowOf(event);
  const places = EVENT_COLUMNS.map(() => "?").join(", ");
  const insert = bare.database.prepare(`INSERT INTO events VALUES (${places})`);
  const note = bare.database.prepare("INSERT INTO emitted_events VALUES ('w1', ?, ?)");
  let count = 0;
  // Padding keeps the ids in order as text: 9 ends in "09" and 10 in "10", both 26 characters
  // long. The count runs on through all the rounds, so no id comes twice.
  const nextId = (): string => String((count += 1)).padStart(26, "0");
  // Both rows share one transaction, so the floor commits once for each event and not once for
  // each row.
  const insertBoth = (id: string): void =>
    bare.sync.transaction(() => {
      insert.run(id, ...row);
      note.run(id, id);
    });
  return {
    floor: () => times(APPENDS, () => (hasId ? insertBoth(nextId()) : insert.run(nextId(), ...row))),
    work: () => times(APPENDS, () => log.append(hasId ? { ...event, id: nextId() } : event)),
    end() {
      // Both databases are closed before their directory is removed.
      log.close();
      bare.closeSync();
      rmSync(directory, { recursive: true });
    },
  };
}

/** The values of the event's row, but for its id. */
function rowOf(input: EventInput): (string | number | null)[] {
  // The insert names no columns, so the values must keep the order of the table's columns, with
  // the id put in front by the caller. Absent optional members become null.
  const { actor, subject, correlation } = input;
  const known = [
    1,
    input.workspace_id,
    input.type,
    new Date().toISOString(),
    actor.kind,
    actor.id,
    actor.run_id ?? null,
  ];
  const links = [subject?.type ?? null, subject?.id ?? null, correlation.trace_id, correlation.run_id ?? null];
  return [...known, ...links, null, null, null, JSON.stringify(input.payload), null, "0".repeat(64), "0".repeat(64)];
}

/** Events of four workspaces, one after another, and a cursor in their middle. */
function filledLog(count: number): { log: SqliteEventLog; middle: string } {
  const log = new SqliteEventLog();
  let middle = "";
  for (let n = 0; n < count; n += 1) {
    // Events 0, 4, 8 and so on belong to w1, the workspace that is read. With 1,000 events the
    // cursor is event 500, also of w1, and 124 events of w1 follow it, enough for a full page of
    // 100.
    const { id } = log.append({ ...event, workspace_id: `w${(n % 4) + 1}` });
    // This needs an even count. With an odd one no n would match and the cursor would stay empty.
    if (n === count / 2) middle = id;
  }
  return { log, middle };
}

function times(count: number, run: () => unknown): void {
  // Nothing is awaited here, so the callback must do its work synchronously to be timed.
  for (let turn = 0; turn < count; turn += 1) run();
}
