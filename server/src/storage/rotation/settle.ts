import { join } from "node:path";
import { systemClock } from "@plenvaro/core";
import type { Feature } from "../../assembly/feature.ts";
import type { Report } from "../../assembly/server.ts";
import { replaceMadeKey } from "../../program/keys.ts";
import { SecretStoreError } from "../../secrets/secret-store-error.ts";
import { createSecretStore, SECRETS_FILE } from "../../secrets/secret-store.ts";
import { parseSecretsKey } from "../../secrets/secrets-key.ts";
import { isNewKey, openJournal, otherKeyOf } from "./journal.ts";
import { hexOf, resealFile, storePathsIn, type KeyChange } from "./reseal.ts";

export interface SettleOptions {
  dataDir: string;
  secretsKey: string;
  features: readonly Feature[];
  report: Report;
}

/**
 * For the first start after a rotation, before any store opens: brings everything under the key that was given, be it
 * the old one or the new. It can be killed and repeated. With a third key it changes nothing.
 */
export function settleRotation({ dataDir, secretsKey, features, report }: SettleOptions): void {
  const journal = openJournal(dataDir, report);
  const [rotation, to] = [journal.read(), parseSecretsKey(secretsKey)];
  const from = rotation && to && otherKeyOf(rotation, to);
  if (!from) return;
  journal.write({ ...rotation, state: "begun" });
  resealSecrets(dataDir, { from, to });
  for (const path of storePathsIn(dataDir, features)) resealFile(path, { from, to });
  replaceMadeKey(dataDir, { from, to }, { report });
  const state = isNewKey(rotation, to) ? "completed" : "undone";
  journal.write({ version: 1, state, new_key_check: rotation.new_key_check });
  if (state === "undone") report("the rotation of the key was taken back", "this start was given the old key");
}

function resealSecrets(dataDir: string, { from, to }: KeyChange): void {
  const secrets = createSecretStore({ dbPath: join(dataDir, SECRETS_FILE), clock: systemClock, key: hexOf(from) });
  try {
    secrets.rotate(hexOf(to));
  } catch (error) {
    // They change all at once, so they are under the wanted key already.
    if (!(error instanceof SecretStoreError && error.code === "decrypt_failed")) throw error;
  } finally {
    secrets.close();
  }
}
