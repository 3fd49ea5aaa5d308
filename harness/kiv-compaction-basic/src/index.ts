export type { BasicCompactionConfig, ModelPolicy, TargetPolicy } from "./config.ts";
export { BasicCompactionEngine, BasicCompactionEngine as default } from "./engine.ts";
export { TargetPressureConfigError } from "./pressure.ts";
export type { SummarizationInput } from "./span.ts";
