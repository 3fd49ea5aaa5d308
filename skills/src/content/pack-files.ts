/*
 * Decides which paths a pack may hold and whether a file's bytes match its record. Paths are
 * judged as text alone, so the same rules serve a manifest before any file is there and a folder
 * on disk. Bytes are compared by size and SHA-256 and handed on as a copy. Reading a folder goes
 * the other way: it walks the tree, applies the path rules, and computes the records from what it
 * finds.
 */
import { createHash } from "node:crypto";
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { compareText } from "../documents/body-text.ts";
import { ContentPackError } from "./pack-error.ts";

export interface ContentFile {
  /** Inside its item, with "/" between the segments. */
  path: string;
  size: number;
  sha256: string;
}

/** A pack holds texts, and nothing that could be run. */
export const CONTENT_FILE_EXTENSIONS: readonly string[] = [".md", ".json", ".txt", ".csv", ".yml", ".yaml"];
export const CONTENT_FILE_BASENAMES: readonly string[] = ["LICENSE", "NOTICE", "COPYING"];
const CODE_DIRECTORIES = new Set(["scripts", "node_modules", "hooks"]);
/**
 * Counted in UTF-16 units over the whole path; 240 itself still passes.
 */
const MAX_PATH_LENGTH = 240;

export function sha256Of(bytes: Uint8Array | string): string {
  return createHash("sha256").update(bytes).digest("hex");
}

export function isSha256(text: string): boolean {
  // Lowercase alone, as `sha256Of` writes it, because digests are compared as plain strings.
  return /^[0-9a-f]{64}$/.test(text);
}

/** The first rule that the path breaks. */
export function contentPathProblem(path: string): string | undefined {
  if (path === "" || path.length > MAX_PATH_LENGTH) return "路径为空或太长";
  if (/^(?:\/|[A-Za-z]:)/.test(path)) return "不许绝对路径";
  if (path.includes("\\")) return "不许反斜杠";
  const segments = path.split("/");
  // Comes before the test for hidden names, which would catch "." and ".." too but with a less
  // exact message. "a//b" and "a/" fail here for their empty segment.
  if (segments.some((segment) => ["", ".", ".."].includes(segment))) return "不许 . / .. / 空段";
  if (segments.some((segment) => segment.startsWith("."))) return "不许隐藏文件";
  if (segments.some((segment) => CODE_DIRECTORIES.has(segment))) return "不许 scripts / hooks / node_modules 目录";

  const name = segments.at(-1) ?? "";
  if (CONTENT_FILE_BASENAMES.includes(name)) return undefined;
  // The last dot counts, in any case: "notes.v2.MD" gives ".md". A name without a dot gives "",
  // which is not on the list.
  const extension = name.includes(".") ? name.slice(name.lastIndexOf(".")).toLowerCase() : "";
  if (!CONTENT_FILE_EXTENSIONS.includes(extension)) return `不许 ${extension || "无后缀"} 文件`;
  return name === "package.json" ? "不许 package.json" : undefined;
}

export function assertContentPath(path: string): void {
  const problem = contentPathProblem(path);
  if (problem !== undefined) throw new ContentPackError("bad_path", `${path}：${problem}`);
}

/** Gives a copy, which the sender can no longer change. */
export function verifyContentFileBytes(record: ContentFile, bytes: Uint8Array, where = record.path): Buffer {
  // Copied before the check, so the bytes that were hashed are the bytes returned, even if the
  // caller's buffer changes later.
  const copy = Buffer.from(bytes);
  if (copy.length !== record.size || sha256Of(copy) !== record.sha256) throw new ContentPackError("bad_hash", where);
  return copy;
}

/** By path. */
export function verifyContentItemFiles(
  item: { id: string; files: readonly ContentFile[] },
  read: (sha256: string) => Uint8Array | undefined,
): Map<string, Buffer> {
  const verified = item.files.map((record) => {
    const [bytes, where] = [read(record.sha256), `${item.id}/${record.path}`];
    if (!bytes) throw new ContentPackError("missing_file", where);
    return [record.path, verifyContentFileBytes(record, bytes, where)] as const;
  });
  // Should two records share a path, the later one wins.
  return new Map(verified);
}

/** A folder as the files of one item. */
export function readContentDir(folder: string): { files: ContentFile[]; bytes: Map<string, Buffer> } {
  if (!existsSync(folder)) throw new ContentPackError("missing_file", folder);
  const bytes = new Map(filesBelow(folder, ""));
  const files = [...bytes].map(([path, content]) => ({ path, sha256: sha256Of(content), size: content.length }));
  // Sorted because the order of a directory listing is not guaranteed. `bytes` keeps the order of
  // the walk.
  return { files: files.sort((a, b) => compareText(a.path, b.path)), bytes };
}

function* filesBelow(folder: string, prefix: string): Generator<[string, Buffer]> {
  for (const entry of readdirSync(join(folder, prefix), { withFileTypes: true })) {
    const path = prefix + entry.name;
    // Must come before the other branches: an entry for a link does not count as a directory, so
    // `readFileSync` would follow it, possibly out of the folder.
    if (entry.isSymbolicLink()) throw new ContentPackError("bad_path", `${path}：符号链接`);
    if (entry.isDirectory()) {
      yield* filesBelow(folder, `${path}/`);
      continue;
    }
    // The names of directories are checked here as well, as segments of the paths of the files
    // below them.
    assertContentPath(path);
    yield [path, readFileSync(join(folder, path))];
  }
}
