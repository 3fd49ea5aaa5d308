export type { Brand, BrandAnchor, BrandEventInput, BrandEvents } from "./assembly/brand.ts";
export { createServer, type RunningServer } from "./assembly/create-server.ts";
export { defineFeature, type Feature, type FeatureFile, type Job } from "./assembly/feature.ts";
export { FEATURES } from "./assembly/features.ts";
export type { ServerOptions } from "./assembly/server-options.ts";
export type { Environment, ExecutionMode, LoginMode, Server } from "./assembly/server.ts";
export { cards } from "./cards/feature.ts";
export { StartError } from "./program/start-error.ts";
export { type StartedServer, startServer, type StartOptions } from "./program/start-server.ts";
