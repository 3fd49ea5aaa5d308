import { isCount, isRecord } from "@quorvane-ai/kiv-util-values";

/** A model on its route. */
export interface Target {
  readonly provider: string;
  readonly model: string;
}

interface PolicyFields {
  /** The share of the context window at which compaction is due. */
  readonly thresholdRatio?: number;
  /** It is also due when fewer tokens than this are free. */
  readonly headroomTokens?: number;
  /** How much of the recent conversation stays word for word: a share of the window, or a number of tokens. */
  readonly retainRatio?: number;
  readonly retainTokens?: number;
  /** Who writes the summary. Both empty: the conversation's own model. */
  readonly summarizationProvider?: string;
  readonly summarizationModel?: string;
  /** The most tokens that a summary may have. */
  readonly maxTokens?: number;
  /** How often a failed automatic compaction is tried again at once. Halving a span that is too long is no retry. */
  readonly compactionRetries?: number;
  /** How often one step compacts and asks again after the provider refused its request as too long. */
  readonly maxOverflowRetries?: number;
}

export type ModelPolicy = Target & PolicyFields;

export interface BasicCompactionConfig extends PolicyFields {
  readonly modelPolicies?: readonly ModelPolicy[];
}

type Retention = { readonly retainRatio: number } | { readonly retainTokens: number };

/** All that holds for the conversations with one model. */
export type TargetPolicy = Required<Omit<PolicyFields, "retainRatio" | "retainTokens">> &
  Retention & { readonly target: Target };

const LABEL = "BasicCompactionConfig";
const DEFAULT_RETENTION: Retention = { retainRatio: 0.15 };

type Rule = readonly [test: (value: unknown) => boolean, expectation: string];
const RATIO: Rule = [(value) => typeof value === "number" && value > 0 && value <= 1, "a number in (0, 1]"];
const COUNT: Rule = [isCount, "a non-negative integer"];
const TEXT: Rule = [(value) => typeof value === "string", "a string"];
const RULES: Readonly<Record<keyof PolicyFields, Rule>> = {
  thresholdRatio: RATIO,
  retainRatio: RATIO,
  headroomTokens: COUNT,
  retainTokens: COUNT,
  compactionRetries: COUNT,
  maxOverflowRetries: COUNT,
  maxTokens: [(value) => isCount(value) && value > 0, "a positive integer"],
  summarizationProvider: TEXT,
  summarizationModel: TEXT,
};

export function targetKeyOf({ provider, model }: Target): string {
  return `${provider}/${model}`;
}

export function isSameTarget(a: Target, b: Target): boolean {
  return a.provider === b.provider && a.model === b.model;
}

export function validateConfig(config: BasicCompactionConfig): void {
  validateFields(config, LABEL);
  const { modelPolicies = [] } = config;
  if (!Array.isArray(modelPolicies as unknown)) throw new Error(`${LABEL}: modelPolicies must be an array`);
  for (const [index, policy] of modelPolicies.entries()) {
    const label = `${LABEL}: modelPolicies[${index}]`;
    if (!isRecord(policy) || ![policy.provider, policy.model].every((name) => typeof name === "string" && name)) {
      throw new Error(`${label} must name a provider and a model`);
    }
    validateFields(policy, label);
    if (modelPolicies.slice(0, index).some((earlier) => isSameTarget(earlier, policy))) {
      throw new Error(`${LABEL}: duplicate model policy for ${targetKeyOf(policy)}`);
    }
  }
}

export function resolveTargetPolicy(config: BasicCompactionConfig, { provider, model }: Target): TargetPolicy {
  const target = Object.freeze({ provider, model });
  const own: PolicyFields = config.modelPolicies?.find((policy) => isSameTarget(policy, target)) ?? {};
  return Object.freeze({
    target,
    thresholdRatio: own.thresholdRatio ?? config.thresholdRatio ?? 0.8,
    headroomTokens: own.headroomTokens ?? config.headroomTokens ?? 0,
    ...(retentionOf(own) ?? retentionOf(config) ?? DEFAULT_RETENTION),
    summarizationProvider: own.summarizationProvider ?? config.summarizationProvider ?? "",
    summarizationModel: own.summarizationModel ?? config.summarizationModel ?? "",
    maxTokens: own.maxTokens ?? config.maxTokens ?? 8192,
    compactionRetries: own.compactionRetries ?? config.compactionRetries ?? 1,
    maxOverflowRetries: own.maxOverflowRetries ?? config.maxOverflowRetries ?? 1,
  });
}

function retentionOf({ retainTokens, retainRatio }: PolicyFields): Retention | undefined {
  if (retainTokens !== undefined) return { retainTokens };
  return retainRatio === undefined ? undefined : { retainRatio };
}

function validateFields(fields: PolicyFields, label: string): void {
  for (const [name, [test, expectation]] of Object.entries(RULES)) {
    const value = fields[name as keyof PolicyFields];
    if (value !== undefined && !test(value)) throw new Error(`${label}.${name} must be ${expectation}`);
  }
  if (fields.retainRatio !== undefined && fields.retainTokens !== undefined) {
    throw new Error(`${label}: retainRatio and retainTokens are mutually exclusive`);
  }
  const { summarizationProvider: provider, summarizationModel: model } = fields;
  if ((provider === undefined) !== (model === undefined) || (provider === "") !== (model === "")) {
    throw new Error(
      `${label}: summarizationProvider and summarizationModel must be set together as an empty or non-empty pair`,
    );
  }
}
