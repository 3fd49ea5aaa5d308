export { type AppReadyLatch, createAppReady } from "./app-ready.ts";
export { type BootMode, type BootOptions, resolveBoot } from "./boot-mode.ts";
export { type FailLoudOptions, installFailLoud } from "./fail-loud.ts";
export { createProcessShutdown, type ProcessShutdown } from "./process-shutdown.ts";
export { type BootComposition, composeProfile, prepareProfile } from "./profile-composition.ts";
export { reportStartupFailure, type StartupReportContext } from "./startup-report.ts";
