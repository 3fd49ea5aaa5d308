export { Hold } from "./hold.ts";
export { type ModelServer, type ModelServerOptions, type ScriptEntry, startModelServer } from "./model-server.ts";
export type { JsonAnswer, ModelAnswer, ModelRefusal, ServerAnswer, TokenCounts, ToolUse, Words } from "./script.ts";
export type { ModelCall, WireName } from "./wire.ts";
export { ONE_PIXEL_PNG } from "./wires/images.ts";
