/*
 * Cleans the pool before the day's cards are raised. The sweep refutes lessons whose text is no
 * readable rule and expires the open cards built on them; the refiner then has a model reword a
 * limited number of pooled lessons. Both report their work as events that carry ids, counts and
 * reasons, not the lesson's text.
 */
import { type ApprovalItem, OPEN_APPROVAL_STATES } from "@plenvaro/contracts";
import { cutText } from "@plenvaro/contracts/text";
import {
  DEFAULT_REFINE_MAX_PER_NIGHT,
  isReadableRule,
  planDeletionRefine,
  refineDeletionLesson,
} from "@plenvaro/learning";
import { messageOf } from "@quorvane-ai/kiv-error";
import { LESSON_CARD } from "./card-kinds.ts";
import { announce, type LearningContext, modelCallOf } from "./learning-context.ts";
import { proposalOf } from "./lesson-cards.ts";

const SWEPT_REASON = "学到的只是按钮名「不要」，不是一条规矩";
const REFINE_DEADLINE_MS = 60_000;
const REASON_CHARS = 200;

/** Refutes the lessons that are only the name of a button, and takes back the cards that ask about one. */
export async function sweepUnreadableLessons({ brand, pool }: LearningContext): Promise<void> {
  const open = pool.list({ workspace_id: brand.id, status: ["pooled", "proposed"] });
  const bad = new Set(open.filter(({ text }) => !isReadableRule(text)).map(({ id }) => id));
  // Nothing to refute means no cards are read and no event is written.
  if (bad.size === 0) return;
  // Refuted before any card is expired: following an expired card marks its lessons as ignored but
  // leaves refuted ones alone.
  for (const id of bad) pool.mark(id, "refuted");

  const isSwept = (card: ApprovalItem): boolean => {
    const { lessons, options } = proposalOf(card);
    // One bad lesson or one unreadable wording among the options is enough to take back the whole
    // card. An option without a body offers no wording and does not count.
    return lessons.some((id) => bad.has(id)) || options.some(({ body }) => body !== undefined && !isReadableRule(body));
  };
  let cards = 0;
  for (const { id } of brand.cards.list({ kind: LESSON_CARD, state: OPEN_APPROVAL_STATES }).filter(isSwept)) {
    // A card that fails to expire is reported, and the loop goes on with the others.
    const expired = await brand.cards
      .expireNow(id, SWEPT_REASON)
      .catch((error: unknown) => brand.server.report(`sweeping the card ${id}`, error));
    if (expired) cards += 1;
  }
  announce(brand, "lesson.swept", { lessons: bad.size, cards, reason: "button_only" });
}

/** The first failure ends the night's calls: the next would most likely fail too, and cost as much. */
export async function runNightlyRefine({ brand, pool }: LearningContext, now: string): Promise<void> {
  const pooled = pool.list({ workspace_id: brand.id, status: "pooled" });
  const { lessons, deferred, estimate } = planDeletionRefine(pooled, { rejectedKeys: pool.rejectedKeys(brand.id) });
  // With no lesson to refine the model is not even looked up. With no model, the night ends before
  // a plan is announced.
  const complete = lessons.length > 0 && (await modelCallOf(brand, "refine", REFINE_DEADLINE_MS));
  if (!complete) return;
  announce(brand, "lesson.refine_planned", { ...estimate, deferred, cap: DEFAULT_REFINE_MAX_PER_NIGHT });

  for (const [index, lesson] of lessons.entries()) {
    const lesson_id = lesson.id;
    try {
      const rule = await refineDeletionLesson(lesson, complete);
      // No rule came back, so the lesson keeps its wording and stays pooled, and the next one is
      // tried.
      if (rule === undefined) {
        announce(brand, "lesson.refine_skipped", { lesson_id });
        continue;
      }
      pool.reword(lesson_id, rule, now);
      announce(brand, "lesson.refined", { lesson_id, by: "model" });
    } catch (error) {
      const reason = cutText(messageOf(error), REASON_CHARS);
      // The lesson that failed counts as left: with 5 lessons, a failure at index 2 gives 3. Those
      // reworded before it keep their new text.
      announce(brand, "lesson.refine_stopped", { lesson_id, reason, left: lessons.length - index });
      return;
    }
  }
}
