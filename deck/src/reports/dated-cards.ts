import { MANDATE_DECIDER, type ApprovalItem } from "@plenvaro/contracts";
import { appliedTimeOf, changeKindOf } from "../blocks/queries/approvals.ts";
import type { QueryContext } from "../blocks/query-context.ts";
import { localDate, type TimeWindow } from "../blocks/windows.ts";
import { dayIndex, parseTime } from "./day-index.ts";

export type CardOutcome = "auto" | "as_is" | "edited" | "rejected";

/** Marks a day of a trend on which something was changed. */
export interface ChartAnnotation {
  date: string;
  label: string;
}

const MOST_ANNOTATIONS = 6;
const LONGEST_LABEL = 18;

const cardsOf = ({ approvals }: QueryContext) => approvals;

export const cardsCreatedWithin = dayIndex(cardsOf, ({ created_at }) => Date.parse(created_at));
export const cardsDecidedWithin = dayIndex(cardsOf, decidedAt);
export const cardsAppliedWithin = dayIndex(cardsOf, appliedAt);

/** By the decision that was taken, since the state moves on when the card is applied. A deferral is no decision. */
export function outcomeOf({ decision }: ApprovalItem): CardOutcome | undefined {
  switch (decision?.action) {
    case "approve":
      return decision.by === MANDATE_DECIDER ? "auto" : "as_is";
    case "approve_edited":
      return "edited";
    case "reject":
      return "rejected";
    case "defer":
    case undefined:
      return undefined;
  }
}

export function decidedAt(card: ApprovalItem): number {
  return outcomeOf(card) === undefined ? Number.NaN : parseTime(card.decision?.at);
}

function appliedAt(card: ApprovalItem): number {
  return card.state === "applied" ? Date.parse(appliedTimeOf(card)) : Number.NaN;
}

/** The first card that was applied on each day, for the last few such days. Refunds are routine, and explain no trend. */
export function reportEvents(context: QueryContext, window: TimeWindow): ChartAnnotation[] {
  const applied = cardsAppliedWithin(context, window)
    .filter((card) => changeKindOf(card) !== "refund")
    .sort((a, b) => appliedAt(a) - appliedAt(b));
  const titleByDate = new Map<string, string>();
  for (const card of applied) {
    const date = localDate(appliedAt(card), context.tz_offset_minutes);
    if (!titleByDate.has(date)) titleByDate.set(date, card.title);
  }
  return [...titleByDate].slice(-MOST_ANNOTATIONS).map(([date, title]) => ({ date, label: labelOf(title) }));
}

function labelOf(title: string): string {
  const characters = Array.from(title);
  return characters.length > LONGEST_LABEL ? `${characters.slice(0, LONGEST_LABEL - 1).join("")}…` : title;
}
