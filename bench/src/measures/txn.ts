/*
 * Holds two races for approval cards. The first creates 100 cards through a `Txn` on a SQLite
 * file, against plain inserts of the same kinds of rows with one transaction per card. The second
 * reads the queue of two houses in memory that have equally many open cards but differ in closed
 * ones. Cards on all sides stem from the one `proposal`, and `txnOver` gives each `Txn` its stubs
 * for delivery and changes.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ApprovalInput } from "@plenvaro/contracts";
import { openSqliteDriver, type SqlParameter, type SyncDb } from "@plenvaro/core";
import { createTxn, MemoryTxnStore, SqliteTxnStore, type Txn, type TxnOptions } from "@plenvaro/txn";
import type { Measure } from "../measure.ts";

const CARDS = 100;
const QUEUES = 20;

const proposal: ApprovalInput = {
  workspace_id: "w1",
  kind: "outbound_draft",
  title: "An answer",
  summary: "An answer to a customer who asks for their order",
  payload: { body: { subject: "Your order", text: "It is on its way, and arrives tomorrow. ".repeat(20) } },
  proposer: { kind: "agent", id: "agent_1" },
  subject: { object: { type: "thread", id: "th_1" } },
  evidence: { source_events: [], provenance: { seen: [] } },
  routing: {
    recipients: [{ person: "ada", via: "role_holder" }],
    rule: "role_holder",
    escalation: { after_hours: 24, business_hours: true, chain: ["owner"], escalated_at: [] },
    separation_of_duties: false,
  },
  priority: "queue",
};

export const measures: Measure[] = [
  {
    name: "creating a card, against one commit with its rows",
    limit: 2,
    async prepare() {
      // One temporary directory holds both databases: `txn.sqlite` takes the cards of `work`, and
      // `bare.sqlite` gets a single real card whose rows `rowCopier` repeats.
      const directory = mkdtempSync(join(tmpdir(), "plenvaro-bench-"));
      const store = new SqliteTxnStore({ dbPath: join(directory, "txn.sqlite") });
      const txn = txnOver(store);
      const barePath = join(directory, "bare.sqlite");
      const seed = new SqliteTxnStore({ dbPath: barePath });
      // Events that nobody takes stay where the card's commit has put them.
      await txnOver(seed, () => Promise.reject(new Error("refused"))).approvals.create(proposal);
      // The store lets go of the file before the plain driver opens it.
      seed.close();
      const bare = openSqliteDriver({ path: barePath, fullSync: true });
      const copyRows = rowCopier(bare.sync);
      return {
        floor: () => {
          for (let count = 0; count < CARDS; count += 1) copyRows();
        },
        async work() {
          for (let count = 0; count < CARDS; count += 1) await txn.approvals.create(proposal);
        },
        end() {
          // Both databases are closed before their directory is deleted.
          store.close();
          bare.closeSync();
          rmSync(directory, { recursive: true });
        },
      };
    },
  },
  {
    name: "the queue with 50 open cards, among 20,000 against 500",
    limit: 1.5,
    async prepare() {
      const few = await houseWith(500);
      const many = await houseWith(20_000);
      const read = ({ approvals }: Txn): void => {
        for (let count = 0; count < QUEUES; count += 1) {
          const open = approvals.queue({ workspace_id: "w1", person_id: "ada" }).length;
          // The two sides compare only if both queues return the same number of cards, so any
          // other count ends the race.
          if (open !== 50) throw new Error(`${open} open cards`);
        }
      };
      return { floor: () => read(few), work: () => read(many) };
    },
  },
];

/**
 * By default events are taken and dropped. Deliveries and changes succeed at once, so no outside
 * work is timed.
 */
function txnOver(store: SqliteTxnStore, eventSink: TxnOptions["eventSink"] = () => undefined): Txn {
  return createTxn({
    store,
    eventSink,
    deliver: async () => ({ status: "ok" }),
    applyChange: async () => ({ status: "ok" }),
    currentOf: () => ({ mandate_hash: "" }),
  });
}

/** Writes the rows of the one card in the database again, for another card, in one commit. */
function rowCopier(db: SyncDb): () => void {
  const tables = ["approvals", "approval_contexts", "approval_events", "tokens", "event_outbox", "card_index"];
  // Runs once, before the race, so the copier only executes prepared statements. The seeded card
  // must have left a row in each table: an empty one would yield `VALUES ()`, which SQLite doesn't
  // parse.
  const inserts = tables.flatMap((table) => {
    const rows = db.prepare<Record<string, SqlParameter>>(`SELECT * FROM ${table}`).all();
    const places = Object.keys(rows[0] ?? {}).map(() => "?");
    const insert = db.prepare(`INSERT INTO ${table} VALUES (${places.join(", ")})`);
    // Cuts off the first column, since the copier puts the new card's id in its place. This holds
    // only while the id is the first column of each of these tables.
    return rows.map((row) => ({ insert, values: Object.values(row).slice(1) }));
  });
  let count = 0;
  return () => {
    // The counter lives as long as the copier, so repeated runs go on with new ids and don't
    // collide with rows already written. The first id ends in sixteen zeros and a 1.
    const id = `apr_copy${String((count += 1)).padStart(17, "0")}`;
    db.transaction(() => {
      for (const { insert, values } of inserts) insert.run(id, ...values);
    });
  };
}

/** A house with 50 open cards, spread among others that are closed. */
async function houseWith(cards: number): Promise<Txn> {
  const txn = txnOver(new MemoryTxnStore());
  const { id } = await txn.approvals.create(proposal);
  const card = txn.runtime.store.getApproval(id);
  if (!card) throw new Error("no card");
  txn.runtime.tx(() => {
    for (let n = 0; n < cards; n += 1) {
      // Of 500 cards each tenth is pending, and of 20,000 each four-hundredth, which makes 50 both
      // times. `cards` has to be a multiple of 50, or the step is a fraction and the count is off.
      const state = n % (cards / 50) === 0 ? "pending" : "applied";
      // The first round keeps the id of the created card and so overwrites it, which leaves
      // exactly `cards` cards and not one more.
      txn.runtime.store.putApproval({ ...card, id: n === 0 ? id : `${id}_${n}`, state });
    }
  });
  return txn;
}
