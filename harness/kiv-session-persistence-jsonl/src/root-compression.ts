import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { compressionMismatch, isErrno } from "./log-errors.ts";
import type { LogTree } from "./log-path.ts";
import { publishNewFile } from "./publish-file.ts";

/** Fails if the root is known to hold logs of another compression. Mixed, none of its sessions could be listed. */
export async function ensureRootEncoding(tree: LogTree): Promise<void> {
  const recorded = await recordedCompression(tree);
  if (recorded !== undefined && recorded !== tree.compression) throw compressionMismatch(tree.root, tree.compression);
}

/** Settles the compression of a root that has no logs yet. */
export async function settleRootCompression(tree: LogTree): Promise<void> {
  if ((await recordedCompression(tree)) === undefined) {
    await publishNewFile(recordOf(tree), `${tree.compression}\n`).catch((error: unknown) => {
      if (!isErrno(error, "EEXIST")) throw error;
    });
  }
  await ensureRootEncoding(tree);
}

async function recordedCompression(tree: LogTree): Promise<string | undefined> {
  try {
    return (await readFile(recordOf(tree), "utf8")).trim();
  } catch (error) {
    if (isErrno(error, "ENOENT")) return undefined;
    throw error;
  }
}

function recordOf({ root }: LogTree): string {
  return join(root, "compression");
}
