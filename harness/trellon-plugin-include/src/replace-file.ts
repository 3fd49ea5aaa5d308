import { readFile } from "node:fs/promises";
import { basename } from "node:path";
import { writeFileAtomic } from "@quorvane-ai/kiv-util-fs";

/** The file no longer holds what a write was based on. */
export class StaleWriteError extends Error {
  override readonly name = "StaleWriteError";
  readonly filename: string;

  constructor(filename: string) {
    super(`config file ${filename} was changed by somebody else since it was last read`);
    this.filename = filename;
  }
}

/** Replaces a file that still has the content expected. A missing file counts as empty. */
export async function replaceFile(filename: string, text: string, expected: string): Promise<void> {
  const check = async (path: string): Promise<void> => {
    const current = await readFile(path, "utf8").catch(emptyIfMissing);
    if (current !== expected) throw new StaleWriteError(filename);
  };
  await writeFileAtomic(filename, text, { check, stagedName });
}

/** One count for all includes, since two of them may share a file. */
let writes = 0;

function stagedName(path: string): string {
  writes += 1;
  return `.${basename(path)}.${process.pid}.${writes}.tmp`;
}

function emptyIfMissing(error: unknown): string {
  if (codeOf(error) !== "ENOENT") throw error;
  return "";
}

export function codeOf(error: unknown): string | undefined {
  return error instanceof Error && "code" in error ? String(error.code) : undefined;
}
