/*
 * Runs a child process that approves and applies a card, kills it at each moment in turn, and
 * checks what a restarted house makes of the file it leaves. `killedAt` plays one death and
 * returns its ending; the test gathers endings until a child survives, then compares the distinct
 * ones with the full list of those allowed.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { copyFileSync, existsSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import type { ApprovalItem, EventEnvelope } from "@plenvaro/contracts";
import { FixedClock, SqliteEventLog } from "@plenvaro/kernel";
import { SqliteTxnStore } from "../src/index.ts";
import { draft, openHouse, staged, tokenOf, typesOf, type House } from "./house.ts";

const CHILD = join(import.meta.dirname, "approve-and-die.ts");
const AT_ONCE = 16;

interface Ending {
  died: boolean;
  state: string | undefined;
  deliveries: number;
  /** What the journal says of it. */
  published: string;
}

/** Approves and applies in a process that is killed at its nth look at the clock; then goes on after a restart. */
async function killedAt(nth: number, directory: string, card: { id: string; token: string }): Promise<Ending> {
  // Each run gets its own copy, in which the card is still pending, so runs can go side by side.
  const dbPath = join(directory, `${card.id}-${nth}.sqlite`);
  const outside = `${dbPath}.outside`;
  copyFileSync(join(directory, "txn.sqlite"), dbPath);
  const child = spawn(process.execPath, [CHILD, dbPath, outside, card.id, card.token, String(nth)], {
    stdio: ["ignore", "ignore", "inherit"],
  });
  const [code, signal] = (await once(child, "close")) as [number | null, string | null];
  // Any other end is a fault in the child itself and mustn't pass for a crash.
  if (code !== 0 && signal !== "SIGKILL") throw new Error(`the child ended with ${code ?? signal}`);

  // An hour past the child's clock, so that what was waiting then is due now.
  const clock = new FixedClock("2026-03-02T11:00:00.000Z");
  const journal = new SqliteEventLog({ dbPath: `${dbPath}.journal` });
  const eventSink = (event: EventEnvelope) => journal.append(event);
  const house = openHouse({ store: new SqliteTxnStore({ dbPath }), clock, eventSink });
  // Run twice so that a repeated delivery would show up in the count.
  await house.executor.applyDue();
  await house.executor.applyDue();
  // The child appends one `x` per delivery, so the length is the count.
  const before = existsSync(outside) ? readFileSync(outside, "utf8").length : 0;
  const state = house.approvals.get(card.id)?.state;
  const published = typesOf(journal.readSync({ workspace_id: "w1" })).join(", ");
  house.runtime.store.close();
  journal.close();
  const deliveries = before + house.sent.length + house.carriedOut.length;
  return { died: signal === "SIGKILL", state, deliveries, published };
}

test("wherever a process dies, nothing happens twice, stays stuck or is left unpublished", async (t) => {
  const directory = mkdtempSync(join(tmpdir(), "plenvaro-crash-"));
  t.after(() => rmSync(directory, { recursive: true, force: true }));
  const house: House = openHouse({ store: new SqliteTxnStore({ dbPath: join(directory, "txn.sqlite") }) });
  const cards: [ApprovalItem, Record<"approved" | "applied" | "unknown", string>][] = [
    [
      await house.approvals.create(draft()),
      { approved: "approval.decided", applied: "approval.applied", unknown: "approval.apply_failed" },
    ],
    [
      (await staged(house)).approval,
      {
        approved: "approval.decided, change.approved",
        applied: "change.applied, approval.applied",
        unknown: "change.unknown, approval.apply_failed",
      },
    ],
  ];
  // Closed before the first copy, since `killedAt` copies just the main database file.
  house.runtime.store.close();

  for (const [item, { approved, applied, unknown }] of cards) {
    const card = { id: item.id, token: tokenOf(item, "ada") };
    const endings: Ending[] = [];
    // True for an empty list, so the first batch always runs. Batches cover moments 1 to 16, 17 to
    // 32 and so on, until some child outlives its moment.
    while (endings.every(({ died }) => died)) {
      const next = Array.from({ length: AT_ONCE }, (_, index) => killedAt(endings.length + index + 1, directory, card));
      endings.push(...(await Promise.all(next)));
    }
    const seen = new Set(endings.map(({ state, deliveries, published }) => `${state} ${deliveries} [${published}]`));
    // Killed before the approval was stored; or while applying, before or after it had its effect; or at any other time.
    const possible = [
      `applied 1 [${approved}, ${applied}]`,
      `apply_failed 0 [${approved}, ${unknown}]`,
      `apply_failed 1 [${approved}, ${unknown}]`,
      "pending 0 []",
    ];
    // Strict both ways: no other ending may occur, and each of these has to.
    assert.deepEqual([...seen].sort(), possible, item.kind);
  }
});
