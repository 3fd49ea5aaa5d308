/*
 * Turns the settings and the launch environment into one set of connection options.
 * `connectionFields` is both the schema that checks the settings and the source of the
 * `ConnectionOptions` type, so a limit added there reaches callers without another change.
 * Address, models and retry policy are taken out of the checked settings and resolved one by one,
 * and everything else passes through as it is. A credential joins only later, in
 * `QuorvaneConnection`.
 */
import type { LaunchEnvironment } from "@quorvane-ai/kiv-launch-environment";
import { resolveRetryPolicy, type RetryPolicy, type RetryPolicyConfig } from "@quorvane-ai/kiv-llm";
import { type Resolved, Schema, type SchemaNode } from "@quorvane-ai/plaxen";
import { BUILT_IN_MODELS, type Credential, DEFAULT_BASE_URL } from "./api-terms.ts";
import { type CatalogueModel, modelFields, resolveCatalogue, withoutAbsent } from "./catalogue.ts";
import type { GateRefusal } from "./client-gate.ts";

export const BASE_URL_VARIABLE = "QUORVANE_BASE_URL";

/**
 * In bytes: 1024 ** 2 is 1,048,576, so the default of 24 * MEBIBYTE is 25,165,824.
 */
const MEBIBYTE = 1024 ** 2;
/**
 * The minimum of 1 rules out zero, which `natural()` alone would let through for a limit or a
 * timeout.
 */
const count = () => Schema.natural().min(1);

/** The settings that both ways to the model API share. */
export const connectionFields = {
  baseURL: Schema.string().description(`The address of the model API. By default ${BASE_URL_VARIABLE}.`),
  models: Schema.array(Schema.object({ id: Schema.string().required(), ...modelFields })).description(
    "The models to offer instead of the built-in ones.",
  ),
  defaultContextWindow: count().default(200_000).description("The context window of models that state none."),
  maxTokens: count().default(32_000).description("The most tokens of an answer, for models that state no limit."),
  defaults: Schema.object({
    thinking: Schema.union(["enabled", "disabled"]).description("Whether models reason at all."),
    reasoningEffort: Schema.union(["off", "low", "high", "max"]).description("How much they reason by default."),
  }).default({}),
  streamIdleTimeoutMs: count().default(120_000).description("The longest silence within an answer."),
  imageRepresentation: Schema.union(["raw", "base64"])
    .default("raw")
    .description('"raw" uploads images once and refers to them; "base64" puts them into each request.'),
  maxImagesPerRequest: count().default(100),
  maxRequestFilesBytes: count().default(256 * MEBIBYTE),
  maxInlineRequestImageBytes: count().default(24 * MEBIBYTE),
  imageOffloadCountQuantum: count().default(20),
  imageOffloadByteQuantum: count().default(32 * MEBIBYTE),
  inlineImageOffloadByteQuantum: count().default(8 * MEBIBYTE),
  retryPolicy: Schema.object({
    mode: Schema.union(["bounded", "always"]),
    maxRetries: Schema.natural(),
    retryableCodes: Schema.array(Schema.string().required()),
    initialDelayMs: Schema.number(),
    maxDelayMs: Schema.number(),
    jitterRatio: Schema.number(),
  })
    .default({})
    .description("When and how often a failed call is tried again."),
};

const ConnectionSettings = Schema.object(connectionFields).default({});

/** What may be written where the schema stands. */
export type SettingsInput<Node extends Pick<SchemaNode, "default">> = Parameters<Node["default"]>[0];

/** Where the model API is and within which limits it is used. */
export interface ConnectionOptions extends Omit<
  Resolved<typeof ConnectionSettings>,
  "baseURL" | "models" | "retryPolicy"
> {
  /** Without a slash at its end. */
  readonly baseURL: string;
  readonly models: readonly CatalogueModel[];
  /**
   * Complete, unlike the setting of the same name, whose members may all be left out.
   */
  readonly retryPolicy: RetryPolicy;
}

/** All that one call needs to know. It never changes. */
export interface QuorvaneConnection extends ConnectionOptions {
  /**
   * Not part of `ConnectionOptions`, so the options can be resolved and checked before there is a
   * key.
   */
  readonly credential: Credential;
  /** The models that the provider lists but the harness may not use. */
  readonly refusals?: ReadonlyMap<string, GateRefusal>;
}

/**
 * Throws when the settings or the address are unusable, so a caller never holds options with an
 * unchecked `baseURL`.
 */
export function resolveConnectionOptions(settings: object, environment: LaunchEnvironment): ConnectionOptions {
  // The schema gets a copy, so nothing it fills in can show up in the caller's own settings
  // object.
  const { baseURL, models, retryPolicy, ...limits } = ConnectionSettings(structuredClone(settings));
  // The address falls through with `||` and not `??`, because an empty string has to count as
  // absent too: with "" in the settings and an empty variable, the default is used. An empty list
  // of models likewise means the built-in ones and not that there are none.
  return Object.freeze({
    ...limits,
    baseURL: checkedBaseURL(baseURL || environment.get(BASE_URL_VARIABLE)?.value || DEFAULT_BASE_URL),
    models: models == null || models.length === 0 ? BUILT_IN_MODELS : resolveCatalogue(models),
    retryPolicy: resolveRetryPolicy(withoutAbsent(retryPolicy) as RetryPolicyConfig, "llm-quorvane: retryPolicy"),
  });
}

/** What to tell a user who has named no address. The default one can't be reached, however often it is tried. */
export function missingAddressAdvice({ baseURL }: ConnectionOptions): string | undefined {
  // `baseURL` has been normalized by then, so this comparison works only while DEFAULT_BASE_URL is
  // itself written in normalized form, without a slash at its end.
  if (baseURL !== DEFAULT_BASE_URL) return undefined;
  return `there is no address of the model API; export ${BASE_URL_VARIABLE}, such as https://models.example.com/v1`;
}

function checkedBaseURL(text: string): string {
  // `URL.parse` answers null for an unreadable address where `new URL` would throw, so both kinds
  // of bad input end in the same message.
  const url = URL.parse(text);
  if (url === null || !/^https?:$/.test(url.protocol) || url.search !== "" || url.hash !== "") {
    throw new Error("llm-quorvane: baseURL must be an http or https address without a query");
  }
  // Neither message repeats the address, since it may contain a password that would then end up in
  // logs.
  if (url.username !== "" || url.password !== "") {
    throw new Error("llm-quorvane: baseURL must not hold a user name or password; store the API key as a credential");
  }
  return url.href.replace(/\/+$/, "");
}
