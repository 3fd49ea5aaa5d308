export type { ServerEntryInput } from "./entry.ts";
export { McpServerManager, McpServerManager as default } from "./manager.ts";
export type { ServerStatus, ServerView, StartFailure } from "./server-table.ts";
