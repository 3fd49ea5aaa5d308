/*
 * Keeps sets of credentials in a SQLite table, each encrypted as one JSON text, with the field
 * names and dates left readable. Writing, reading values and rotating need the key, while records,
 * the listing and removal work without it. A set is sealed and opened with its connection id, so
 * both steps must be given the same one. Rotation seals every row again and only then changes the
 * key held in memory.
 */
import { decryptBytes, encryptBytes, openStore, TAG_LENGTH, type Clock, type Migration } from "@plenvaro/core";
import { SecretStoreError } from "./secret-store-error.ts";
import { invalidKey, parseSecretsKey, SECRETS_KEY_ENV } from "./secrets-key.ts";

export const SECRETS_FILE = "secrets.sqlite";

export const SECRETS_MIGRATIONS: readonly Migration[] = [
  {
    version: 1,
    sql: `
      CREATE TABLE secrets (
        connection_id TEXT PRIMARY KEY, field_names TEXT NOT NULL, nonce BLOB NOT NULL, ciphertext BLOB NOT NULL,
        created_at TEXT NOT NULL, updated_at TEXT NOT NULL);`,
  },
];

export type SecretFields = Record<string, string>;

/** What may be shown of a set of credentials: no value. */
export interface SecretRecord {
  connection_id: string;
  field_names: string[];
  created_at: string;
  updated_at: string;
}

export interface Secrets {
  /** False without a key. Callers then refuse, and write the credential nowhere. */
  readonly available: boolean;
  put(connection_id: string, fields: SecretFields): SecretRecord;
  get(connection_id: string): SecretFields | undefined;
  record(connection_id: string): SecretRecord | undefined;
  /** In the order of the ids. */
  list(): SecretRecord[];
  /** Whether there was something to remove. */
  remove(connection_id: string): boolean;
}

export interface SecretStore extends Secrets {
  /** All rows or none: after a failure every row still opens with the old key. */
  rotate(new_key: string): { rotated: number; at: string };
  close(): void;
}

export interface SecretStoreOptions {
  /** Without one the store lives in memory. */
  dbPath?: string;
  clock: Clock;
  key?: string | undefined;
}

interface SecretRow extends Omit<SecretRecord, "field_names"> {
  field_names: string;
  nonce: Uint8Array;
  /** The tag stands at its end. */
  ciphertext: Uint8Array;
}

/** Every credential that a person enters, each set encrypted and bound to its id. */
export function createSecretStore({ key: keyText, ...options }: SecretStoreOptions): SecretStore {
  const { clock } = options;
  // Replaced by rotate, so the methods read it at the time of the call.
  let key = parseSecretsKey(keyText);
  const store = openStore(SECRETS_FILE, SECRETS_MIGRATIONS, { ...options, fullSync: true });
  const find = store.prepare<SecretRow>("SELECT * FROM secrets WHERE connection_id = ?");
  const all = store.prepare<SecretRow>("SELECT * FROM secrets ORDER BY connection_id");
  // The update leaves out created_at, so replacing a set keeps its first date and moves only
  // updated_at.
  const upsert = store.prepare<SecretRow>(`
    INSERT INTO secrets (connection_id, field_names, nonce, ciphertext, created_at, updated_at)
    VALUES (?, ?, ?, ?, ?, ?)
    ON CONFLICT (connection_id) DO UPDATE SET field_names = excluded.field_names, nonce = excluded.nonce,
      ciphertext = excluded.ciphertext, updated_at = excluded.updated_at`);
  // Leaves updated_at alone, since rotation changes the sealing and not the credential.
  const reseal = store.prepare("UPDATE secrets SET nonce = ?, ciphertext = ? WHERE connection_id = ?");
  const remove = store.prepare("DELETE FROM secrets WHERE connection_id = ?");

  const requireKey = (): Uint8Array => {
    if (key) return key;
    throw new SecretStoreError("key_missing", `这个服务进程没有配 ${SECRETS_KEY_ENV}，凭据存不了也读不了`);
  };

  return {
    available: key !== undefined,
    put(connection_id, fields) {
      const sealingKey = requireKey();
      const names = Object.keys(fields);
      // An empty set is refused before the write, so a row stored here names at least one field.
      if (names.length === 0) throw new SecretStoreError("not_found", "没有任何字段可存");
      const now = clock.now();
      upsert.run(connection_id, JSON.stringify(names), ...seal(sealingKey, connection_id, fields), now, now);
      // Read back because created_at may be older than now if the id was there before.
      const row = find.get(connection_id);
      if (!row) throw new SecretStoreError("not_found", "写入后读不回来");
      return recordOf(row);
    },
    get(connection_id) {
      const row = find.get(connection_id);
      // An unknown id gives undefined even without a key; the key is asked for only once there is
      // a row to open.
      return row && open(requireKey(), row);
    },
    record(connection_id) {
      const row = find.get(connection_id);
      return row && recordOf(row);
    },
    list: () => all.all().map(recordOf),
    remove: (connection_id) => remove.run(connection_id).changes > 0,
    rotate(new_key) {
      const oldKey = requireKey();
      const newKey = parseSecretsKey(new_key);
      // A new key that parses to nothing is refused before any row is touched, as rotation can't
      // be used to drop the key.
      if (!newKey) throw invalidKey();
      const rows = all.all();
      store.transaction(() => {
        // Each row is opened with the old key and sealed with the new one. A single row that won't
        // open throws and undoes the whole rotation.
        for (const row of rows) reseal.run(...seal(newKey, row.connection_id, open(oldKey, row)), row.connection_id);
      });
      // Must follow the transaction: set earlier, a failed rotation would leave the new key in
      // memory with rows still sealed under the old one.
      key = newKey;
      return { rotated: rows.length, at: clock.now() };
    },
    close: () => store.close(),
  };
}

function seal(key: Uint8Array, id: string, fields: SecretFields): [nonce: Uint8Array, ciphertext: Uint8Array] {
  // The id goes into the encryption, so a row's connection_id can't simply be renamed: the row
  // would have to be sealed again.
  const { iv, tag, bytes } = encryptBytes(key, Buffer.from(JSON.stringify(fields)), id);
  return [iv, Buffer.concat([bytes, tag])];
}

function open(key: Uint8Array, { connection_id: id, nonce, ciphertext }: SecretRow): SecretFields {
  // The sealed JSON is never empty, so a length up to that of the tag means a damaged row.
  if (ciphertext.length <= TAG_LENGTH) throw new SecretStoreError("decrypt_failed", `密文长度不合法：${id}`);
  // Undoes the layout from seal: the last TAG_LENGTH bytes are the tag, all before them the
  // encrypted JSON.
  const [bytes, tag] = [ciphertext.subarray(0, -TAG_LENGTH), ciphertext.subarray(-TAG_LENGTH)];
  const plain = decryptBytes(key, { iv: nonce, tag, bytes }, id);
  try {
    // A failed decryption and text that does not parse both end in the error below, which names
    // the id and no value.
    if (plain) return JSON.parse(plain.toString()) as SecretFields;
  } catch {
    // The parser's message would quote the credential.
  }
  throw new SecretStoreError(
    "decrypt_failed",
    `凭据解不开：${id}（密钥换过，或文件被改动）。断开这条连接重新填一次即可。`,
  );
}

/**
 * Picks the readable columns only, so nonce and ciphertext don't leave the store with a record.
 */
function recordOf({ connection_id, field_names, created_at, updated_at }: SecretRow): SecretRecord {
  return { connection_id, field_names: JSON.parse(field_names) as string[], created_at, updated_at };
}
