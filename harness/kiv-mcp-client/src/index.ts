export { type ClientConfig, Config } from "./config.ts";
export type { McpConnection } from "./connection.ts";
export { apply, inject, mountBridge, name } from "./plugin.ts";
export { type ProbeOptions, type ProbeOutcome, probeServer } from "./probe.ts";
export { type ClosureResult, isCleanClosure, type McpStatus } from "./status.ts";
