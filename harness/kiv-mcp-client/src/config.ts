/*
 * Declares the settings of an MCP server connection and does the checks and rewriting that the
 * schema can't. The schema gives types, ranges and defaults; validateServer then checks what
 * depends on the transport, and resolveReconnectPolicy fills in and checks the reconnect options.
 * Credential templates are found and replaced through mapTransportTexts, the one place that knows
 * which texts belong to which transport.
 */
import { type CredentialRef, credentialRef } from "@quorvane-ai/kiv-credentials";
import { assertPositiveInteger, assertTimeoutMs, MAX_TIMER_DELAY_MS } from "@quorvane-ai/kiv-util-timeout";
import { type Resolved, Schema } from "@quorvane-ai/plaxen";

/**
 * The upper end is what a timer can hold, and 0 is refused, so it can't be used to switch a limit
 * off.
 */
const milliseconds = (fallback: number) => Schema.number().min(1).max(MAX_TIMER_DELAY_MS).default(fallback);
/**
 * The role marks each value as secret, while the names of the entries stay plain.
 */
const secrets = () => Schema.dict(Schema.string().role("secret").required()).default({});

/** How a server is reached. Every text may hold `${credential:NAME}`. */
export const serverFields = {
  transport: Schema.union(["stdio", "streamable-http"]).required(),
  command: Schema.string().default("").description("stdio: the program to start."),
  args: Schema.array(Schema.string().required()).default([]),
  env: secrets().description("stdio: laid over the environment that every child program gets."),
  cwd: Schema.string().default("").description("stdio: where the program runs; by default where the harness does."),
  url: Schema.string().default("").description("streamable-http: the endpoint."),
  headers: secrets().description("streamable-http: sent with every request."),
  startupTimeoutMs: milliseconds(30_000).description("How long connecting and listing the tools may take."),
  toolCallTimeoutMs: milliseconds(60_000).description("How long each request may take."),
  closeTimeoutMs: milliseconds(5000).description("How long ending the connection may take."),
  reconnect: Schema.dict(Schema.any()).default({}).description("enabled, initialDelayMs, maxDelayMs and maxAttempts."),
};

export const Config = Schema.object({
  serverName: Schema.string().required().description("Stands in the names of the server's tools."),
  ...serverFields,
  failOnStartupError: Schema.boolean().default(false).description("Fails the plugin when the first attempt does."),
  expandTemplates: Schema.boolean().default(true).description("Puts stored credentials in for ${credential:NAME}."),
}).required();

export type ClientConfig = Resolved<typeof Config>;
/**
 * Taken from the keys of serverFields, so a field added there appears here and in Config alike.
 */
export type ServerSettings = Pick<ClientConfig, keyof typeof serverFields>;

/**
 * A name starts with a letter or underscore: ${credential:API_KEY} captures API_KEY. The pattern
 * is global and shared, so use it with search, matchAll or replace. With test or exec it would
 * remember its position from one text to the next.
 */
export const CREDENTIAL_TEMPLATE = /\$\{credential:([A-Za-z_]\w*)\}/g;

export interface ReconnectPolicy {
  readonly enabled: boolean;
  readonly initialDelayMs: number;
  readonly maxDelayMs: number;
  /** After so many failed attempts in a row, the connection stops trying. */
  readonly maxAttempts: number;
}

/**
 * Its keys are also the list of options that resolveReconnectPolicy accepts.
 */
const DEFAULT_POLICY: ReconnectPolicy = { enabled: true, initialDelayMs: 500, maxDelayMs: 30_000, maxAttempts: 10 };

/**
 * Fills gaps from the defaults and checks the result as a whole, so one option can clash with a
 * default: { maxDelayMs: 100 } is refused because the initial delay is still 500. A misspelt key
 * is an error rather than silently ignored.
 */
