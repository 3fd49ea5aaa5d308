/*
 * Declares the schedule settings with their lower bounds and defaults, and derives the config type
 * from them.
 */
import { type Resolved, Schema } from "@quorvane-ai/plaxen";

export const Config = Schema.object({
  newSessionIntervalMs: Schema.natural()
    .min(60_000)
    .default(600_000)
    .description("The least time between two deliveries of a task that opens a new session for each."),
  retention: Schema.object({
    days: Schema.natural().min(1).default(30).description("How long a task remembers its deliveries."),
    records: Schema.natural().min(1).default(100).description("How many of them it remembers."),
  }).default({}),
}).default({});

/**
 * Taken from the schema, so a field added there appears here as well.
 */
export type ScheduleConfig = Resolved<typeof Config>;
