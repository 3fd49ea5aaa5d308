/*
 * Derives the metrics of the approval queue from its cards. Which window a card counts in depends
 * on the metric: it is looked up by creation, by application or by decision, so one reply can be
 * drafted in one window and sent in another. The filters read a card as it is now, so a draft that
 * is superseded later also drops out of the window it was created in.
 */
import type { ApprovalItem } from "@plenvaro/contracts";
import { isPaidRefund, refundAmount } from "../../blocks/queries/approvals.ts";
import { cardsAppliedWithin, cardsCreatedWithin, cardsDecidedWithin, decidedAt, outcomeOf } from "../dated-cards.ts";
import { percentOf, ratioOf, sumOf } from "../report-values.ts";
import { metricsOf } from "./metric.ts";

const HOUR = 3_600_000;

/** A blocked draft never reached anybody, and one that was rewritten is one reply, not two. */
const isDraft = ({ kind, state, links }: ApprovalItem) =>
  kind === "outbound_draft" && state !== "blocked" && links.superseded_by === undefined;
const isAutomatic = (card: ApprovalItem) => outcomeOf(card) === "auto";

export const QUEUE_METRICS = metricsOf("approvals", {
  replies_drafted: {
    label: "起草的回信",
    format: "count",
    valueIn: (context, window) => cardsCreatedWithin(context, window).filter(isDraft).length,
  },
  replies_sent: {
    label: "发出的回信",
    format: "count",
    valueIn: (context, window) => cardsAppliedWithin(context, window).filter(isDraft).length,
  },
  refunds_paid: {
    label: "退出去的款",
    format: "currency",
    // The metric names no `currency`, so its sum is shown in the base currency, the same one that
    // isPaidRefund is given.
    valueIn: (context, window) =>
      sumOf(
        cardsAppliedWithin(context, window).filter((card) => isPaidRefund(card, context.base_currency)),
        refundAmount,
      ),
  },
  cards_decided: {
    label: "处理完的事",
    format: "count",
    valueIn: (context, window) => cardsDecidedWithin(context, window).length,
  },
  auto_rate: {
    label: "AI 自己处理的占比",
    format: "percent",
    valueIn(context, window) {
      const decided = cardsDecidedWithin(context, window);
      // Both counts come from the same decided cards: 3 automatic ones among 8 make a share of 3
      // in 8.
      return percentOf(decided.filter(isAutomatic).length, decided.length);
    },
  },
  decision_wait: {
    label: "平均等人拍板",
    format: "hours",
    valueIn(context, window) {
      // Automatic decisions are left out of both the sum and the divisor, so they can't shift the
      // average. Waits of 2 and 4 hours give 6 / 2 = 3, however many cards were handled without a
      // person.
      const byPeople = cardsDecidedWithin(context, window).filter((card) => !isAutomatic(card));
      const waited = sumOf(byPeople, (card) => decidedAt(card) - Date.parse(card.created_at));
      return ratioOf(waited / HOUR, byPeople.length);
    },
  },
});