export function resolveReconnectPolicy(policy: Readonly<Record<string, unknown>>, path: string): ReconnectPolicy {
  const unknown = Object.keys(policy).find((key) => !Object.hasOwn(DEFAULT_POLICY, key));
  if (unknown !== undefined) throw new RangeError(`${path}.${unknown} is not a reconnect option`);
  // The values are still unknown in type here; the assertions below narrow them, so they must come
  // before the comparison. Since ?? replaces only null and undefined, an explicit false for
  // enabled survives.
  const [enabled, initialDelayMs, maxDelayMs, maxAttempts] = (
    ["enabled", "initialDelayMs", "maxDelayMs", "maxAttempts"] as const
  ).map((key) => policy[key] ?? DEFAULT_POLICY[key]);
  assertTimeoutMs(initialDelayMs, `${path}.initialDelayMs`);
  assertTimeoutMs(maxDelayMs, `${path}.maxDelayMs`);
  if (initialDelayMs > maxDelayMs)
    throw new RangeError(`${path}.initialDelayMs must be less than or equal to maxDelayMs`);
  assertPositiveInteger(`${path}.maxAttempts`, maxAttempts);
  if (typeof enabled !== "boolean") throw new TypeError(`${path}.enabled must be a boolean`);
  return Object.freeze({ enabled, initialDelayMs, maxDelayMs, maxAttempts });
}

/** What the schema can't say. Messages name the place and never the value, which may be a secret. */
export function validateServer(settings: ServerSettings, path: string): void {
  const needed = settings.transport === "stdio" ? "command" : "url";
  // Blank counts as missing, because the schema's default for both fields is an empty text.
  if (settings[needed].trim() === "") throw new Error(`${path}.${needed} is required for ${settings.transport}`);
  const { url } = settings;
  // An address with a template in it can't be judged until the credential is put in, so it passes
  // here. Otherwise a text that doesn't parse yields an empty protocol and fails like a wrong one.
  if (needed === "url" && url.search(CREDENTIAL_TEMPLATE) === -1 && !/^https?:$/.test(URL.parse(url)?.protocol ?? "")) {
    throw new Error(`${path}.url must be an http or https address`);
  }
  // Called only for its errors; the policy it returns is dropped.
  resolveReconnectPolicy(settings.reconnect, `${path}.reconnect`);
}

/** The credentials that the settings name. From now on, no program inherits an environment variable of such a name. */
export function credentialRefsOf(settings: ServerSettings): Set<CredentialRef> {
  const refs = new Set<CredentialRef>();
  // Uses the mapping as a mere visit: each text is returned unchanged and the copy is thrown away.
  // Therefore only the fields of the chosen transport are searched, and a template in the url of a
  // stdio server is not collected.
  mapTransportTexts(settings, "", (text) => {
    for (const [, name = ""] of text.matchAll(CREDENTIAL_TEMPLATE)) refs.add(credentialRef(name));
    return text;
  });
  return refs;
}

/** The settings with each text of their transport replaced. `map` is told where the text stands. */
export function mapTransportTexts<Settings extends ServerSettings>(
  settings: Settings,
  path: string,
  map: (text: string, where: string) => string,
): Settings {
  // Names are kept as they are and only values are mapped. The place reads like path.env.TOKEN, so
  // a message can point to an entry without showing it.
  const mapValues = (key: "env" | "headers"): Record<string, string> =>
    Object.fromEntries(
      Object.entries(settings[key]).map(([name, text]) => [name, map(text, `${path}.${key}.${name}`)]),
    );
  // The fields of the other transport are copied without a call to map.
  if (settings.transport !== "stdio") {
    return { ...settings, url: map(settings.url, `${path}.url`), headers: mapValues("headers") };
  }
  return {
    ...settings,
    command: map(settings.command, `${path}.command`),
    args: settings.args.map((text, index) => map(text, `${path}.args[${index}]`)),
    env: mapValues("env"),
    cwd: map(settings.cwd, `${path}.cwd`),
  };
}
