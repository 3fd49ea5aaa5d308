export { acceptRepeats, applyLessonDecision, type LessonOutcome, liftRejection } from "./cards/lesson-decision.ts";
export {
  applyPromotion,
  type Promotion,
  type PromotionCard,
  promotionCriteria,
  weeklyPromotions,
} from "./cards/promotions.ts";
export {
  bestSection,
  dailyProposals,
  type FilteredLessons,
  type LessonCard,
  type LessonProposal,
  OPTION_NONE,
} from "./cards/proposals.ts";
export { type LessonSource, storyOf } from "./cards/story.ts";
export { createMemoryDistiller } from "./distiller.ts";
export { type Boundary, type ExtractionInput, extractLessons, TOOL_FAILURES_MIN } from "./extraction.ts";
export { type Lesson, LESSON_STATUSES, type LessonDraft, type LessonStatus, withText } from "./lesson.ts";
export { LearningPool, type PoolHealth, poolHealth } from "./pool/learning-pool.ts";
export { SqliteLearningStore } from "./pool/learning-store.ts";
export { DEFAULT_REFINE_MAX_PER_NIGHT, planDeletionRefine, refineDeletionLesson } from "./refinement.ts";
export { isReadableRule } from "./rule-text.ts";
