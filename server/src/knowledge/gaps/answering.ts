/*
 * Records an answer to an open knowledge gap: it proposes a card with the answer, then closes the
 * gap with that card's id. `record` calls `recover`, checks the gap, cleans the answer, waits for
 * `keep`, checks the gap again and calls `close`. The gap can change during that wait, so
 * `underWay` holds off a second answer in this process and the second check finds a gap that was
 * closed in another way. If a crash falls between card and closing, `recover` finds the card by
 * its key and closes the gap from its payload.
 */
import { ApiError } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import { recordOf, textOf } from "@plenvaro/contracts/lenient";
import { cutText, EXTERNAL_FENCE } from "@plenvaro/contracts/text";
import { type GapAnswer, type KnowledgeGap, MAX_STATEMENT_CHARS } from "@plenvaro/knowledge";
import { LIVE_CARD_STATES } from "../../cards/index.ts";
import { company } from "../../organizations/company/feature.ts";
import { addressedToHolder, withdrawUnanswered } from "../../schedule/index.ts";
import { type AnswerReview, reviewAnswer } from "./answer-review.ts";
import { updateAsk } from "./dispatch.ts";
import type { GapContext } from "./gap-context.ts";
import type { DraftNeeds } from "./needs/draft-needs.ts";
import { needOf } from "./needs/need-subject.ts";

/** A member who answers here, or a colleague who was asked through a channel. */
export type AnswerOrigin = { actor: Actor } | { label: string; by?: string | undefined };

export type AnswerGap = (
  gap_id: string,
  answer: string,
  origin: AnswerOrigin,
) => Promise<{ gap: KnowledgeGap; approval_item_id?: string }>;

/** An answer becomes knowledge only by its card, and a gap gets one such card. */
export interface Answering {
  record: AnswerGap;
  /** Closes an open gap whose answer reached its card just before a crash. */
  recover(gap: KnowledgeGap): void;
}

const KNOWLEDGE_UPDATE = "knowledge_update";

