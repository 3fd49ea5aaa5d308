import type { ApprovalItem } from "@plenvaro/contracts";
import { membersOf, textOf } from "@plenvaro/contracts/cards";
import { originalSlotsOf } from "@plenvaro/deck/cards";
import { recallTokens } from "@plenvaro/work";
import { sourceOf } from "../index.ts";

/** What tells whether two cards are of a piece. */
export interface CardFacts {
  /** Where it came from, such as a forum. */
  source?: string;
  /** The post or the words that it answers. */
  topic: string;
  draft?: string;
  /** What the agent judged when it raised the card. */
  basis?: string;
  object: string;
  /** Cards with different faces ask different questions. */
  face: string;
}

export function factsOf(card: ApprovalItem): CardFacts {
  const top = membersOf(card.payload);
  const payload = { ...membersOf(top.after), ...top };
  const { inbound_quote, question, draft_body } = originalSlotsOf(payload);
  return {
    source: textOf(payload.source_label ?? payload.subreddit ?? sourceOf(card)?.label),
    topic: [textOf(payload.post_title), inbound_quote, question].filter(Boolean).join(" "),
    draft: draft_body,
    basis: textOf(payload.basis ?? payload.reason ?? payload.why),
    object: `${card.subject.object.type}:${card.subject.object.id}`,
    face: JSON.stringify([top.form, top.kind, top.channel]),
  };
}

export function cardText(card: ApprovalItem): string {
  const { source, topic, draft, basis } = factsOf(card);
  const lines = [
    `标题：${card.title}`,
    source && `来源：${source}`,
    topic && `原帖 / 原话：${topic}`,
    draft && `草稿：${draft}`,
    basis && `AI 出卡时的判断：${basis}`,
  ];
  return lines.filter(Boolean).join("\n");
}

/** The words that two texts share, as a part of those that `measure` picks: the fewer of them, or the more. */
export function wordOverlap(a: string, b: string, measure = Math.min): number {
  const [left, right] = [new Set(recallTokens(a)), new Set(recallTokens(b))];
  return left.intersection(right).size / (measure(left.size, right.size) || 1);
}
