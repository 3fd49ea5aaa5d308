/*
 * Stores classified cards and what people later made of them. A row starts as pending through
 * putDecision; the outcome methods then update it in place, by card id for a person's answer and
 * by row id for a reported bad result. Reading goes through decisionOf, which turns cells back
 * into a record and unseals the private texts. The counts and lists rely on times being ISO
 * strings in UTC, because they are compared as text.
 */
import { randomUUID } from "node:crypto";
import type { SqlRow, Store } from "@plenvaro/core";
import { computeTextEditRatio } from "./edit-ratio.ts";
import { DEFAULT_AUTONOMY_PROMOTION_THRESHOLDS as DEFAULTS } from "./records.ts";
import type { DecisionInput, HumanOutcome, TagDecision } from "./records.ts";
import { cellsOf, replaceInto, withoutNulls } from "./rows.ts";

export interface CardOutcome {
  card_id: string;
  /** Any but "approve", "approve_edited" and "reject" counts as no answer. */
  action: string;
  /**
   * Wins over a ratio computed from the two texts. With neither, an edited approval counts as
   * changed in full.
   */
  edit_ratio?: number;
  before_text?: string;
  after_text?: string;
  decided_at: string;
}

export interface DecisionFilter {
  workspace_id: string;
  role_id?: string;
  /** Takes in the tags below it. */
  tag_key?: string;
  /**
   * Inclusive, and compared with the time of creation, not of the decision.
   */
  since?: string | undefined;
}

const TABLE = "tag_decisions";
/**
 * The columns of a new row. Those left out (edit_ratio, decided_at, external_note and external_at)
 * become NULL when a row is replaced, so a card's new version carries over nothing from the old
 * one's outcome.
 */
const COLUMNS = [
  ...(["id", "workspace_id", "role_id", "tag_key", "l1_key", "l2_key", "l3_key", "confidence"] as const),
  ...(["risk_flagged", "risk_reason", "classifier_source", "sample_summary", "card_id", "gate_decision"] as const),
  ...(["gate_block_reason", "human_outcome", "external_outcome", "created_at"] as const),
];
/**
 * Sealing and unsealing must name the same table, row id and column, so a row's id has to be
 * settled before its texts are sealed.
 */
const SEALED = ["sample_summary", "external_note"] as const;

