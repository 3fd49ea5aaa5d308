/*
 * Streams a package into a partial file: preamble, JSON header, the bytes of each source in turn,
 * then a JSON trailer with the digests. The header goes first and gives sizes but no offsets, so
 * order and exact lengths matter; writeEntry counts and hashes what each source really sends.
 * After a failure the partial file is removed and the error passed on.
 */
import { createHash, hash } from "node:crypto";
import { open, rename, rm } from "node:fs/promises";
import { BrandMigrationError } from "../migration-error.ts";
import { CONTAINER_VERSION, MAGIC_HEAD, MAX_META_BYTES, PREAMBLE_BYTES } from "./format.ts";
import type { Entry, Header, Sink } from "./format.ts";

export interface EntrySource extends Entry {
  pipeTo(sink: Sink): Promise<unknown>;
}

/** The file gets its name only when it is whole and on the disk. */
export async function writeContainer(
  path: string,
  head: Omit<Header, "entries">,
  sources: readonly EntrySource[],
  onWritten?: (bytes: number) => void,
): Promise<void> {
  const entries = sources.map(({ path, bytes, blob }) => ({ path, bytes, blob }));
  const header = Buffer.from(JSON.stringify({ ...head, entries }));
  if (header.length > MAX_META_BYTES) throw new BrandMigrationError("invalid_input", "文件太多，一个包装不下");
  const preamble = Buffer.alloc(PREAMBLE_BYTES, MAGIC_HEAD);
  // The magic fills the whole preamble first; then bytes 8 to 11 take the version and 12 to 15 the
  // header's length.
  preamble.writeUInt32BE(CONTAINER_VERSION, 8);
  preamble.writeUInt32BE(header.length, 12);

  const partial = `${path}.partial`;
  try {
    {
      await using file = await open(partial, "w", 0o600);
      await file.writeFile(Buffer.concat([preamble, header]));
      const digests: [string, string][] = [];
      for (const source of sources) {
        const digest = await writeEntry(source, async (chunk) => {
          // On an open handle `writeFile` goes on from the current position, so the chunks follow
          // one another.
          await file.writeFile(chunk);
          onWritten?.(chunk.length);
        });
        digests.push([source.path, digest]);
      }
      await file.writeFile(
        JSON.stringify({ sha256: Object.fromEntries(digests), header_sha256: hash("sha256", header) }),
      );
      await file.sync();
    }
    // Outside the inner block, so that the handle is already closed.
    await rename(partial, path);
  } catch (error) {
    await rm(partial, { force: true });
    throw error;
  }
}

async function writeEntry(source: EntrySource, write: Sink): Promise<string> {
  const digest = createHash("sha256");
  let bytes = 0;
  await source.pipeTo((chunk) => {
    bytes += chunk.length;
    digest.update(chunk);
    return write(chunk);
  });
  // The header is written, and every later entry would be looked for in the wrong place.
  if (bytes !== source.bytes) throw new BrandMigrationError("corrupt", `${source.path} 在导出的时候变了，请再导出一次`);
  return digest.digest("hex");
}
