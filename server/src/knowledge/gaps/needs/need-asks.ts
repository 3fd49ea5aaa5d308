import type { ApprovalInput } from "@plenvaro/contracts";
import type { Knowledge } from "@plenvaro/knowledge";
import { addressedToHolder } from "../../../schedule/index.ts";
import type { GapField } from "./gap-fields.ts";

export const QUESTION_CARD = "knowledge_question";

/** One question card to a person, about the facts that some drafts wait for. */
export interface NeedAsk {
  id: string;
  /** "answered": nothing is open, and its drafts are being written again. Then it is forgotten. */
  state: "open" | "answered";
  person_id: string;
  role_id: string;
  /** Those still open. */
  fields: GapField[];
  /** Gap ids, by field key. */
  gaps: Record<string, string>;
  /** By field key. */
  answers: Record<string, { label: string; text: string }>;
  /** The labels of the fields that nobody will answer. */
  declined: string[];
  /** `tried`: how often a rewrite of the draft was begun, and at which of its revisions. */
  waiters: { card_id: string; label: string; tried?: { revision: number; count: number } }[];
  card_id?: string | undefined;
  updated_at: string;
}

export function needAskStore({ meta, workspace_id }: Knowledge) {
  const prefix = `draft_needs:${workspace_id}:`;
  return {
    all: () => meta.startingWith(prefix).map(({ value }) => JSON.parse(value) as NeedAsk),
    put: (ask: NeedAsk) => meta.set(prefix + ask.id, JSON.stringify(ask)),
    forget: ({ id }: NeedAsk) => meta.delete(prefix + id),
  };
}

export function questionCard(ask: NeedAsk): Omit<ApprovalInput, "workspace_id"> {
  const { id, person_id, role_id, fields, gaps, waiters } = ask;
  const questions = fields.map(({ label, asked_in }) => (asked_in ? `${label}：对方问「${asked_in}」` : label));
  return {
    ...addressedToHolder(person_id),
    kind: QUESTION_CARD,
    role_id,
    proposer: { kind: "system", id: "knowledge" },
    title: `回信还缺：${fields.map(({ label }) => label).join("、")}`,
    summary: [...questions, `${waiters.length} 份草稿在等，答了就重写。`].join("\n"),
    payload: {
      form: "draft_needs",
      fields: fields.map((field) => ({ ...field, gap_id: gaps[field.key] })),
      waiters: waiters.map(({ card_id, label }) => ({ card_id, label })),
      answers: {},
    },
    subject: { object: { type: "draft_needs", id } },
    dedupe_key: `${QUESTION_CARD}:${id}`,
  };
}
