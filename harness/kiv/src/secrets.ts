import { inspect } from "node:util";
import { isNativeConfigSchema } from "@quorvane-ai/kiv-config-schema";
import {
  type CredentialProvider,
  type CredentialRef,
  credentialRef,
  isCredentialRefName,
} from "@quorvane-ai/kiv-credentials";
import { launchEnvironmentOf } from "@quorvane-ai/kiv-launch-environment";
import { HIDDEN, withoutSecrets } from "@quorvane-ai/plaxen";
import type { Context } from "@quorvane-ai/trellon";
import type { Entry } from "@quorvane-ai/trellon-plugin-loader";
import { isPlainRecord, isVolatileRef } from "@quorvane-ai/trellon-volatile";

const SECRET_NAME = /(?:KEY|TOKEN|SECRET|PASSWORD|PASSPHRASE|CREDENTIALS?)$/i;
/** Shorter texts are everywhere: replacing them would hide the message, and protect nothing. */
const SHORTEST = 4;

/** The secrets of a running harness that are known without waiting: configured ones, and those it was launched with. */
export function knownSecrets(root: Context): string[] {
  const configured = (root.get("loader")?.entries() ?? []).flatMap(configuredSecrets);
  const launched = launchEnvironmentOf(root).layers.flatMap(({ values }) =>
    Object.entries(values).flatMap(([name, value]) => (value && SECRET_NAME.test(name) ? [value] : [])),
  );
  return [...configured, ...launched];
}

/** The secrets in the credential store. */
export async function storedSecrets(root: Context): Promise<string[]> {
  const credentials = root.get("credentials");
  if (!credentials) return [];
  // Not every store can list its references. Of the others, those are known that a row names.
  const named = root.loader.entries().flatMap(({ options }) => textsIn(options.config));
  const refs = new Set([...named.filter(isCredentialRefName).map(credentialRef), ...listedRefs(credentials)]);
  const records = await credentials.listRecords().catch(() => []);
  const values = await Promise.allSettled([
    ...[...refs].map(async (ref) => (await credentials.resolve(ref))?.value),
    ...records.map(async ({ key }) => ({ ...(await credentials.readRecord(key)), kind: undefined })),
  ]);
  // A store that can't be read gave nothing to any plugin either.
  return values.flatMap((outcome) => (outcome.status === "fulfilled" ? textsIn(outcome.value) : []));
}

function listedRefs(credentials: CredentialProvider & { listRefs?(): CredentialRef[] }): CredentialRef[] {
  return credentials.listRefs?.() ?? [];
}

export function hideSecrets(text: string, secrets: readonly string[]): string {
  const forms = new Set(secrets.flatMap(formsOf).filter((form) => form.length >= SHORTEST));
  // A secret may be the beginning of another one.
  return [...forms].sort((a, b) => b.length - a.length).reduce((rest, form) => rest.replaceAll(form, HIDDEN), text);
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
  const configs = [options.config, currentValues(fiber?.effectiveConfig)];
  return configs.flatMap((config) => hiddenTexts(config, withoutSecrets(config, schema)));
}

/** A config with what its volatile fields hold now. */
function currentValues(config: unknown): unknown {
  if (isVolatileRef(config)) return config.get();
  if (Array.isArray(config)) return config.map(currentValues);
  if (!isPlainRecord(config)) return config;
  return Object.fromEntries(Object.entries(config).map(([key, value]) => [key, currentValues(value)]));
}

/** The texts that a masked copy no longer has. */
function hiddenTexts(value: unknown, masked: unknown): string[] {
  if (masked === HIDDEN) return textsIn(value);
  return membersOf(value).flatMap(([key, member]) =>
    hiddenTexts(member, (masked as Record<string, unknown> | undefined)?.[key]),
  );
}

function textsIn(value: unknown): string[] {
  if (typeof value === "string") return [value];
  return membersOf(value).flatMap(([, member]) => textsIn(member));
}

/** An expression may have put anything into a config, a whole service too. That isn't walked through. */
function membersOf(value: unknown): [string, unknown][] {
  return Array.isArray(value) || isPlainRecord(value) ? Object.entries(value) : [];
}

/** A secret as it is, as it stands in dumps, and its lines, which dumps print one by one. */
function formsOf(secret: string): string[] {
  const lines = secret.split(/\r?\n/);
  return [secret, ...lines.flatMap((line) => [line, inspect(line).slice(1, -1), JSON.stringify(line).slice(1, -1)])];
}
