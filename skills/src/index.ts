export {
  BUNDLED_SKILLS_DIR,
  bundledSkillVersion,
  DEFAULT_SKILL_NAME,
  listBundledSkills,
  readBundledSkill,
  seedBundledSkills,
} from "./base/bundled-skills.ts";
export {
  diffSkillMarkdown,
  type MergeConflict,
  type MergePlan,
  planContentMerge,
  type SectionChange,
} from "./base/content-merge.ts";
export { isSkillName, OFFICIAL_META_FILE, type ReadSkill, readSkillFromFiles, SKILL_FILE } from "./base/read-skill.ts";
export { createSkills, type Skills, type SkillsOptions } from "./create-skills.ts";
export { canonical, isSameBody } from "./documents/body-text.ts";
export type { SkillEval } from "./documents/evals.ts";
export { renderFrontmatter, type SkillFrontmatter, splitFrontmatter } from "./documents/frontmatter.ts";
export { headingSimilarity } from "./documents/section-likeness.ts";
export { demoteHeadings, type SkillSection, splitSections } from "./documents/sections.ts";
export { compareSkillVersions } from "./documents/versions.ts";
export type { LessonInput, LessonRecord, MemoryLessonPool } from "./lessons/lesson-pool.ts";
export {
  clusterBySimilarity,
  CONFIDENCE_CAP,
  CONFIRMATION_STEP,
  criteriaOf,
  IGNORE_DECAY,
  isPolicyHeading,
  type LessonStrength,
  MERGE_SIMILARITY,
  PROMOTION_CRITERIA,
  type PromotionCriteria,
  STRENGTH_CONFIDENCE,
  textSimilarity,
  tokensOf,
} from "./lessons/lesson-rules.ts";
export { onDemandSkillIndex, type RunSkills, skillIndexSection, skillPromptSections } from "./prompt-sections.ts";
export type { ResolvedSkill, ResolveOptions } from "./registry/compose.ts";
export {
  type ArchivedOverlay,
  CONTENT_UPDATE_SOURCE,
  type OverlayOp,
  overlayOwnerOf,
  type SkillActor,
  type SkillOverlay,
  type SkillRecord,
  type SkillScope,
  skillScopeDir,
  type SkillTier,
  TIER_ORDER,
  type UpperLayers,
} from "./registry/layers.ts";
export { type MemoryRef, parseMemoryRef } from "./registry/memory-ref.ts";
export { keepLayersIn, type LayerStorage, OverlayOpSchema } from "./registry/saved-layers.ts";
export {
  dropSection,
  editsOf,
  ownerOfRecord,
  rewriteSection,
  type SectionPlace,
  type SkillEdit,
} from "./registry/section-edits.ts";
export type { MemorySkillRegistry } from "./registry/skill-registry.ts";
export { SkillError } from "./skill-error.ts";
