/*
 * Ties a draft's wording to a SHA-256 hash kept in its payload, so that a text that differs from
 * the approved one is stopped before it leaves. The check before sending and the restamping after
 * a person's edit both take the wording from `wordingOf` and hash it with the same function. They
 * have to stay in step, or edited drafts would fail the check.
 */
import { hash } from "node:crypto";
import type { JsonValue } from "@plenvaro/contracts";
import { membersOf, textOf } from "@plenvaro/contracts/cards";
import type { ApprovalBusImpl } from "@plenvaro/txn";

export interface DraftWording {
  title?: string;
  text: string;
}

export type DraftIntegrity =
  | { ok: true; hash: string }
  | { ok: false; reason: "draft_hash_mismatch"; expected_hash: string; actual_hash: string; message_zh: string };

/** What a feature writes into a draft's payload as `approved_draft_hash`. */
export function computeApprovedDraftHash({ title = "", text }: DraftWording): string {
  // The JSON array keeps the border between title and text: "ab" with "c" and "a" with "bc" hash
  // differently. A missing title hashes like an empty one.
  return hash("sha256", JSON.stringify([title, text]));
}

export function assertOutboundDraftIntegrity(input: DraftWording & { expected_hash?: string }): DraftIntegrity {
  const { expected_hash } = input;
  const actual_hash = computeApprovedDraftHash(input);
  // Without an expected hash there is nothing to compare, so the draft passes. A given one may
  // differ in outer spaces or case, since the digest is lower-case hex.
  if (expected_hash === undefined || expected_hash.trim().toLowerCase() === actual_hash) {
    return { ok: true, hash: actual_hash };
  }
  const message_zh = "外发草稿摘要与已审批原稿不一致，已安全中止填充与发送。";
  return { ok: false, reason: "draft_hash_mismatch", expected_hash, actual_hash, message_zh };
}

/** Whether a payload that is about to leave still says what its hash stands for. */
export function checkDraftPayload(payload: JsonValue): { ok: true } | { ok: false; code: "failed"; message: string } {
  const wording = wordingOf(payload);
  const expected_hash = textOf(membersOf(payload).approved_draft_hash);
  // A payload in which no text is found has no wording to check and passes too.
  const verdict = wording && assertOutboundDraftIntegrity({ ...wording, expected_hash });
  return !verdict || verdict.ok ? { ok: true } : { ok: false, code: "failed", message: verdict.message_zh };
}

/** A person's edit is the approved text from then on: with the hash of the old one it could never leave. */
export function stampingEdits(bus: ApprovalBusImpl): ApprovalBusImpl {
  return {
    ...bus,
    decide(id, by, input) {
      const { edited_payload } = input;
      return bus.decide(id, by, edited_payload ? { ...input, edited_payload: restamped(edited_payload) } : input);
    },
  };
}

function restamped(payload: JsonValue): JsonValue {
  const members = membersOf(payload);
  const wording = wordingOf(payload);
  // An edit gets a new hash only where the payload already had one. Other payloads are handed on
  // as they came.
  if (!wording || members.approved_draft_hash === undefined) return payload;
  return { ...members, approved_draft_hash: computeApprovedDraftHash(wording) };
}

function wordingOf(payload: JsonValue): DraftWording | undefined {
  const members = membersOf(payload);
  const body = membersOf(members.body);
  // The first text found wins: `body` itself, then `body.text`, then `text`. So a body with
  // subject "Hi" and text "Yo" is hashed as ["Hi","Yo"], unless the payload has a title of its
  // own, which goes before the subject.
  const text = textOf(members.body) ?? textOf(body.text) ?? textOf(members.text);
  return text === undefined ? undefined : { title: textOf(members.title) ?? textOf(body.subject), text };
}
