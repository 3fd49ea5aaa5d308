export type { StoredFile } from "./file-shelf.ts";
export { type ModelServer, type ModelServerOptions, type ScriptEntry, startModelServer } from "./model-server.ts";
export type { SeenMessage, SeenRequest } from "./seen-request.ts";
export type { ModelAnswer, ModelRefusal, RawAnswer, Redirect, ServerAnswer, ToolUse, Words } from "./server-answer.ts";
