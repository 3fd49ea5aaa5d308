/*
 * Defines a knowledge gap in its three shapes, as it is asked, as it is kept and as it lies in the
 * database, and turns a row into the kept shape. The row is flat and uses null for what is
 * missing. The gap nests its subject and asker, and leaves missing fields out.
 */
import type { FactSubject } from "../cards/fact-card.ts";
import { present } from "../store-context.ts";
import { type GapWaiter, parseWaiting } from "./gap-waiters.ts";

export const GAP_STATUSES = ["open", "answered", "dismissed"] as const;

export type GapStatus = (typeof GAP_STATUSES)[number];

export interface NewGap {
  question: string;
  subject: FactSubject;
  /** An agent is named by its assignment. */
  asked_by: { kind: "person" | "agent"; id: string };
  /** "knowledge" when absent. */
  domain?: string;
  run_id?: string;
}

/** A question to which the brand's knowledge had no answer. */
export interface KnowledgeGap extends NewGap {
  id: string;
  workspace_id: string;
  /**
   * Optional in `NewGap` but required here, so readers of a stored gap needn't know the default.
   */
  domain: string;
  status: GapStatus;
  created_at: string;
  answer?: string;
  answered_by?: string;
  answered_at?: string;
  /** The card that carries the answer into the knowledge base. */
  approval_item_id?: string;
  /** Absent while nobody waits. */
  waiting?: GapWaiter[];
}

export interface GapRow extends Pick<
  KnowledgeGap,
  "id" | "workspace_id" | "question" | "domain" | "status" | "created_at"
> {
  subject_type: string;
  subject_key: string;
  subject_id: string | null;
  asked_by_kind: NewGap["asked_by"]["kind"];
  asked_by_id: string;
  run_id: string | null;
  answer: string | null;
  answered_by: string | null;
  answered_at: string | null;
  approval_item_id: string | null;
  /**
   * The waiters as JSON in one column, which `gapOf` reads through `parseWaiting`.
   */
  waiting_json: string | null;
}

export function gapOf(row: GapRow): KnowledgeGap {
  const { id, workspace_id, question, domain, status, created_at } = row;
  const { run_id, answer, answered_by, answered_at, approval_item_id } = row;
  // An empty list is dropped below, since spreading `false` adds nothing. So `waiting`, where
  // present, has at least one waiter.
  const waiting = parseWaiting(row.waiting_json);
  return {
    id,
    workspace_id,
    question,
    subject: { type: row.subject_type, key: row.subject_key, ...present({ id: row.subject_id }) },
    domain,
    status,
    asked_by: { kind: row.asked_by_kind, id: row.asked_by_id },
    created_at,
    ...present({ run_id, answer, answered_by, answered_at, approval_item_id }),
    ...(waiting.length > 0 && { waiting }),
  };
}
