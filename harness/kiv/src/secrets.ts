import { inspect } from "node:util";
import { isNativeConfigSchema } from "@quorvane-ai/kiv-config-schema";
import { credentialRef, type CredentialProvider, isCredentialRefName } from "@quorvane-ai/kiv-credentials";
import { launchEnvironmentOf } from "@quorvane-ai/kiv-launch-environment";
import { HIDDEN, withoutSecrets } from "@quorvane-ai/plaxen";
import type { Context } from "@quorvane-ai/trellon";
import type { Entry } from "@quorvane-ai/trellon-plugin-loader";
import { snapshot } from "@quorvane-ai/trellon-volatile";

const SECRET_NAME = /(?:KEY|TOKEN|SECRET|PASSWORD|PASSPHRASE|CREDENTIALS?)$/i;
/** Shorter texts are everywhere: replacing them would hide the message, and protect nothing. */
const SHORTEST = 4;

/** Takes the secrets that a running harness knows out of texts. */
export async function createRedactor(root: Context): Promise<(text: string) => string> {
  const secrets = new Set<string>();
  for (const entry of root.loader.entries()) for (const text of configuredSecrets(entry)) secrets.add(text);
  for (const { values } of launchEnvironmentOf(root).layers) {
    for (const [name, value] of Object.entries(values)) if (value && SECRET_NAME.test(name)) secrets.add(value);
  }
  const credentials = root.get("credentials");
  if (credentials) for (const text of await storedSecrets(credentials, root)) secrets.add(text);
  const forms = [...secrets].flatMap(formsOf).filter((text) => text.length >= SHORTEST);
  // A secret may be the beginning of another one.
  const ordered = [...new Set(forms)].sort((a, b) => b.length - a.length);
  return (text) => ordered.reduce((rest, secret) => rest.replaceAll(secret, HIDDEN), text);
}

/** An entry's config with everything masked that its schema calls secret. Without a schema nothing can be told apart. */
export function shownConfig(entry: Entry): unknown {
  const schema = entry.fiber?.runtime?.Config;
  if (entry.options.config === undefined || entry.subgroup) return undefined;
  return isNativeConfigSchema(schema) ? withoutSecrets(entry.options.config, schema) : "(not shown)";
}

function configuredSecrets({ fiber, options }: Entry): string[] {
  const schema = fiber?.runtime?.Config;
  if (!isNativeConfigSchema(schema)) return [];
  const configs = [options.config, snapshot(fiber?.effectiveConfig)];
  return configs.flatMap((config) => hiddenTexts(config, withoutSecrets(config, schema)));
}

/** The texts that a masked copy no longer has. */
function hiddenTexts(value: unknown, masked: unknown): string[] {
  if (masked === HIDDEN) return textsIn(value);
  if (typeof value !== "object" || value === null) return [];
  return Object.entries(value).flatMap(([key, member]) =>
    hiddenTexts(member, (masked as Record<string, unknown> | undefined)?.[key]),
  );
}

async function storedSecrets(credentials: CredentialProvider, root: Context): Promise<string[]> {
  const names = new Set(root.loader.entries().flatMap(({ options }) => textsIn(options.config)));
  const refs = [...names].filter(isCredentialRefName).map(credentialRef);
  const records = await credentials.listRecords().catch(() => []);
  const values = await Promise.allSettled([
    ...refs.map(async (ref) => (await credentials.resolve(ref))?.value),
    ...records.map(({ key }) => credentials.readRecord(key)),
  ]);
  // A store that can't be read gave nothing to any plugin either.
  return values.flatMap((outcome) => (outcome.status === "fulfilled" ? textsIn(outcome.value) : []));
}

function textsIn(value: unknown): string[] {
  if (typeof value === "string") return [value];
  return typeof value === "object" && value !== null ? Object.values(value).flatMap(textsIn) : [];
}

/** A secret as it is, as it stands in dumps, and its lines, which dumps print one by one. */
function formsOf(secret: string): string[] {
  const lines = secret.split(/\r?\n/);
  return [secret, ...lines.flatMap((line) => [line, inspect(line).slice(1, -1), JSON.stringify(line).slice(1, -1)])];
}
