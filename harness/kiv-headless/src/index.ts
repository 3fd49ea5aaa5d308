export { assertAdoptable, currentPreset, SessionAdoptionError } from "./adoption.ts";
export { Config, type HeadlessConfig } from "./config.ts";
export { apply, inject, name } from "./plugin.ts";
export { streamReasoning } from "./reasoning-echo.ts";
export { type RunSummary, summarize } from "./run-summary.ts";
