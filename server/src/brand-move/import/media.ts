import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { assertKey } from "@plenvaro/blob";
import { readTextFile, writeJsonFile } from "@plenvaro/core";
import { DataError } from "@plenvaro/data";
import type { Brand } from "../../assembly/brand.ts";
import type { DeclaredFiles } from "../../assembly/files.ts";
import { classifyTopLevel, isInsidePath, move, walk } from "../../backup/index.ts";
import { FILES_PREFIX, type PackedBlob } from "../container/format.ts";
import { extractTo, type BrandPackage } from "../container/read-container.ts";
import type { JobControl } from "../jobs.ts";
import { BrandMigrationError } from "../migration-error.ts";

const BLOB_LIST = "blobs.json";

/** The place of an entry among the brand's files, and the class of its top directory or file. */
export function placeOfEntry(path: string, files: DeclaredFiles) {
  const rel = path.slice(FILES_PREFIX.length);
  if (!path.startsWith(FILES_PREFIX) || !isInsidePath(rel)) {
    throw new BrandMigrationError("corrupt", `包里有不合法的路径：${path}`);
  }
  const [top = "", ...below] = rel.split("/");
  return { rel, entryClass: classifyTopLevel(top, below.length > 0, files) };
}

/** Unpacks and verifies, under the ids that the brand has here. Gives what this server has no place for. */
export async function stageMedia(
  pkg: BrandPackage,
  { into, files, rewrite }: { into: string; files: DeclaredFiles; rewrite: (text: string) => string },
  job: JobControl,
): Promise<string[]> {
  const blobs: PackedBlob[] = [];
  const skipped: string[] = [];
  for (const { path, bytes, blob } of pkg.header.entries) {
    if (blob) {
      await extractTo(pkg, path, join(into, "blobs", String(blobs.length)), job.signal);
      const subject_ref = blob.subject_ref && rewrite(blob.subject_ref);
      blobs.push({ ...blob, key: assertKey(rewrite(blob.key)), subject_ref });
    } else {
      const { rel, entryClass } = placeOfEntry(rewrite(path), files);
      if (entryClass === "brand-media-dir") await extractTo(pkg, path, join(into, "files", rel), job.signal);
      else skipped.push(`不认识 ${rel}，没有导入`);
    }
    job.advance(bytes);
  }
  writeJsonFile(join(into, BLOB_LIST), blobs);
  return skipped;
}

/** Adds staged media to what the brand has. It can be repeated. */
export async function bringMedia(brand: Brand, staged: string): Promise<void> {
  const blobs = JSON.parse(readTextFile(join(staged, BLOB_LIST)) ?? "[]") as PackedBlob[];
  for (const [index, { key, subject_ref, content_type, filename, extra }] of blobs.entries()) {
    const putting = brand.blobs.put(key, await readFile(join(staged, "blobs", String(index))), {
      workspace_id: brand.id,
      extra,
      ...(subject_ref && { subject_ref }),
      ...(content_type && { content_type }),
      ...(filename && { filename }),
    });
    await putting.catch((error: unknown) => {
      // Whom it is about has been erased since the package was made.
      if (!(error instanceof DataError && error.code === "conflict")) throw error;
    });
  }
  for await (const { rel, abs } of walk(join(staged, "files"), "")) move(abs, join(brand.directory, rel));
}
