export type { ContextBreakdown, ContextPressure } from "./context-units.ts";
export {
  BLOCK_OVERHEAD,
  CHARS_PER_TOKEN,
  estimateContent,
  estimateMessage,
  estimateStructuralBlock,
  estimateSystemMessage,
  estimateToolsTokens,
  ROLE_OVERHEAD,
} from "./estimate.ts";
export { type MeasuredNode, type Measurement, TokenMeter, TokenMeter as default } from "./token-meter.ts";
export type { SessionTokenUsage } from "./usage-unit.ts";
