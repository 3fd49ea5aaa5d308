export { loadGeneratedPersonaEn, personaDigest, withGeneratedEn } from "./generated-english.ts";
export { houseRulesText } from "./house-rules.ts";
export {
  checkAllPersonas,
  checkGeneratedPersonaEn,
  checkPersona,
  checkPersonaEn,
  checkZhPersona,
} from "./persona-checks.ts";
export {
  applyPersonaOverride,
  applyPersonaSectionOverride,
  personaSectionDiff,
  personaView,
} from "./persona-override.ts";
export { PERSONA_SECTION_IDS, personaKey, personaTextIn, splitPersonaSections, withSections } from "./persona-text.ts";
export { personaSections } from "./run-sections.ts";
