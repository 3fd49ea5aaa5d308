import { OPEN_APPROVAL_STATES, type Actor, type JsonObject } from "@plenvaro/contracts";
import { membersOf } from "@plenvaro/contracts/cards";
import type { FireContext } from "@plenvaro/schedule/scheduling";
import { reviewTitle, type Review, type ReviewKind } from "@plenvaro/work";
import { zoneOf } from "../assembly/brand-zone.ts";
import type { Brand } from "../assembly/brand.ts";
import { modeOfBrand } from "../organizations/index.ts";
import { addressedToHolder } from "../schedule/index.ts";
import { work } from "../work/feature.ts";
import { forEachHolder } from "./holders.ts";
import { schedulePlanRelay } from "./plans.ts";

/** A day's review waits in the queue for a day. The longer ones lie among the reports, and stay. */
const CARD_KIND: Record<ReviewKind, string> = { day: "review", week: "weekly_review", month: "weekly_review" };

/** One that comes late covers the period in which it was due. */
export async function reviewPeriod(brand: Brand, kind: ReviewKind, { task, at }: FireContext) {
  const due = task.next_fire_at !== undefined && task.next_fire_at < at ? task.next_fire_at : at;
  const asOf = kind === "month" ? monthEndOf(due, at, zoneOf(brand)) : due;
  if (asOf === undefined) return { skipped: "not_month_end" };
  const { work: store, reviewAsOf } = await brand.use(work);
  let work_done = 0;
  const reviews = await forEachHolder(brand, async (holder) => {
    const latest = store.latestReview(holder.person_id, kind);
    // After a crash, some have theirs already.
    const isMade = latest && latest.created_at >= asOf && latest.period.start <= asOf && asOf < latest.period.end;
    const review = isMade ? latest : await reviewAsOf(holder, kind, asOf);
    if (review.approval_item_id === undefined && !isQuiet(review) && !(kind === "day" && worksSolo(brand))) {
      store.store.putReview({ ...review, approval_item_id: await raiseReviewCard(brand, holder, review) });
      work_done += 1;
    }
    if (kind === "day") await schedulePlanRelay(brand, review);
    return review.id;
  });
  return { reviews, work_done };
}

/** Gives how many review cards it took out of people's queues. */
export async function sweepStaleReviews(brand: Brand): Promise<number> {
  const { from: today } = (await brand.use(work)).work.todayRange();
  let expired = 0;
  for (const { id, payload, created_at } of brand.cards.list({ kind: CARD_KIND.day, state: OPEN_APPROVAL_STATES })) {
    const reason =
      (isQuiet(membersOf(payload)) && "quiet_review") ||
      (created_at < today && "stale_review") ||
      (worksSolo(brand) && "solo_review");
    if (reason && (await brand.cards.expireNow(id, reason))?.state === "expired") expired += 1;
  }
  return expired;
}

/** The job is due on the 28th and on each day after it, so a fire that was missed may stand for the last of them. */
function monthEndOf(due: string, now: string, zone: string): string | undefined {
  const local = Temporal.Instant.from(due).toZonedDateTimeISO(zone);
  const { epochMilliseconds } = local.with({ day: local.daysInMonth });
  return epochMilliseconds <= Date.parse(now) ? new Date(epochMilliseconds).toISOString() : undefined;
}

/** No card was handled, no todo was due, no goal is behind, and no other feature found anything. */
function isQuiet({ cards, todos, goals = [], duplicates = [], lessons = [], digests = {} }: Partial<Review>): boolean {
  if (!cards) return true;
  const figures = [cards.ai_handled, cards.you_handled, cards.blocked, todos?.total ?? 0];
  const findings = [...duplicates, ...lessons, ...Object.values(digests).flat()];
  return (
    figures.every((figure) => figure === 0) && findings.length === 0 && goals.every(({ status }) => status !== "behind")
  );
}

function worksSolo({ id, server }: Brand): boolean {
  return modeOfBrand(server.identity, id) === "solo";
}

async function raiseReviewCard(brand: Brand, { person_id, role_id }: Required<Actor>, review: Review): Promise<string> {
  const { id, period, cards, todos = { done: 0, total: 0 } } = review;
  const card = await brand.cards.propose({
    ...addressedToHolder(person_id),
    kind: CARD_KIND[period.kind],
    role_id,
    subject: { object: { type: "review", id } },
    dedupe_key: `${brand.id}:review:${person_id}:${period.kind}:${period.start}`,
    title: reviewTitle(review),
    summary: `到期的待办做完 ${todos.done}/${todos.total} 条，自动发出 ${cards.auto_sent} 张，拦下 ${cards.blocked} 张。`,
    payload: review as unknown as JsonObject,
    proposer: { kind: "system", id: "work.reviewer" },
  });
  return card.id;
}
