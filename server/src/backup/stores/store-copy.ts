import { chmodSync, mkdirSync, rmSync } from "node:fs";
import { basename, dirname } from "node:path";
import type { DatabaseSync } from "node:sqlite";
import { openBytes, RECORDS_SEALED_SPECS } from "@plenvaro/core";
import { unsealCopy } from "@plenvaro/core/sql";
import { keepBrand, type RowRules } from "./brand-rows.ts";
import { hasTable, openCopy, readStore } from "./store-file.ts";

/** What is done to the copy of a store that leaves without the key, and perhaps without the other brands. */
export interface CopyTreatment {
  recordsKey: Uint8Array | undefined;
  /** Unwraps the keys of data subjects. The receiver wraps them with its own. */
  dataKey?: Uint8Array | undefined;
  only?: { workspace_id: string; rules: RowRules } | undefined;
  /** By table. */
  scrubs?: Readonly<Record<string, string>> | undefined;
}

/** A consistent and compact copy in one file, while writers go on. */
export function vacuumInto(src: string, dest: string): void {
  mkdirSync(dirname(dest), { recursive: true, mode: 0o700 });
  rmSync(dest, { force: true });
  readStore(src, (db) => db.prepare("VACUUM INTO ?").run(dest));
  chmodSync(dest, 0o600);
}

/** In place, for a copy that has its store's name. No page of what was taken out stays in the file. */
export function treatCopy(path: string, { recordsKey, dataKey, only, scrubs = {} }: CopyTreatment): void {
  using copy = openCopy(path);
  if (only) keepBrand(copy, only.rules, only.workspace_id);
  if (recordsKey) unsealExportCopy(copy, basename(path), recordsKey);
  if (dataKey && hasTable(copy, "_subject_keys")) unwrapSubjectKeys(copy, dataKey);
  for (const [table, statement] of Object.entries(scrubs)) if (hasTable(copy, table)) copy.exec(statement);
  copy.exec("VACUUM");
}

function unsealExportCopy(copy: DatabaseSync, fileName: string, recordsKey: Uint8Array): void {
  unsealCopy(copy, RECORDS_SEALED_SPECS[fileName] ?? [], recordsKey);
  // Otherwise the receiver would ask for a key that nothing in the file needs. No scrub can look into an orphan.
  copy.exec("DROP TABLE IF EXISTS records_sealed_state; DROP TABLE IF EXISTS records_sealed_orphans");
}

function unwrapSubjectKeys(copy: DatabaseSync, dataKey: Uint8Array): void {
  const wrapped = copy.prepare("SELECT key_id, key FROM _subject_keys WHERE wrapped <> 0 AND key IS NOT NULL").all();
  const update = copy.prepare("UPDATE _subject_keys SET key = ?, wrapped = 0 WHERE key_id = ?");
  copy.exec("BEGIN");
  for (const { key_id, key } of wrapped as { key_id: string; key: Uint8Array }[]) {
    const plain = openBytes(dataKey, key_id, key);
    if (!plain) throw new Error(`${key_id} 的密钥用现在的 PLENVARO_DATA_KEY 打不开`);
    update.run(plain, key_id);
  }
  copy.exec("COMMIT");
}
