/*
 * Pins down how a table cell becomes a moment in a time zone, and which note and send time follow
 * from it. Cells that can't be read in full must come back as unknown with their raw text.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { parseTableTime, timeNote } from "../../src/runs/task-table-time.ts";

const tzOf = () => "Asia/Shanghai";

test("a cell is read as a moment in the given zone", () => {
  for (const [cell, time] of [
    [" 2026-03-08 10:05 ", "2026-03-08T02:05Z"],
    ["2026/3/8 9:30:00", "2026-03-08T01:30Z"],
    ["2026年3月8日10点", "2026-03-08T02:00Z"],
    ["2026年3月8日 10点5分", "2026-03-08T02:05Z"],
    ["２０２６.３.８　１０：０５", "2026-03-08T02:05Z"],
    ["1772935200000", "2026-03-08T02:00Z"],
  ] as const) {
    assert.deepEqual(parseTableTime(cell, tzOf), { kind: "at", ms: Date.parse(time) }, cell);
  }
  // New York is four hours behind UTC in July and five in winter, so the offset has to be that of
  // the cell's own date.
  const inSummer = parseTableTime("2026-07-01 10:00", () => "America/New_York");
  assert.deepEqual(inSummer, { kind: "at", ms: Date.parse("2026-07-01T14:00Z") });
});

test("what doesn't exist, or could be read only in part, is unknown", () => {
  const impossible = ["2026-04-31 10:00", "2026-02-29", "2026-13-01", "2026-03-08 24:00", "2026-03-08 10:60"];
  // The number has 14 digits, one more than the timestamp accepted above. In 2026-03-110:00 the
  // day could end after either 1.
  const partial = ["2026-03-08 3:00 PM", "2026-03-08T10:00Z", "2026-03-110:00", "17729352000000", "下周", ""];
  for (const raw of [...impossible, ...partial]) assert.deepEqual(parseTableTime(raw, tzOf), { kind: "unknown", raw });
});

test("only a full time has a send time, and it is past from that moment on", () => {
  const send_at = "2026-03-08T02:00:00.000Z";
  const noteAt = (cell: string, offset = 0) => timeNote(cell, { nowMs: Date.parse(send_at) + offset, tzOf });
  assert.deepEqual(noteAt("2026-03-08 10:00", -60_000), { note: "批准后定在 2026-03-08 10:00 发出", send_at });
  // At an offset of 0 the send time equals now, and that already counts as past.
  assert.deepEqual(noteAt("2026-03-08 10:00"), { note: "发布时间 2026-03-08 10:00 已经过了", send_at });
  assert.deepEqual(noteAt("2026/3/8"), { note: "发布时间只写了日期 03-08，没写几点，不会定时发出" });
  assert.match(noteAt("尽快").note, /「尽快」/);
});
