export { contentEvents, endEvents, wholeMessage } from "./answer-events.ts";
export type { StoredFile } from "./file-shelf.ts";
export { LoopbackServer } from "./loopback-server.ts";
export { type ModelServer, type ModelServerOptions, type ScriptEntry, startModelServer } from "./model-server.ts";
export { check, list, record, RequestFault, requestFault } from "./request-check.ts";
export { type SeenMessage, type SeenRequest, seenRequest } from "./seen-request.ts";
export { piecesOf, wholeOf } from "./server-answer.ts";
export type { ModelAnswer, ModelRefusal, RawAnswer, Redirect, ServerAnswer, ToolUse, Words } from "./server-answer.ts";
