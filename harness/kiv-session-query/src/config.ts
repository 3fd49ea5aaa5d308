/*
 * Declares the three limits of the session query with their defaults, and checks what the schema
 * lets through. The schema asks only for numbers, so 2.5 or -1 is refused by assertConfig.
 */
import { type Resolved, Schema } from "@quorvane-ai/plaxen";
import { SessionQueryError } from "./query-error.ts";

export const Config = Schema.object({
  readWindowMax: Schema.number().default(50).description("The most events before and after one that is read."),
  persistedReadConcurrency: Schema.number().default(4).description("How many stored sessions are read at once."),
  preparedSessionCacheSize: Schema.number()
    .default(5)
    .description("How many stored sessions are kept ready for the next look at them."),
}).default({});

export type SessionQueryConfig = NonNullable<Resolved<typeof Config>>;

export function assertConfig(config: SessionQueryConfig): void {
  const { readWindowMax, persistedReadConcurrency, preparedSessionCacheSize } = config;
  // Zero is allowed: it reads the one event without neighbours.
  if (!Number.isInteger(readWindowMax) || readWindowMax < 0) throw invalid("readWindowMax", "a non-negative integer");
  for (const [key, value] of Object.entries({ persistedReadConcurrency, preparedSessionCacheSize })) {
    // At least one, since with no reader at work SessionCorpus.readEach would return an empty list
    // without having read anything.
    if (!Number.isSafeInteger(value) || value < 1) throw invalid(key, "a positive safe integer");
  }
}

function invalid(key: string, demand: string): SessionQueryError {
  return new SessionQueryError(`session-query: ${key} must be ${demand}`, "SESSION_QUERY_INVALID_CONFIG");
}
