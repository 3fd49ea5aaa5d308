import { StorageError } from "@quorvane-ai/kiv-storage";
import { writeFileAtomic } from "@quorvane-ai/kiv-util-fs";
import { readText } from "./read-text.ts";

/** Replaces a private file for good. After a failure the file is as it was, unless the code is "unknown-state". */
export async function writeAtomic(path: string, text: string): Promise<void> {
  let wasReplacing = false;
  try {
    await writeFileAtomic(path, text, { mode: 0o600, dirMode: 0o700, check: () => void (wasReplacing = true) });
  } catch (cause) {
    // Where nothing can be read, nothing was put either.
    const isInPlace = wasReplacing && (await readText(path).catch(() => undefined)) === text;
    throw isInPlace ? notDurable(path, cause) : cause;
  }
}

/** A change was made, and its directory couldn't be synced: a power cut may take it back. */
export function notDurable(path: string, cause: unknown): StorageError {
  return new StorageError("unknown-state", `${path} was changed, but the change may not have reached the disk`, {
    cause,
  });
}
