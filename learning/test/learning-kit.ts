/*
 * Gives the tests a pool with a fixed clock and predictable ids, and short ways to feed it
 * decisions as if people had made them.
 */
import { openStore, type StoreOptions } from "@plenvaro/core";
import { extractLessons, type ExtractionInput, LearningPool, SqliteLearningStore } from "../src/index.ts";
import { LEARNING_FILE, LEARNING_MIGRATIONS } from "../src/pool/migrations.ts";

export const NOW = "2026-03-02T02:00:00.000Z";
export const BRAND = { workspace_id: "ws" };

type Decision = NonNullable<ExtractionInput["decisions"]>[number];

/**
 * The input is spread last, so a test can replace any of the defaults.
 */
export function lessonsOf(input: Partial<ExtractionInput>) {
  const origin = { ...BRAND, assignment_id: "a1", run_id: "r1", applies_to: { skill: "work-basics" } };
  return extractLessons({ ...origin, at: NOW, ...input });
}

export function createPool(options: StoreOptions = {}) {
  let count = 0;
  // Lessons and cards draw from one counter. The zeros keep ids in order when compared as text, as
  // the store does: "0010" follows "0009".
  const nextId = (): string => String((count += 1)).padStart(4, "0");
  const db = openStore(LEARNING_FILE, LEARNING_MIGRATIONS, options);
  const pool = new LearningPool({ store: new SqliteLearningStore(db), clock: { now: () => NOW }, nextId });
  const decide = (decision: Partial<Decision>, assignment_id = "a1") => {
    // Each decision gets a new card unless the test names one, so repeated calls count as separate
    // sightings.
    const decisions = [{ approval_item_id: `card${nextId()}`, action: "reject" as const, at: NOW, ...decision }];
    return lessonsOf({ assignment_id, decisions }).map((draft) => pool.pool(draft));
  };
  return { db, pool, decide, reject: (reason: string, assignment?: string) => decide({ reason }, assignment) };
}
