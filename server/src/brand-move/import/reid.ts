import { hash } from "node:crypto";
import { indexContentOf, openCopy, quoted, tablesOf } from "../../backup/index.ts";

/** `subs` are replaced wherever they occur, `exact` only as whole words. */
export interface IdMap {
  subs: Map<string, string>;
  exact: Map<string, string>;
}

const DIGITS = "0123456789abcdefghijklmnopqrstuvwxyz";

/** The same for the same salt, and of the old one's form where that is the usual one. */
export function deriveId(old: string, salt: string): string {
  const digest = hash("sha256", `${salt}|${old}`, "buffer");
  const [, prefix, tail] = /^([a-z][a-z0-9]{0,7}_)([a-z0-9]{6,})$/.exec(old) ?? [];
  if (prefix === undefined || tail === undefined) return `${old}~${digest.toString("hex", 0, 3)}`;
  return prefix + Array.from(tail, (_, k) => DIGITS.charAt(digest.readUInt8(k % 32) % DIGITS.length)).join("");
}

/** The log is read in the order of its ids: so the time stays, and so does the counter at the end. */
export function deriveEventId(old: string, salt: string): string {
  return old.slice(0, 10) + hash("sha256", salt).slice(0, 8).toUpperCase() + old.slice(18);
}

/** Gives the function that rewrites a text. Among the `subs` that match at one place, the longest wins. */
export function reidText({ subs, exact }: IdMap): (text: string) => string {
  const keys = [...subs.keys()].sort((a, b) => b.length - a.length);
  const anyKey = new RegExp(keys.map((key) => RegExp.escape(key)).join("|"), "g");
  return (text) => {
    const replaced = keys.length > 0 ? text.replace(anyKey, (key) => subs.get(key) ?? key) : text;
    return exact.size > 0 ? replaced.replace(/\w+/g, (word) => exact.get(word) ?? word) : replaced;
  };
}

/** Every text of a copy whose cells are open, in one transaction. Its full-text indexes follow. */
export function reidSqliteFile(path: string, rewrite: (text: string) => string): void {
  using db = openCopy(path);
  db.function("reid", { deterministic: true }, (value) => rewrite(String(value)));
  const tables = tablesOf(db).filter(({ name }) => !name.startsWith("_"));
  db.exec("BEGIN");
  for (const { name } of tables.filter((table) => indexContentOf(db, table.name) === undefined)) {
    for (const column of db.prepare("SELECT name FROM pragma_table_info(?)").all(name)) {
      const cell = quoted(String(column.name));
      const changes = `CASE WHEN typeof(${cell}) = 'text' THEN reid(${cell}) <> ${cell} END`;
      db.exec(`UPDATE ${quoted(name)} SET ${cell} = reid(${cell}) WHERE ${changes}`);
    }
  }
  for (const { name } of tables.filter((table) => indexContentOf(db, table.name))) {
    db.exec(`INSERT INTO ${quoted(name)} (${quoted(name)}) VALUES ('rebuild')`);
  }
  db.exec("COMMIT");
}