/** One row for each classified card. */
export function tagDecisionsIn(store: Store) {
  const { sealer } = store;
  const replace = store.prepare(replaceInto(TABLE, COLUMNS));
  const byCard = store.prepare("SELECT * FROM tag_decisions WHERE card_id = ?");
  const automatic = store.prepare<{ count: number }>(`
    SELECT count(*) AS count FROM tag_decisions WHERE workspace_id = ? AND role_id = ? AND tag_key = ?
    AND gate_decision = 'auto_approved' AND created_at >= ? AND created_at < ?`);
  const setOutcome = store.prepare(
    "UPDATE tag_decisions SET human_outcome = ?, edit_ratio = ?, decided_at = ? WHERE card_id = ?",
  );
  const setNegative = store.prepare(
    "UPDATE tag_decisions SET external_outcome = 'negative', external_note = ?, external_at = ? WHERE id = ?",
  );
  // A replaced row gets a fresh rowid, so the highest one is the latest written. The test for
  // "pending" stands outside the subquery: if the latest row is already decided, nothing comes
  // back, rather than an older pending row.
  const latest = store.prepare<{ card_id: string | null }>(`SELECT card_id FROM tag_decisions
    WHERE rowid = (SELECT max(rowid) FROM tag_decisions WHERE workspace_id = ?) AND human_outcome = 'pending'`);
  const remove = store.prepare("DELETE FROM tag_decisions WHERE card_id = ?");

  function decisionOf(row: SqlRow): TagDecision {
    // SQLite has no booleans, so the flag is stored as 0 or 1. NULL cells are dropped to make
    // optional members absent, not null.
    const decision = { ...withoutNulls(row), risk_flagged: row.risk_flagged === 1 } as TagDecision;
    for (const column of SEALED) {
      const stored = decision[column];
      if (stored !== undefined) decision[column] = sealer.decText(TABLE, decision.id, column, stored);
    }
    return decision;
  }

  function getDecisionByCardId(card_id: string): TagDecision | undefined {
    const row = byCard.get(card_id);
    return row && decisionOf(row);
  }

  return {
    getDecisionByCardId,

    /** The row of a card's new version takes the place of the old one. */
    putDecision({ level: _level, hard_ceiling: _ceiling, id = newId(), ...input }: DecisionInput): TagDecision {
      // The result keeps the summary readable; the sealed text goes to the row alone.
      const decision: TagDecision = { ...input, id, human_outcome: "pending", external_outcome: "pending" };
      const sample_summary = input.sample_summary && sealer.encText(TABLE, id, "sample_summary", input.sample_summary);
      replace.run(...cellsOf({ ...decision, sample_summary }, COLUMNS));
      return decision;
    },

    /** A row is stored just before its card, in another file. So a kill can leave a brand's latest row without one. */
    dropRowOfLostCard(workspace_id: string, isStored: (card_id: string) => boolean): void {
      const card_id = latest.get(workspace_id)?.card_id;
      if (card_id && !isStored(card_id)) remove.run(card_id);
    },

    /** The oldest first. */
    listDecisions({ workspace_id, role_id, tag_key, since = "" }: DecisionFilter): TagDecision[] {
      const conditions = ["workspace_id = ? AND created_at >= ?"];
      const values = [workspace_id, since];
      if (role_id !== undefined) {
        conditions.push("role_id = ?");
        values.push(role_id);
      }
      if (tag_key !== undefined) {
        // "order.shipping" finds itself and "order.shipping.other", while the added dot keeps out
        // a sibling such as "order.shippingcost". Unlike LIKE, instr takes "%" and "_" literally.
        // The two values must be pushed in the order of the placeholders.
        conditions.push("(? IN (tag_key, l2_key, l1_key) OR instr(tag_key, ?) = 1)");
        values.push(tag_key, `${tag_key}.`);
      }
      // rowid settles ties, so rows created at the same instant stay in the order they were
      // written.
      const query = `SELECT * FROM tag_decisions WHERE ${conditions.join(" AND ")} ORDER BY created_at, rowid`;
      return store
        .prepare(query)
        .all(...values)
        .map(decisionOf);
    },

    /** On the day, in UTC, of `now`. */
    countDailyAutoApproved(workspace_id: string, role_id: string, tag_key: string, now: string): number {
      // The day is cut from the text, not computed, so `now` must already be in UTC.
      const day = now.slice(0, 10);
      // "U" follows the "T" that begins every time of that day.
      return automatic.get(workspace_id, role_id, tag_key, day, `${day}U`)?.count ?? 0;
    },

    /** A later outcome overwrites an earlier one. Nothing for a card that was not classified. */
    recordCardOutcome(outcome: CardOutcome): TagDecision | undefined {
      const [human_outcome, ratio] = humanOutcomeOf(outcome);
      // For an unknown card the update touches no row, and the lookup below then finds none.
      setOutcome.run(human_outcome, ratio ?? null, outcome.decided_at, outcome.card_id);
      return getDecisionByCardId(outcome.card_id);
    },

    /** For a decision that was taken back. */
    clearCardOutcome(card_id: string): void {
      // Without an outcome the row no longer counts as a sample in the tag's record. A negative
      // report on it stays.
      setOutcome.run("pending", null, null, card_id);
    },

    // Takes the id of the row, not of the card. A second report replaces the note and time of the
    // first.
    recordNegativeOutcome({ id, note, at }: { id: string; note: string; at: string }): void {
      setNegative.run(sealer.encText(TABLE, id, "external_note", note), at, id);
    },
  };
}

function newId(): string {
  return `td_${randomUUID().replaceAll("-", "").slice(0, 16)}`;
}

/**
 * Turns an answer into the outcome that the statistics count. "expired" takes in whatever is no
 * answer, and getTagStats leaves it out of the samples, so it neither helps nor harms a tag.
 */
function humanOutcomeOf(outcome: CardOutcome): [HumanOutcome, ratio: number | undefined] {
  const { action, edit_ratio, before_text, after_text } = outcome;
  if (action === "approve") return ["clean_human_pass", edit_ratio ?? 0];
  if (action !== "approve_edited") return [action === "reject" ? "rejected" : "expired", edit_ratio];
  const hasTexts = before_text !== undefined && after_text !== undefined;
  const ratio = edit_ratio ?? (hasTexts ? computeTextEditRatio(before_text, after_text) : 1);
  // The limit itself is already a major edit: 4 changed characters in 50 give 0.08 and a clean
  // pass, 5 give 0.1 and "edited_major".
  return [ratio < DEFAULTS.clean_edit_max_ratio ? "clean_human_pass" : "edited_major", ratio];
}
