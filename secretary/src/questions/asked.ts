import { hash } from "node:crypto";
import type { EventActor } from "@plenvaro/contracts";
import type { ProfileField } from "../profile/profile.ts";
import type { SecretaryContext } from "../secretary-context.ts";
import { notFound } from "../secretary-error.ts";
import { cleanWords } from "../secretary-run.ts";
import type { QuestionKind } from "./classify.ts";

/** One question that was put to a person's secretary. */
export interface AskedRecord {
  id: string;
  workspace_id: string;
  /** Whom it is about. */
  person_id: string;
  asked_by: string;
  at: string;
  kind: QuestionKind;
  question: string;
  /** What events carry in place of the question. */
  question_hash: string;
  /** What the answer drew on. */
  fields: ProfileField[];
  refused: boolean;
  /** "held": it waits for the person to release an answer. */
  status: "held" | "answered";
  /** Only the person ever sees it. */
  draft?: string;
  answer?: string;
  answer_hash?: string;
  released_at?: string;
  run_id: string;
}

const LISTED = 100;

/** The newest first. The person gets every question about them, a colleague only their own. */
export function asked(
  { store, workspace_id }: SecretaryContext,
  viewer: string,
  person_id: string,
  limit = LISTED,
): AskedRecord[] {
  if (viewer === person_id) return store.listAsked({ workspace_id, person_id, limit });
  return store.listAsked({ workspace_id, person_id, asked_by: viewer, limit }).map(({ draft: _, ...record }) => record);
}

/** Only by the person who was asked, and only once. */
export async function releaseAnswer(
  secretary: SecretaryContext,
  person_id: string,
  id: string,
  edited?: string,
): Promise<AskedRecord> {
  const record = secretary.store.getAsked(id);
  if (record?.workspace_id !== secretary.workspace_id || record.person_id !== person_id) throw notFound("这一问", id);
  if (record.status !== "held") return record;
  const answer = cleanWords(edited ?? record.draft ?? "", "回给同事的那句话是空的");
  const released = storeAnswer(secretary, { ...record, released_at: secretary.now() }, answer, {
    kind: "person",
    id: person_id,
  });
  await secretary.options.onReleased?.(released);
  return released;
}

export function storeAnswer(
  { store, emit }: SecretaryContext,
  record: Omit<AskedRecord, "status">,
  answer: string,
  actor: EventActor,
): AskedRecord {
  const { person_id: about, asked_by, kind, fields, refused, question_hash, run_id } = record;
  const answer_hash = hash("sha256", answer);
  const answered: AskedRecord = { ...record, status: "answered", answer, answer_hash };
  store.putAsked(answered);
  const outcome = { refused, released: record.released_at !== undefined, answer_hash, answer_chars: answer.length };
  emit({
    type: "secretary.answered",
    actor,
    run_id,
    payload: { about, asked_by, kind, fields, question_hash, ...outcome },
  });
  return answered;
}
