import { spillDirectory } from "@quorvane-ai/kiv-subprocess";
import type { Logger } from "@quorvane-ai/trellon";
import { readdirSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
import { SpillFile } from "./spill-file.ts";

/** Long enough for a session to be taken up again and read what an earlier command printed. */
const KEPT_MS = 7 * 24 * 60 * 60 * 1000;

/** Where output goes that outgrows the memory. */
export interface Spills {
  create(label: string): SpillFile;
  /** Called when the whole output can't be kept after all. */
  onFailure(error: unknown, label: string): void;
}

export function openSpills(logger: Logger, owner: string): Spills {
  let directory: string | undefined;
  return {
    create(label) {
      if (directory === undefined) {
        directory = spillDirectory();
        removeOldFiles(directory);
      }
      return new SpillFile(directory, label);
    },
    onFailure: logSpillFailure(logger, owner),
  };
}

function logSpillFailure(logger: Logger, owner: string): Spills["onFailure"] {
  return (error, label) => {
    const cause =
      (error as NodeJS.ErrnoException).code === "ENOENT"
        ? " The spill directory no longer exists; a temporary-file cleaner removing it while empty is the usual cause."
        : "";
    logger.error(
      `${owner} could not write the complete ${label} stream to its spill file; ` +
        `the result keeps only the in-memory tail and reports no full-output path.${cause}`,
      error,
    );
  };
}

function removeOldFiles(directory: string): void {
  const oldest = Date.now() - KEPT_MS;
  try {
    for (const name of readdirSync(directory)) {
      const path = join(directory, name);
      if (statSync(path).mtimeMs < oldest) rmSync(path);
    }
  } catch {
    // There is no directory yet, or another harness removes the same files. What stays is tried again.
  }
}
