/*
 * Checks how the wallet chooses among credit lots when it holds, spends and gives back credits.
 * The first test goes through the wallet and moves its clock past an expiry; the second asks
 * deductionOrder directly.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { deductionOrder } from "../../src/cloud/money/credit-lots.ts";
import { StandInWallet } from "../../src/cloud/money/wallet.ts";

test("what is lost first is spent first, and what was only held comes back to where it was", () => {
  let now = "2026-03-01T00:00:00.000Z";
  const wallet = new StandInWallet(() => now);
  const available = () => wallet.purseOf("org").available;
  const reserve = (credits: number) => {
    const call = { org_id: "org", workspace_id: "ws", capability: "search.serp", unit: "call", quantity: 1 };
    return wallet.reserve({ ...call, credits, request_id: "req" });
  };
  // 30 is held but 5 is spent, so 25 comes back and 95 of the starting 100 is left.
  wallet.settle(reserve(30), 1, 5);
  assert.deepEqual(wallet.purseOf("org"), { available: 95, held: 0 });
  // The gift has 15 left, so holding 15.5 also takes 0.5 from the lasting credits. If the release
  // put it all into one lot, the balance after the gift expires wouldn't be exactly 80.
  wallet.release(reserve(15.5));
  // A year later the 15 that are left of the gift are gone.
  now = "2027-03-01T00:00:00.000Z";
  assert.equal(available(), 80);
  assert.throws(() => reserve(80.1), { code: "insufficient_credits" });
});

test("lots are drawn on by their expiry, then by their age", () => {
  const at = "2026-03-01T00:00:00.000Z";
  // Lots without an expiry come last, the older first. An empty lot is left out, and so is one
  // that expires at this very moment.
  const lots = [
    { id: "kept, new", credits: 1, granted_at: "2026-02-02" },
    { id: "kept, old", credits: 1, granted_at: "2026-01-01" },
    { id: "late", credits: 1, granted_at: "2026-01-01", expires_at: "2026-06-01" },
    { id: "soon", credits: 1, granted_at: "2026-02-02", expires_at: "2026-04-01" },
    { id: "empty", credits: 0, granted_at: "2026-01-01" },
    { id: "lost", credits: 1, granted_at: "2026-01-01", expires_at: at },
  ];
  assert.deepEqual(
    deductionOrder(lots, at).map(({ id }) => id),
    ["soon", "late", "kept, old", "kept, new"],
  );
});
