/*
 * Declares the plugin's configuration and checks it. Validation first hands the raw input to
 * withholdKeyVariables, then runs the schema, whose transform checks each provider entry and
 * resolves its retry policy. A fault found there refuses the whole configuration, and the messages
 * written here name the provider but not the value of a header or key.
 */
import { isCredentialRefName } from "@quorvane-ai/kiv-credentials";
import { resolveRetryPolicy, type RetryPolicy } from "@quorvane-ai/kiv-llm";
import { type Resolved, Schema } from "@quorvane-ai/plaxen";
import { withholdKeyVariables } from "./routes/key-variables.ts";

/**
 * Zero is refused: a limit is at least 1 or is left out. Like the helpers below, this is a
 * function so that each field builds a schema of its own, with its own description and default.
 */
const count = () => Schema.natural().min(1);
const address = (what: string) => Schema.string().required().description(what);
const level = () => Schema.union(["off", "minimal", "low", "medium", "high", "xhigh", "max"]);
const compat = () => Schema.dict(Schema.any()).description("Where the endpoint departs from its protocol.");

const ModelEntry = Schema.object({
  id: Schema.string().required(),
  name: Schema.string().description("How people see the model."),
  api: Schema.string().description("The wire protocol, where it isn't the route's."),
  input: Schema.array(Schema.union(["text", "image"]).required()).description("What the model can read."),
  contextWindow: count().description("How many tokens a conversation may have."),
  maxTokens: count().description("How many tokens an answer may have."),
  reasoning: Schema.boolean().description("Whether the model reasons."),
  thinkingLevels: Schema.array(level().required()).description("The efforts that it takes."),
  compat: compat(),
}).required();

const ProviderEntry = Schema.object({
  displayName: Schema.string().description("How people see the provider."),
  api: Schema.string().description("The wire protocol. Without it the route is the catalog's provider of its id."),
  baseURL: Schema.string().description("The address of the endpoint; by default the catalog's."),
  models: Schema.array(ModelEntry).description("The models to offer instead of the catalog's."),
  compat: compat(),
  headers: Schema.dict(Schema.string().role("secret").required()).description("Sent with every request."),
  apiKeyEnv: Schema.string().description("The name of the credential that holds the API key."),
  reasoning: level().description("How much the models reason by default."),
  thinkingBudgets: Schema.dict(Schema.natural().required()).description("The tokens to think with, by level."),
  cacheRetention: Schema.union(["none", "short", "long"]).description("How long the provider keeps a prompt."),
  transport: Schema.string(),
  timeoutMs: count().description("The longest silence of the provider."),
  websocketConnectTimeoutMs: count(),
  requestImagePixelBudget: count()
    .default(2000 * 2000)
    .description("The most pixels at which an image is sent."),
  requestImageMaxBytes: count()
    .default(3 * 1024 ** 2)
    .description("The most bytes of an image that is sent."),
  retryPolicy: Schema.dict(Schema.any()).description("When and how often a failed call is tried again."),
}).default({});

/**
 * The types are derived from the schemas, so a field added above appears here by itself.
 */
export type ModelSettings = Resolved<typeof ModelEntry>;
type ProviderInput = Resolved<typeof ProviderEntry>;
type ProviderInputs = Record<string, ProviderInput>;
/**
 * What the rest of the plugin gets after the check. The retry policy is a resolved one here, even
 * if the entry gave none.
 */
export type ProviderSettings = Omit<ProviderInput, "retryPolicy"> & { readonly retryPolicy: RetryPolicy };

/**
 * The providers are volatile and are read through a getter that the plugin calls again after an
 * update. The subscription is handed over as a plain value.
 */
export const Config = Schema.object({
  providers: Schema.transform(Schema.dict(ProviderEntry), (entries) => checkedProviders(entries as ProviderInputs))
    .default({})
    .description("The routes, by provider id.")
    .volatile(),
  subscription: Schema.object({
    baseUrl: address('The root below which "/codex/responses" lies.'),
    authorizeUrl: address("The page on which a person signs in."),
    tokenUrl: address("Where codes and refresh tokens are redeemed."),
    clientId: Schema.string().required(),
    redirectUri: address("As registered for the client id."),
  }).description('Without these, "openai-codex" offers no sign-in.'),
}).default({});

// The schema stops at its first fault, so nothing inside it is sure to see every route.
const standard = Config["~standard"];
// Replaces validate and keeps the other members of the standard interface. The original was taken
// out above, so the call below reaches the schema and not this wrapper again.
Object.defineProperty(Config, "~standard", {
  value: {
    ...standard,
    validate(config: unknown) {
      // Must run before the schema. After a fault in the first route, validation would end without
      // the later routes having been seen.
      withholdKeyVariables(config);
      return standard.validate(config);
    },
  },
});

export type OmniConfig = Resolved<typeof Config>;

/**
 * Entries are checked in order, and the first that throws ends the check for all of them.
 */
function checkedProviders(providers: ProviderInputs): Record<string, ProviderSettings> {
  return Object.fromEntries(Object.entries(providers).map(([id, entry]) => [id, checkedProvider(id, entry)]));
}

/** Refuses what makes the configuration as a whole unusable. What spoils only one route is that route's error. */
function checkedProvider(id: string, entry: ProviderInput): ProviderSettings {
  const site = `llm-omni: provider "${id}"`;
  // The test is for the key itself, so a removed setting is refused whatever its value.
  if ("provider" in entry) throw new Error(`${site} sets "provider", which moved to the providers dict key`);
  if ("maxRetries" in entry || "maxRetryDelayMs" in entry) {
    throw new Error(
      `${site} sets maxRetries or maxRetryDelayMs, which were removed; compose agent recovery with kiv-llm-retry`,
    );
  }
  // Finds the first bad header and keeps its name. With none, the empty array leaves the name
  // undefined; an empty name is still a string and is refused.
  const [header] = Object.entries(entry.headers ?? {}).find(([name, value]) => !isValidHeader(name, value)) ?? [];
  if (header !== undefined) {
    throw new Error(
      `${site} header "${header}" is not valid for Fetch; use a valid HTTP field name and a single-line value representable as bytes`,
    );
  }
  // A missing or empty name passes. The message leaves out what was given, because it may be a key
  // pasted into the wrong field.
  if (entry.apiKeyEnv && !isCredentialRefName(entry.apiKeyEnv)) {
    throw new Error(`${site} apiKeyEnv must be the name of a variable or credential, not the key itself`);
  }
  // The site goes along so that a fault in the policy can be reported with its provider.
  return { ...entry, retryPolicy: resolveRetryPolicy(entry.retryPolicy ?? {}, `${site} retryPolicy`) };
}

function isValidHeader(name: string, value: string): boolean {
  try {
    // The platform's own rules decide, as it throws for a bad name or value. "X Key" fails for its
    // space and a value with "€" fails because it doesn't fit into a byte, while "é" passes.
    return new Headers([[name, value]]).has(name);
  } catch {
    // The platform's message quotes the value, which may be a key.
    return false;
  }
}
