/*
 * Reduces approval cards to the facts that a weekly report needs. `cardFact` keeps a person's
 * decision and, for an edited draft, the text before and after. `repeatEdits` compares those two
 * texts across cards to find sentences that keep being deleted. `execFacts` looks at the same
 * cards from another side: how carrying them out ended.
 */
import { MANDATE_DECIDER, type ApprovalItem } from "@plenvaro/contracts";
import { membersOf, textOf } from "@plenvaro/contracts/cards";
import type { RepeatedEdit } from "@plenvaro/contracts/reports";
import { splitSentences } from "@plenvaro/contracts/text";
import type { ChangeKinds } from "../../cards/change-executor.ts";
import { isDraftCard } from "../../cards/index.ts";

const TEXT_KEYS = ["text", "body", "content", "caption", "reply", "message"];
/** Deleted from so many drafts, a sentence is a habit and no accident. */
const REPEAT_MINIMUM = 3;
const MOST_REPEATS = 3;

export interface CardFact extends Pick<ApprovalItem, "id" | "role_id" | "kind" | "title" | "created_at"> {
  is_draft: boolean;
  /** Only a person's. */
  decision?: "approve" | "approve_edited" | "reject";
  decided_at?: string;
  /** Both or neither. */
  before_text?: string;
  after_text?: string;
}

export interface ExecFact {
  /** The card. */
  id: string;
  /** Of the last attempt. */
  at: string;
  ok: boolean;
  attempts: number;
}

export function cardFact(card: ApprovalItem, kinds: ChangeKinds): CardFact {
  const { id, role_id, kind, title, created_at, decision } = card;
  const fact = { id, role_id, kind, title, created_at, is_draft: isDraftCard(card, kinds) };
  // A decision made under a mandate and a deferral both leave the card looking undecided here, so
  // neither counts as a person's approval.
  if (!decision || decision.by === MANDATE_DECIDER || decision.action === "defer") return fact;
  const decided = { ...fact, decision: decision.action, decided_at: decision.at };
  if (decision.action !== "approve_edited") return decided;
  // The recorded diff comes first, and the payloads stand in for whichever side it lacks.
  const before_text = textOf(decision.edit_diff?.before) ?? textOfPayload(card.payload);
  const after_text = textOf(decision.edit_diff?.after) ?? textOfPayload(decision.edited_payload);
  return before_text === undefined || after_text === undefined ? decided : { ...decided, before_text, after_text };
}

export function textOfPayload(payload: unknown): string | undefined {
  if (typeof payload === "string") return payload;
  const { after, body } = membersOf(payload);
  // The payload's own keys are all tried before those in `after`, and these before those in
  // `body`. So { message: "a", after: { text: "b" } } gives "a".
  const texts = [payload, after, body].flatMap((holder) => TEXT_KEYS.map((key) => textOf(membersOf(holder)[key])));
  return texts.find((text) => text !== undefined);
}

export function execFacts(cards: readonly ApprovalItem[], skip: ReadonlySet<string>): ExecFact[] {
  return cards.flatMap(({ id, state, apply: { attempts } = { attempts: [] } }) => {
    const last = attempts.at(-1);
    // Cards that were never attempted, or are in any other state than these two, have no result to
    // report yet.
    if (!last || skip.has(id) || (state !== "applied" && state !== "apply_failed")) return [];
    return { id, at: last.at, ok: state === "applied", attempts: attempts.length };
  });
}

/** The sentences that people keep deleting, the most often deleted first. */
export function repeatEdits(facts: readonly CardFact[]): RepeatedEdit[] {
  const deletedFrom = new Map<string, Set<string>>();
  for (const { id, decision, before_text, after_text } of facts) {
    if (decision !== "approve_edited" || before_text === undefined || after_text === undefined) continue;
    // Sentences are compared whole, so a reworded one counts as deleted.
    const kept = new Set(sentencesOf(after_text));
    for (const sentence of sentencesOf(before_text)) {
      // A set of card ids counts each card once, however often the sentence stood in its text.
      // Deleted from cards 1, 2 and 3 it reaches the minimum; deleted three times from card 1
      // alone it counts as 1.
      if (!kept.has(sentence)) deletedFrom.getOrInsertComputed(sentence, () => new Set()).add(id);
    }
  }
  return [...deletedFrom]
    .filter(([, ids]) => ids.size >= REPEAT_MINIMUM)
    .sort(([, a], [, b]) => b.size - a.size)
    .slice(0, MOST_REPEATS)
    .map(([phrase, ids]) => ({
      phrase,
      count: ids.size,
      card_ids: [...ids],
      memory_text: `写稿时不要出现这句话：「${phrase}」（本岗位最近 ${ids.size} 张稿都被人工删掉了它）`,
    }));
}

function sentencesOf(text: string): string[] {
  // Spaces and line breaks are evened out, so that a sentence that was only wrapped differently
  // doesn't look deleted.
  return splitSentences(text)
    .map((sentence) => sentence.trim().replace(/\s+/g, " "))
    .filter((sentence) => sentence !== "");
}
