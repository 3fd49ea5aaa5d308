import { renameSync } from "node:fs";
import { readTextFile } from "@plenvaro/core";
import { writeFileAtomicSync } from "@quorvane-ai/kiv-util-fs";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import { type Document, isMap, isSeq, parseDocument, type YAMLSeq } from "yaml";

/** A change of one plugin row's configuration, made while the harness runs. */
export interface ConfigWrite {
  row_id: string;
  /** An object; anything else is refused. */
  config: unknown;
}

export type ConfigVerdict =
  | { ok: true; row_id: string }
  | { ok: false; row_id: string; reason: "locked_row" | "unknown_row" | "invalid_config"; message: string };

/** Of what keeps a harness to its profile. Nothing that runs may change it. */
export const PROFILE_GUARD_ROW = "profile-guard";

/** The rows that the profile's own patch file names. It is for people, so a save doesn't override it. */
export function lockedRowIds(text: string): string[] {
  // A custom tag is an expression of the harness's: it stays a text here.
  const document = parseDocument(text, { logLevel: "silent" });
  const [fault] = document.errors;
  if (fault) throw fault;
  return [...new Set([PROFILE_GUARD_ROW, ...idsIn(document.toJS())])].sort();
}

/** Rows lie in what a patch inserts, and in the groups among them. */
function idsIn(rows: unknown): string[] {
  if (!Array.isArray(rows)) return [];
  return rows.filter(isRecord).flatMap(({ id, insert, config }) => {
    return [...(typeof id === "string" ? [id] : []), ...idsIn(insert), ...idsIn(config)];
  });
}

export function checkConfigWrite(
  { row_id, config }: ConfigWrite,
  locked: readonly string[],
  known?: readonly string[],
): ConfigVerdict {
  const refused = (reason: "locked_row" | "unknown_row" | "invalid_config", message: string): ConfigVerdict => {
    return { ok: false, row_id, reason, message };
  };
  if (locked.includes(row_id)) {
    return refused("locked_row", `${row_id} 在锁定表里（要人拍板的那几行），运行中的保存改不动它`);
  }
  if (known && !known.includes(row_id)) return refused("unknown_row", `组合里没有 ${row_id} 这一行`);
  return isRecord(config) ? { ok: true, row_id } : refused("invalid_config", "配置必须是一个对象");
}

export interface LayerConfigFile {
  path: string;
  report: (what: string, error: unknown) => void;
}

/** Puts a row's configuration into the layer's patch file. The comments and layout of the other rows stay. */
export function writeLayerConfig(
  { path, report }: LayerConfigFile,
  write: ConfigWrite,
  locked: readonly string[],
  known?: readonly string[],
): ConfigVerdict {
  const verdict = checkConfigWrite(write, locked, known);
  if (!verdict.ok) return verdict;
  const { document, rows } = readLayer(path, report);
  const config = document.createNode(write.config);
  const row = rows.items.find((item) => isMap(item) && item.get("id") === write.row_id);
  if (isMap(row)) row.set("config", config);
  else rows.add(document.createNode({ id: write.row_id, config: write.config }));
  writeFileAtomicSync(path, document.toString(), { mode: 0o600, dirMode: 0o700 });
  return verdict;
}

/** A file that is no list of rows is set aside. */
function readLayer(path: string, report: LayerConfigFile["report"]): { document: Document; rows: YAMLSeq } {
  const document: Document = parseDocument(readTextFile(path) ?? "", { logLevel: "silent" });
  if (document.errors.length === 0 && isSeq(document.contents)) return { document, rows: document.contents };
  const fresh: Document = parseDocument("");
  if (document.errors.length > 0 || document.contents !== null) {
    const aside = `${path}.damaged-${Date.now()}`;
    renameSync(path, aside);
    report(`${path} is damaged and was moved to ${aside}`, document.errors[0]?.code ?? "it holds no list of rows");
  } else fresh.commentBefore = document.commentBefore ?? document.comment;
  const rows = fresh.createNode([]) as YAMLSeq;
  fresh.contents = rows;
  return { document: fresh, rows };
}
