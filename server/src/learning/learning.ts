/*
 * Builds a brand's learning from its parts around one shared context of brand, pool and skill
 * library. Decided work cards go to the observer, which pools lessons; the daily run cleans and
 * rewords these and raises cards; the decided cards come back through followCard and change the
 * skill. Distilling runs in the background, so work that must see every lesson waits for the
 * observer to settle first.
 */
import type { MemoryDistiller } from "@plenvaro/knowledge";
import {
  createMemoryDistiller,
  type FilteredLessons,
  LearningPool,
  type PromotionCard,
  SqliteLearningStore,
} from "@plenvaro/learning";
import { LEARNING_FILE } from "@plenvaro/learning/migrations";
import type { Brand } from "../assembly/brand.ts";
import { skills } from "../skills/feature.ts";
import { isPromotionCard, KNOWLEDGE_CARD, LESSON_CARD } from "./card-kinds.ts";
import { onKnowledgeCardDecided } from "./knowledge-cards.ts";
import { type LearningContext, modelCallOf } from "./learning-context.ts";
import { followLessonCard, proposeLessons } from "./lesson-cards.ts";
import { assignmentsOf, createLessonDesk, type LessonDesk } from "./lesson-desk.ts";
import { runNightlyRefine, sweepUnreadableLessons } from "./nightly.ts";
import { createObserver, type Observer } from "./observer.ts";
import { followPromotionCard, proposeWeeklyPromotions } from "./promotion-cards.ts";

/** One brand's lessons, from a correction to a rule in a skill. */
export interface Learning {
  desk: LessonDesk;
  observer: Observer;
  distill: MemoryDistiller;
  /** Does what the card's present state asks for. It may be told of one card any number of times. */
  followCard(card_id: string): Promise<void>;
  /** Sweeps, refines, and raises the day's cards. */
  runDaily(now: string): Promise<{ cards: string[]; filtered: FilteredLessons[] }>;
  proposeWeeklyPromotions(now: string): Promise<PromotionCard[]>;
  /** Both give the number of lessons that they changed. */
  settleLeaver(person_id: string, choice: "archive" | "erase"): Promise<number>;
  forget(subject: string): Promise<number>;
}

/** A person waits for the assistant's turn to end. */
const DISTILL_DEADLINE_MS = 10_000;

export async function createLearningAssembly(brand: Brand): Promise<Learning> {
  const { id: workspace_id, clock } = brand;
  const library = await brand.use(skills);
  const store = new SqliteLearningStore(brand.openStore(LEARNING_FILE));
  const pool = new LearningPool({ store, clock, nextId: library.nextId });
  const context: LearningContext = { brand, pool, library };
  const distill = createMemoryDistiller({
    // The model is looked up for each prompt, so a change of the brand's models counts from the
    // next one. Without a model the distiller gets undefined in place of an answer.
    complete: async (_workspace_id, prompt) => (await modelCallOf(brand, "distill", DISTILL_DEADLINE_MS))?.(prompt),
  });
  const observer = createObserver(context, distill);
  brand.onStop(() => observer.settled());
  // Decisions still noted as distilling are started again here, before anyone holds the assembly.
  // Their jobs count as pending, so the first settled() waits for them too.
  observer.resume();

  return {
    desk: createLessonDesk(context),
    observer,
    distill,

    async followCard(card_id) {
      const card = brand.cards.get(card_id);
      if (!card) return;
      // A card goes to exactly one follower. Answers to learning's own cards must not reach the
      // observer, which would otherwise look for lessons in them; it gets the remaining kinds and
      // picks out those that teach something.
      if (card.kind === LESSON_CARD) followLessonCard(context, card);
      else if (isPromotionCard(card)) await followPromotionCard(context, card);
      else if (card.kind === KNOWLEDGE_CARD) await onKnowledgeCardDecided(brand, card);
      else observer.onCardDecided(card);
    },

    async runDaily(now) {
      // The order matters. Lessons still being distilled have to be in the pool before it is read,
      // the sweep spares the refiner lessons that are refuted anyway, and the cards come last so
      // that they show the reworded text.
      await observer.settled();
      await sweepUnreadableLessons(context);
      await runNightlyRefine(context, now);
      return proposeLessons(context, now);
    },

    proposeWeeklyPromotions: (now) => proposeWeeklyPromotions(context, now),

    async settleLeaver(person_id, choice) {
      // A lesson still with the model would otherwise enter the pool after the leaver's lessons
      // were archived or erased, and stay there.
      await observer.settled();
      const contributor = { workspace_id, assignment_ids: assignmentsOf(brand, person_id) };
      return choice === "archive" ? pool.archiveContributor(contributor) : pool.eraseContributor(contributor);
    },

    async forget(subject) {
      // The same wait as for a leaver: a lesson pooled after the erasure could still mention the
      // subject.
      await observer.settled();
      return pool.eraseMentioning(workspace_id, subject);
    },
  };
}
