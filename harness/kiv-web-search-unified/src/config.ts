/*
 * Declares the settings of the search plugin, with their checks and defaults, and derives two
 * types from the one schema: what a user may write, and what the code reads once defaults are
 * filled in. The backends that need no key are the ones enabled by default, so that list comes
 * from the backend table.
 */
import { type Resolved, Schema } from "@quorvane-ai/plaxen";
import { KEYLESS_SEARCH_BACKENDS } from "./backends/index.ts";

/**
 * Natural numbers include 0, which would mean no sources, no calls or no time; the minimum rules
 * it out.
 */
const positive = (): Schema<number> => Schema.natural().min(1);

/**
 * No member has a default, so that configureBackends() can tell what was left out and use the
 * backend's own value. An empty endpoint, key name or model counts as left out too, whereas
 * requiresKey: false is kept.
 */
const BackendSettings = Schema.object({
  endpoint: Schema.string().description("Where the backend is asked."),
  apiKeyEnv: Schema.string().description("The name of the credential that holds its key."),
  requiresKey: Schema.boolean().description("Whether it can't be asked without a key."),
  model: Schema.string().description("The model that is asked to search, for a backend that has one."),
});

/**
 * A written enabledBackends replaces the default list: with only "brave" in it, the keyless
 * backends are off. The breaker's numbers have no default here; foldBreaker() falls back to 3
 * failures and 60 seconds.
 */
export const Config = Schema.object({
  enabledBackends: Schema.array(Schema.string().required())
    .default([...KEYLESS_SEARCH_BACKENDS])
    .description("The backends that are asked."),
  backends: Schema.dict(BackendSettings).default({}).description("The settings of single backends, by id."),
  numResults: positive().default(8).description("The most sources of one search."),
  filters: Schema.object({
    recency: Schema.string().description('Only pages of the last "day", "week", "month" or "year".'),
    lang: Schema.string().description('A language, such as "de".'),
    region: Schema.string().description('A country, such as "AT".'),
  }).default({}),
  dedupe: Schema.union(["url", "url+title"])
    .default("url")
    .description('"url+title" also takes two pages with nearly the same title for one.'),
  fusionK: Schema.number().description("The greater it is, the less a backend's first ranks outweigh its later ones."),
  concurrency: positive().default(5).description("The most backends that one search asks at a time."),
  backendTimeoutMs: positive().default(20_000).description("The time for one backend."),
  breaker: Schema.object({
    threshold: Schema.number().description("After so many failures in a row, a backend is left out."),
    cooldownMs: Schema.number().description("For how long it is left out."),
  }).default({}),
  cacheEnabled: Schema.boolean().default(true).description("Answers a repeated search from memory for five minutes."),
  historyEnabled: Schema.boolean().default(false).description("Keeps the latest searches in memory."),
}).default({});

/** What may be written; every setting has a default. */
export type UnifiedSearchSettings = Parameters<typeof Config.default>[0];
/**
 * The form that configureBackends() takes; it reads the list and the dictionary without checking
 * that they are there.
 */
export type UnifiedSearchConfig = Resolved<typeof Config>;
