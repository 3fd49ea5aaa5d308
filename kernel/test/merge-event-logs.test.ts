/*
 * Checks that a merged view of two in-memory logs applies cursor and limit to both together.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { FixedClock, mergeEventLogs, SqliteEventLog } from "../src/index.ts";

test("two logs are read as one, in the order of time and within the filter", async () => {
  const clock = new FixedClock("2026-03-02T02:00:00.000Z");
  const [base, extra] = [new SqliteEventLog({ clock }), new SqliteEventLog({ clock })];
  // The events alternate between the logs, one second apart.
  const [first, second] = [base, extra, base].map((log) => {
    clock.advance(1_000);
    const by = { actor: { kind: "system", id: "test" }, correlation: { trace_id: "tr_1" } } as const;
    return log.append({ schema_version: 1, workspace_id: "w", type: "test.noted", payload: {}, ...by }).id;
  });
  // The cursor skips the first event, and the limit leaves out the third, which is in the base
  // log.
  const events = await Array.fromAsync(mergeEventLogs(base, extra).read({ workspace_id: "w", since: first, limit: 1 }));
  assert.deepEqual(
    events.map(({ id }) => id),
    [second],
  );
});
