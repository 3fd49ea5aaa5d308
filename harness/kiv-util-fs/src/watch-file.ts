import { realpathSync } from "node:fs";
import { createLazyRequire } from "@quorvane-ai/kiv-lazy-require";
import type * as Chokidar from "chokidar";

const chokidar = createLazyRequire<typeof Chokidar>("chokidar", import.meta.url);

export interface WatchFileOptions {
  /** How long a file must rest before it counts as written: an editor may empty it first. */
  readonly restMs?: number;
}

/** Calls back when the file has changed, appeared or gone. The watch alone doesn't keep the process alive. */
export function watchFile(
  filename: string,
  onChange: () => void,
  onError: (error: unknown) => void,
  { restMs = 100 }: WatchFileOptions = {},
): () => Promise<void> {
  const watcher = chokidar().watch(namesOf(filename), {
    ignoreInitial: true,
    persistent: false,
    awaitWriteFinish: { stabilityThreshold: restMs, pollInterval: Math.max(1, Math.min(restMs, 10)) },
  });
  watcher.on("all", onChange);
  // The file may have changed before the watch began.
  watcher.on("ready", onChange);
  watcher.on("error", onError);
  return () => watcher.close();
}

/** The watch of a link alone is lost once the file behind it has been away for a moment. */
function namesOf(filename: string): string[] {
  try {
    return [...new Set([filename, realpathSync(filename)])];
  } catch {
    // Nothing is there yet: the watch waits for the name itself.
    return [filename];
  }
}
