import { watch } from "chokidar";

/** How long a file must rest before it counts as written: an editor may empty it first. */
const REST_MS = 100;

/** Calls back when the file has changed, appeared or gone. The watch alone doesn't keep the process alive. */
export function watchFile(
  filename: string,
  onChange: () => void,
  onError: (error: unknown) => void,
): () => Promise<void> {
  const watcher = watch(filename, {
    ignoreInitial: true,
    persistent: false,
    awaitWriteFinish: { stabilityThreshold: REST_MS, pollInterval: REST_MS / 5 },
  });
  watcher.on("all", onChange);
  // The file may have changed before the watch began.
  watcher.on("ready", onChange);
  watcher.on("error", onError);
  return () => watcher.close();
}
