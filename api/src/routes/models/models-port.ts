import type { Actor } from "@plenvaro/contracts";
import type { ReasoningEffort, ThinkingLevel } from "@plenvaro/contracts/runs";
import type { DefaultsInput, ImageDefaultInput, SourceInput } from "./model-inputs.ts";

export type VisionStatus = "yes" | "no" | "unknown";

export interface ThinkingOptions {
  options: { level: ThinkingLevel; effort: ReasoningEffort }[];
  default: ReasoningEffort;
  /** The model only knows thinking on and off. */
  toggle?: true;
}

/** In credits for a thousand tokens. `multiplier` compares a usual reply with one of the base model. */
export type CreditRate = { kind: "credits"; in: number; out: number; cached: number; multiplier: number };

export interface ModelChoice {
  /** The source's id and the model, with a slash between them. */
  id: string;
  label: string;
  official: boolean;
  vision: VisionStatus;
  group: "plenvaro" | "subscription" | "own";
  vendor?: string;
  price?: { kind: "subscription" | "own_key" } | CreditRate;
  thinking?: ThinkingOptions;
  context_window?: number;
}

/** For a million tokens. */
interface Price {
  in: number;
  out: number;
  cached: number;
}

interface Caps {
  per_run?: number;
  per_day?: number;
  per_month?: number;
}

export interface SourceTestView {
  ok: boolean;
  at: string;
  model: string;
  duration_ms: number;
  status?: number;
  code?: string;
  error?: string;
  /** By model: whether it read the test picture. */
  vision?: Record<string, boolean>;
}

export interface SourceView extends Omit<SourceInput, "kind" | "api_key"> {
  id: string;
  kind: string;
  has_key: boolean;
  usable: boolean;
  from_environment: boolean;
  test?: SourceTestView;
}

export interface EnabledModelsView {
  provider_id: string;
  models: { id: string; enabled: boolean; locked: boolean; vendor?: string; official_price_cny?: Price }[];
  /** New models that the user hasn't looked at. */
  notice?: { models: string[]; at: string };
}

export interface ImageUse {
  source: "chosen" | "own_openai" | "own_google" | "cloud";
  provider_id: string;
  label: string;
  generate_model: string;
  edit_model: string;
  own_key: boolean;
  edit_mask: boolean;
}

/** A retired model, and the one that took its place. */
export interface ModelSwap {
  from: string;
  to: string;
  at: string;
}

export interface DefaultsView {
  default?: string;
  /** What answers now, whether a default was chosen or not. */
  effective_default?: string;
  by_purpose: Record<string, string>;
  budget: Caps;
  fallback_to_cloud: boolean;
  source_order: string[];
  image?: ImageUse;
  decisions: { route: string; native: boolean; model: string };
  retired_swaps: (ModelSwap & { provider_id: string })[];
}

export interface InheritanceView {
  inherit_org: boolean;
  /** The brand whose settings can be followed. Absent in that brand itself. */
  company_workspace_id?: string;
}

export interface PriceCatalogView {
  vendors: {
    id: string;
    label: string;
    currency: string;
    hosts: string[];
    source_url: string;
    as_of: string;
    models: (Price & { model: string })[];
    last_refresh?: { at?: string; ok: boolean; models: number; reason?: string };
  }[];
  refreshed_at?: string;
}

interface CapView {
  cap_base: number;
  used_base: number;
  reserved_base: number;
  frozen: boolean;
}

export interface ModelBudgetView {
  caps: Caps;
  spent: { day: string; day_base: number; month_base: number };
  day?: CapView;
  month?: CapView;
}

export const USAGE_GROUPINGS = ["model", "purpose", "feature", "role", "person", "day"] as const;
export type UsageGrouping = (typeof USAGE_GROUPINGS)[number];

export interface UsageQuery {
  since?: string;
  until?: string;
  group_by?: UsageGrouping;
}

export interface UsageSums {
  calls: number;
  input_tokens: number;
  output_tokens: number;
  cached_tokens: number;
  cost_base: number;
}

export interface UsageReport extends UsageQuery {
  total: UsageSums;
  groups: (UsageSums & { key: string })[];
}

/** The model settings of one brand. It refuses every change while the brand follows its company's. */
export interface ModelsPort {
  choices(person_id: string): Promise<{ configured: boolean; default?: string; choices: ModelChoice[] }>;
  sources(): InheritanceView & { providers: SourceView[] };
  saveSource(id: string, input: SourceInput): SourceView | undefined;
  removeSource(id: string): void;
  /** A source that fails is a result, not an error. */
  testSource(actor: Actor, id: string, model?: string): Promise<SourceTestView>;
  testVision(actor: Actor, id: string, model?: string): Promise<SourceTestView>;
  enabledModels(id: string): EnabledModelsView;
  setEnabledModels(id: string, enabled: string[]): EnabledModelsView;
  markModelsSeen(id: string): EnabledModelsView;
  refreshModels(actor: Actor, id: string): Promise<EnabledModelsView>;
  defaults(): DefaultsView;
  setDefaults(input: DefaultsInput): DefaultsView;
  setImageDefault(input: ImageDefaultInput): DefaultsView;
  setInheritsOrg(inherits: boolean): InheritanceView;
  prices(): PriceCatalogView;
  /** Of the vendors that the brand has a source of. */
  refreshPrices(): Promise<{ vendors: { vendor_id: string; ok: boolean }[]; updated_providers: string[] }>;
  budget(): ModelBudgetView;
  usage(query: UsageQuery): Promise<UsageReport>;
}
