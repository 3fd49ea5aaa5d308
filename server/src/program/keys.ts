import { readdirSync } from "node:fs";
import { join } from "node:path";
import { isSealedStoreFile, openJsonFile, type JsonFileForm, type JsonFileOptions } from "@plenvaro/core";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import { KEYS_FILE } from "../assembly/own-files.ts";
import { makeKey, parseSecretsKey, SECRETS_KEY_ENV } from "../secrets/secrets-key.ts";
import type { Settings } from "./settings.ts";
import { StartError } from "./start-error.ts";

/** Only keys that were made here: one that was given is never written down. */
interface MadeKeys {
  version: 1;
  session_key?: string;
  secrets_key?: string;
}

const FORM: JsonFileForm<MadeKeys> = {
  initial: { version: 1 },
  parse(json) {
    if (!isRecord(json) || json.version !== 1) throw new Error("not a file of keys");
    const { session_key, secrets_key } = json;
    const keys: MadeKeys = { version: 1 };
    if (typeof session_key === "string" && session_key.trim()) keys.session_key = session_key;
    if (typeof secrets_key === "string" && parseSecretsKey(secrets_key)) keys.secrets_key = secrets_key;
    return keys;
  },
};

/** The given keys, and for each that is missing the one that the first start made. The directory is locked. */
export function settleKeys(
  given: Pick<Settings, "dataDir" | "sessionKey" | "secretsKey">,
  options: JsonFileOptions,
): { sessionKey: string; secretsKey: string } {
  const file = openJsonFile(join(given.dataDir, KEYS_FILE), FORM, options);
  const keep = (name: "session_key" | "secrets_key"): string => {
    const key = makeKey();
    file.write({ ...file.read(), [name]: key });
    return key;
  };

  const secretsKey = given.secretsKey ?? file.read().secrets_key;
  if (secretsKey === undefined) refuseSealed(given.dataDir);
  return {
    secretsKey: secretsKey ?? keep("secrets_key"),
    sessionKey: given.sessionKey ?? file.read().session_key ?? keep("session_key"),
  };
}

/** After a rotation. A key that was given at the start has no successor here. */
export function replaceMadeKey(
  dataDir: string,
  { from, to }: Record<"from" | "to", Uint8Array>,
  options: JsonFileOptions,
): void {
  const file = openJsonFile(join(dataDir, KEYS_FILE), FORM, options);
  const made = parseSecretsKey(file.read().secrets_key);
  if (made && Buffer.from(made).equals(from))
    file.write({ ...file.read(), secrets_key: Buffer.from(to).toString("hex") });
}

/** Under a new key the server would start, and look as if it had lost its records. */
function refuseSealed(dataDir: string): void {
  const stores = readdirSync(dataDir).filter((name) => name.endsWith(".sqlite"));
  if (!stores.some((name) => isSealedStoreFile(join(dataDir, name)))) return;
  throw new StartError(
    "key_missing",
    `数据目录 ${dataDir} 已经加密，但没有给 ${SECRETS_KEY_ENV}，${KEYS_FILE} 里也没有这把密钥。请用原来的密钥设置 ${SECRETS_KEY_ENV}，或放回原来的 ${KEYS_FILE}。`,
  );
}
