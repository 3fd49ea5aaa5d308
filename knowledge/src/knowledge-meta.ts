import type { SyncDb } from "@plenvaro/core";

/**
 * Texts by key, beside the cards. All brands share the keys: one that is a brand's own holds its id between colons, as
 * in "knowledge_batch:ws_1:job_1", and then moves with the brand.
 */
export interface KnowledgeMeta {
  get(key: string): string | undefined;
  set(key: string, value: string): void;
  delete(key: string): void;
  /** In the order of their keys. */
  startingWith(prefix: string): { key: string; value: string }[];
}

export function knowledgeMeta(db: SyncDb): KnowledgeMeta {
  return {
    get: (key) => db.prepare<{ v: string }>("SELECT v FROM knowledge_meta WHERE k = ?").get(key)?.v,
    set: (key, value) => void db.prepare("REPLACE INTO knowledge_meta (k, v) VALUES (?, ?)").run(key, value),
    delete: (key) => void db.prepare("DELETE FROM knowledge_meta WHERE k = ?").run(key),
    startingWith: (prefix) =>
      db
        .prepare<{ key: string; value: string }>(
          "SELECT k AS key, v AS value FROM knowledge_meta WHERE k >= ? AND k < ? ORDER BY k",
        )
        .all(prefix, `${prefix}\u{10ffff}`),
  };
}

/** The next value of a named counter, beginning with 1. */
export function nextSeq(db: SyncDb, name: string): number {
  const meta = knowledgeMeta(db);
  const next = Number.parseInt(meta.get(name) ?? "0", 10) + 1;
  meta.set(name, String(next));
  return next;
}
