/*
 * Shows whether the gate's work for one card grows with the number of cards it has already decided
 * on. Two gates are filled with 100 and 100,000 cards, then both judge the same number of new
 * ones, and the times are compared. Each card is judged first and recorded after, so that the next
 * verdict meets a ledger that holds it.
 */
import { randomBytes } from "node:crypto";
import { openStore } from "@plenvaro/core";
import {
  AUTONOMY_FILE,
  AUTONOMY_MIGRATIONS,
  classifyCard,
  createAutonomyTagLedger,
  TagAutonomyGate,
  TAXONOMY,
} from "@plenvaro/server/autonomy";
import type { Measure, Race } from "../measure.ts";

const ROLE = { workspace_id: "ws", role_id: "dtc.support" };
const TAG = "order.shipping.tracking";
/**
 * At one card an hour, 100 cards span a little over four days, so each timed run crosses several
 * changes of day.
 */
const CARDS = 100;
/** Some 24 cards a day, so that each day reaches its cap. */
const CARD_EVERY_MS = 3_600_000;

/** A gate that has passed or held so many cards of one promoted tag. */
async function gateAfter(earlier: number) {
  const store = openStore(AUTONOMY_FILE, AUTONOMY_MIGRATIONS, { atRestKey: randomBytes(32) });
  const ledger = createAutonomyTagLedger(store);
  let count = 0;
  // Time follows the card count and not the real clock, which lets years of decisions be made at
  // once.
  const now = (): string => new Date(count * CARD_EVERY_MS).toISOString();
  const gate = new TagAutonomyGate({ ledger, clock: { now } });
  ledger.promoteTag({ ...ROLE, tag_key: TAG, min_confidence: 0.85, daily_cap: 20, promoted_by: "owner", at: now() });
  const answers = [
    { id: "tag", choice: TAG, confidence: 0.95 },
    { id: "risk", yes: 0 },
  ];
  const nodes = TAXONOMY.nodesForRole(ROLE.role_id);
  // Classified once and reused for each card, which keeps this step out of the timed part.
  const tagged = await classifyCard({ subject: "Your parcel is on its way." }, nodes, async () => ({
    answers,
    native: true,
  }));

  const judgeCards = (cards: number): void => {
    const passed = Array.from({ length: cards }, () => {
      count += 1;
      const { judge, record } = gate.caseOf(ROLE, tagged);
      const auto_approved = judge<Parameters<typeof judge>[0]>({}).context?.autonomy_gate?.auto_approved === true;
      const checks = { mandate_check: { within: true, caps_hit: [] }, sampling: { selected: false } };
      const automation = { level_at_creation: "L2" as const, auto_approved, ...checks };
      record({ id: `apr_${count}`, state: auto_approved ? "auto_approved" : "pending", revision: 1, automation });
      return auto_approved;
    });
    // Both answers must occur in each batch, or only one path would be timed. A batch of no cards
    // throws too, as its set is empty.
    if (new Set(passed).size !== 2) throw new Error("The gate passed every card, or none.");
  };
  judgeCards(earlier);
  return { store, judgeCards };
}

async function verdictAndRow(): Promise<Race> {
  const [small, large] = [await gateAfter(100), await gateAfter(100_000)];
  return {
    floor: () => small.judgeCards(CARDS),
    work: () => large.judgeCards(CARDS),
    end() {
      small.store.close();
      large.store.close();
    },
  };
}

export const measures: Measure[] = [
  { name: "the gate's verdict and row, after 100,000 decisions against 100", limit: 2, prepare: verdictAndRow },
];
