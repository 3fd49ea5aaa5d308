export { catalogueToolDef } from "./catalogue/tool-definitions.ts";
export { DRAFT_TOOL, READ_SKILL_TOOL, STAGE_TOOL, WEB_FETCH_TOOL, WEB_SEARCH_TOOL } from "./catalogue/tool-names.ts";
export { TOOL_WORDS_ZH, toolWordZh } from "./catalogue/tool-words.ts";
export { createDirectRuntime, type DirectRuntimeOptions } from "./direct-runtime.ts";
export {
  MODEL_RETRY_STEP,
  MODEL_STREAMING_STEP,
  MODEL_SWITCH_STEP,
  PRIOR_CARDS_NOTE,
  RULE_MARK,
  SELF_CHECK_OUTCOMES,
  SELF_CHECK_STEP,
  type SelfCheckOutcome,
  STEER_STEP,
  WRAP_UP_STEP,
} from "./progress-steps.ts";
export { plainText } from "./prompt/plain-text.ts";
export { humanizeToolNames, replyHeadline, stripMarkdown } from "./replies/plain-words.ts";