export function createAnswering(context: GapContext, needs: DraftNeeds): Answering {
  const { brand, knowledge, asks } = context;
  const { intake } = knowledge;
  // The gaps whose answer is being recorded now. It also keeps `recover` from closing a gap whose
  // card comes from a `record` that is still running. It lives in memory, so after a restart it is
  // empty and `recover` can act.
  const underWay = new Set<string>();

  /** The id of the card that keeps the answer, where one is needed. */
  async function keep(gap: KnowledgeGap, answer: string, origin: AnswerOrigin): Promise<string | undefined> {
    const need = needOf(gap);
    // An answer for one case only makes no card, and its gap closes without an `approval_item_id`.
    if (need?.store === "once") return undefined;
    const field = needs.fieldOf(gap.id);
    // Saving to the profile takes an actor, so an answer that came through a channel goes straight
    // on to the card.
    if (field?.store === "company_profile" && "actor" in origin) {
      // What the profile refuses, from this person or in this form, goes onto a card like any other answer.
      if ((await brand.use(company)).saveCompanyFact(origin.actor, field.key, answer).ok) return undefined;
    }
    // A channel answer never counts as a keeper's, nor does one from a member without an
    // assignment. A keeper decides on the card of their own answer; for anybody else the anchor
    // does.
    const isKeeper = "actor" in origin && origin.actor.assignment_id && knowledge.access.isKeeper(origin.actor);
    const decider = isKeeper ? origin.actor.person_id : brand.anchor()?.person_id;
    if (decider === undefined) throw new ApiError("conflict", "这个工作区没有所有者，建不了事实卡。");
    // Who may write knowledge reads their own answer on the card. Anybody else's gets a second opinion first.
    const review = isKeeper ? undefined : await reviewAnswer(context, gap, answer);
    // The question of a draft quotes its customer, who has no place in the knowledge base.
    const topic = need?.topic ?? gap.question;
    // The question stands first, so a text that is too long loses the end of the answer and not
    // what it was about.
    const statement = cutText(`问：${topic}\n答：${answer}`, MAX_STATEMENT_CHARS);
    const layer = need?.store === "policy" ? "policy" : "fact";
    // `recover` reads `answer`, `by` and `from` back out of the payload, so these names must stay
    // the same in both places.
    const given = { answer, by: idOf(origin), from: nameOf(origin) };
    const card = await brand.cards.propose({
      ...addressedToHolder(decider),
      kind: KNOWLEDGE_UPDATE,
      proposer: { kind: "system", id: "knowledge" },
      title: `记进知识库：${cutText(topic, 60)}`,
      summary: [`${nameOf(origin)}答：${cutText(answer, 300)}`, ...doubtsOf(review)].join("\n"),
      payload: { form: KNOWLEDGE_UPDATE, statement, layer, candidate_key: topic, gap_id: gap.id, review, given },
      subject: { object: { type: "knowledge_gap", id: gap.id } },
      dedupe_key: cardKeyOf(gap),
    });
    // Thrown before `close` is reached, so the gap stays open.
    if (card.state === "blocked") throw new ApiError("invalid_input", "答案里有密钥之类不能记下的内容");
    return card.id;
  }

  function nameOf(origin: AnswerOrigin): string {
    return "actor" in origin ? brand.server.identity.requirePerson(origin.actor.person_id).name : origin.label;
  }

  // `from` goes only to the ask, as `answered_from`; the rest goes to the gap. A gap without an
  // ask is closed all the same.
  function close(gap_id: string, { from, ...given }: GapAnswer & { from: string }) {
    const answered = intake.answerGap(gap_id, given);
    const ask = asks.get(gap_id);
    if (ask) updateAsk(context, ask, { state: "answered", answered_from: from });
    return answered;
  }

  function recover(gap: KnowledgeGap): void {
    if (gap.status !== "open" || underWay.has(gap.id)) return;
    // A card in a state outside `LIVE_CARD_STATES` doesn't close the gap.
    const card = brand.cards.list({ dedupe_key: cardKeyOf(gap) }).find(({ state }) => LIVE_CARD_STATES.has(state));
    if (!card) return;
    const { answer, by, from } = recordOf(recordOf(card.payload).given);
    close(gap.id, { answer: textOf(answer), by: textOf(by), from: textOf(from), approval_item_id: card.id });
  }

  const record: AnswerGap = async (gap_id, written, origin) => {
    recover(intake.requireGap(gap_id));
    // Read again because `recover` may just have closed it. The new answer is then refused below
    // in favour of the one on the card.
    const gap = intake.requireGap(gap_id);
    if (gap.status !== "open") throw closedError(gap);
    const answer = EXTERNAL_FENCE.sanitizeText(written, MAX_STATEMENT_CHARS).trim();
    if (answer === "") throw new ApiError("invalid_input", "答案不能为空");
    if (underWay.has(gap_id)) throw new ApiError("conflict", "刚有人答了这个问题");
    // Nothing is awaited between the check and this line, so two calls for the same gap can't both
    // get past it. The `finally` frees the gap again, also after an error.
    underWay.add(gap_id);
    try {
      const approval_item_id = await keep(gap, answer, origin);
      const current = intake.requireGap(gap_id);
      if (current.status === "open")
        return close(gap_id, { answer, by: idOf(origin), from: nameOf(origin), approval_item_id });
      // The gap was closed while `keep` was waiting. Its card would belong to an answer that the
      // gap didn't take, so it is handed over for withdrawal before the error.
      await withdrawUnanswered(brand, approval_item_id, "system");
      throw closedError(current);
    } finally {
      underWay.delete(gap_id);
    }
  };

  return { record, recover };
}

/**
 * One key for each gap: the id `g1` gives `knowledge_update:g1`. `keep` writes it and `recover`
 * searches by it, so both depend on its form.
 */
function cardKeyOf({ id }: KnowledgeGap): string {
  return `${KNOWLEDGE_UPDATE}:${id}`;
}

function idOf(origin: AnswerOrigin): string {
  return "actor" in origin ? origin.actor.person_id : (origin.by ?? origin.label);
}

function closedError({ status }: KnowledgeGap): ApiError {
  return new ApiError("invalid_input", `缺口已经是 ${status}，不能再答一次`);
}

/**
 * The lines go below the answer in the card's summary. Two issues and a conflict add three lines;
 * a good review, or none, adds nothing.
 */
function doubtsOf(review: AnswerReview | undefined): string[] {
  if (!review || review.ok) return [];
  return [
    ...review.issues.map((issue) => `· ${issue}`),
    ...(review.conflict ? [`和这条对不上：${review.conflict}`] : []),
  ];
}
