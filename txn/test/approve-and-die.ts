// Approves and applies a card, and is killed at the nth of many moments: when it looks at the clock, and before and after
// it reaches what lies outside its own file.
import { appendFileSync } from "node:fs";
import type { ExecutionResult } from "@plenvaro/contracts";
import { FixedClock, SqliteEventLog } from "@plenvaro/kernel";
import { SqliteTxnStore } from "../src/index.ts";
import { openHouse } from "./house.ts";

const [dbPath = "", outside = "", id = "", decision_token = "", nth = ""] = process.argv.slice(2);
let looks = 0;

function look(): void {
  looks += 1;
  if (looks === Number(nth)) process.kill(process.pid, "SIGKILL");
}

async function reachOutside(): Promise<ExecutionResult> {
  look();
  appendFileSync(outside, "x");
  look();
  return { status: "ok" };
}

class DeadlyClock extends FixedClock {
  override now(): string {
    look();
    return super.now();
  }
}

const journal = new SqliteEventLog({ dbPath: `${dbPath}.journal` });
const house = openHouse({
  store: new SqliteTxnStore({ dbPath }),
  async eventSink(event) {
    look();
    journal.append(event);
    look();
  },
  clock: new DeadlyClock("2026-03-02T10:00:00.000Z"),
  deliver: reachOutside,
  applyChange: reachOutside,
});
await house.approvals.decide(id, "ada", { decision_token, action: "approve", via: "workstation" });
await house.executor.applyApproval(id, { skip_cancel_window: true });
house.runtime.store.close();
journal.close();
