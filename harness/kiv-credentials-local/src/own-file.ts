import { open } from "node:fs/promises";

const GROUP_OTHER_BITS = 0o077;

/** The text of a file that only its owner can read; nothing when there is none. Refuses one that others can read. */
export async function readOwnFile(file: string): Promise<string | undefined> {
  const handle = await open(file, "r").catch((error: NodeJS.ErrnoException) => {
    if (error.code === "ENOENT") return undefined;
    throw error;
  });
  if (handle === undefined) return undefined;
  try {
    assertOwnerOnly(file, (await handle.stat()).mode);
    return await handle.readFile("utf8");
  } finally {
    await handle.close();
  }
}

function assertOwnerOnly(file: string, mode: number): void {
  // Windows has no such modes.
  if (process.platform === "win32" || (mode & GROUP_OTHER_BITS) === 0) return;
  const bits = (mode & 0o777).toString(8);
  throw new Error(
    `credentials-local: ${file} is readable beyond its owner (mode ${bits}); run "chmod 600 ${file}" before starting again`,
  );
}
