import type { JsonFileForm } from "@plenvaro/core";
import { z } from "zod";

const Names = z.array(z.string());
const Amount = z.number().nonnegative().optional();
const table = <Value extends z.ZodType>(value: Value) => z.record(z.string(), value);

const Source = z.object({
  id: z.string().min(1),
  kind: z.enum([
    "quorvane",
    "quorvane_account",
    "openai_compatible",
    "anthropic_compatible",
    "plenvaro_cloud",
    "openai-codex",
  ]),
  label: z.string(),
  base_url: z.string(),
  model: z.string(),
  /** What the source has said that it offers. */
  models: Names.optional(),
  /** For a source without a catalogue: what the chooser shows. */
  picker_models: Names.optional(),
  region: z.enum(["cn", "global"]).default("cn"),
  price_in: Amount,
  price_out: Amount,
  price_cached: Amount,
  price_source: z.enum(["manual", "catalog"]).optional(),
  price_currency: z.string().optional(),
  price_source_url: z.string().optional(),
  price_as_of: z.string().optional(),
  embedding_model: z.string().optional(),
  transcription_model: z.string().optional(),
  migrated_from: z.object({ kind: z.string(), base_url: z.string(), at: z.string() }).optional(),
});

const Defaults = z.object({
  /** A source id and a model with a slash between them, or a bare source id for its main model. */
  default: z.string().optional(),
  by_purpose: table(z.string()).optional(),
  budget: z.object({ per_run: Amount, per_day: Amount, per_month: Amount }).optional(),
  fallback_cloud: z.boolean().optional(),
  source_order: Names.optional(),
  image: z.object({ provider_id: z.string(), generate: z.string().optional(), edit: z.string().optional() }).optional(),
});

const Test = z.object({
  ok: z.boolean(),
  at: z.string(),
  model: z.string(),
  duration_ms: z.number(),
  status: z.number().optional(),
  code: z.string().optional(),
  error: z.string().optional(),
  /** By model: whether it read the test picture. */
  vision: table(z.boolean()).optional(),
});

const EnabledModels = z.object({
  enabled: Names,
  seen: Names.default([]),
  notified: Names.default([]),
  notice: z.object({ models: Names, at: z.string() }).optional(),
  /** The listing of the environment's source, which has no row of its own to hold it. */
  listed: Names.optional(),
});

const Swap = z.object({
  provider_id: z.string(),
  from: z.string(),
  to: z.string(),
  at: z.string(),
  /** The retired model was the default, and no default is set in its place. */
  to_default: z.boolean().optional(),
});

const VendorPrices = z.object({
  prices: table(z.object({ in: z.number(), out: z.number(), cached: z.number() })),
  at: z.string().optional(),
  ok: z.boolean(),
  models: z.number(),
  reason: z.string().optional(),
});

const Document = z.object({
  version: z.literal(1),
  providers: z.array(Source).default([]),
  defaults: Defaults.default({}),
  tests: table(Test).default({}),
  enabled_models: table(EnabledModels).optional(),
  retired_swaps: z.array(Swap).optional(),
  pricing: z.object({ vendors: table(VendorPrices), refreshed_at: z.string().optional() }).optional(),
});

export type ProviderConfig = z.infer<typeof Source>;
export type ModelDefaults = z.infer<typeof Defaults>;
export type EnabledModels = z.infer<typeof EnabledModels>;
export type SourceTest = z.infer<typeof Test>;
export type RetiredSwap = z.infer<typeof Swap>;
/** Never changed in place: a change makes a new one, which holds once it is written. */
export type SettingsDocument = z.infer<typeof Document>;
export type PriceOverlay = SettingsDocument["pricing"];

export const SETTINGS_FORM: JsonFileForm<SettingsDocument> = {
  initial: { version: 1, providers: [], defaults: {}, tests: {} },
  parse: (json) => Document.parse(json),
};
