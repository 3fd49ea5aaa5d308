/*
 * Declares the settings of the file search with their defaults, and checks the limits among them.
 * The schema accepts any number as a limit, so checkLimits has to run on the resolved settings
 * before they are relied on.
 */
import { assertPositiveInteger, MAX_TIMER_DELAY_MS } from "@quorvane-ai/kiv-util-timeout";
import { type Resolved, Schema } from "@quorvane-ai/plaxen";

const KIB = 1024;
const limit = (value: number, description: string) => Schema.number().default(value).description(description);

/**
 * The largest default, 32 * 1024 * 1024, is 33,554,432 bytes.
 */
const LIMITS = {
  globMaxResults: limit(100, "The most paths that a model is shown."),
  grepMaxMatches: limit(250, "The most matches that a model is shown."),
  grepMaxLineBytes: limit(2000, "The bytes that are kept of one matching line."),
  searchMetaMaxBytes: limit(64 * KIB, "The size of what clients get to show a result."),
  rawOutputMaxBytes: limit(32 * KIB * KIB, "A search for which ripgrep prints more than this fails."),
  stderrMaxBytes: limit(64 * KIB, "The bytes that are kept of ripgrep's complaints."),
  graceMs: limit(3000, "How long ripgrep gets between the request to end and the kill."),
  timeoutMs: limit(30_000, "How long one search may take."),
};

export const Config = Schema.object({
  sampleOverCapGlobResults: Schema.boolean()
    .default(false)
    .description("Of too many paths, shows some from each top-level entry instead of the first ones."),
  ...LIMITS,
}).default({});

export type SearchConfig = Resolved<typeof Config>;

export function checkLimits(config: SearchConfig): void {
  // The keys come from LIMITS, so a limit added there is checked without a change here.
  for (const key of Object.keys(LIMITS) as (keyof typeof LIMITS)[]) {
    assertPositiveInteger(`tool-fs-search: ${key}`, config[key]);
  }
  // Node replaces a delay that is too long for a timer with 1 ms, which would end a search almost
  // at once.
  for (const key of ["graceMs", "timeoutMs"] as const) {
    if (config[key] <= MAX_TIMER_DELAY_MS) continue;
    throw new RangeError(`tool-fs-search: ${key} must be no greater than ${MAX_TIMER_DELAY_MS}`);
  }
}
