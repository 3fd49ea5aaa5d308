export { PRUNE_MARKER, type ToolResultPruneConfig } from "./config.ts";
export { ToolResultPruner, ToolResultPruner as default } from "./pruner.ts";
