export { SkillRegistry, SkillRegistry as default, type SkillSnapshot } from "./registry.ts";
export { escapeText, renderSkillContent } from "./render.ts";
export {
  BUNDLED_SKILL_RANK,
  isModelInvocable,
  isSkillName,
  isUserInvocable,
  type RuntimeSkill,
  type SkillCandidate,
  type SkillDefinition,
  type SkillInvocation,
  type SkillObservation,
  type SkillProvider,
  type SkillProviderControl,
  type SkillResourceBase,
  type SkillSummary,
  type SkillView,
} from "./skill.ts";
