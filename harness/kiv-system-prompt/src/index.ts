// The tool service adds members to `ToolSet` by merging: that reaches declarations through `export *` alone.
export type { PromptPart, PromptVariable, PromptView, ToolSet } from "./prompt-part.ts";
export { interpolate, type PromptText } from "./interpolate.ts";
export { type ContextSlot, PERSONA_PREFIX_SECTION, PERSONA_SUFFIX_SECTION, type SectionSlot } from "./part-orders.ts";
export {
  type AssembledPrompt,
  SystemPrompt,
  SystemPrompt as default,
  type ToolProvider,
  type ToolsDescription,
} from "./system-prompt.ts";
export { orderTools, TOOL_ORDER_REST, validateToolOrder } from "./tool-order.ts";
