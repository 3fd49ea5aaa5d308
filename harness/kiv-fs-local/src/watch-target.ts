import { dirname } from "node:path";
import { waitFor } from "@quorvane-ai/kiv-util-values";

/** Reports each change of a directory's own entries, or of one file through its directory. */
export async function watchPath(
  path: string,
  kind: "directory" | "file",
  changed: (error?: Error) => void,
  signal: AbortSignal,
): Promise<() => Promise<void>> {
  const { watch } = await import("chokidar");
  signal.throwIfAborted();
  const watched = kind === "directory" ? path : dirname(path);
  const watcher = watch(watched, {
    depth: 0,
    ignoreInitial: true,
    // Otherwise removals are reported late, and files named like an editor's swap files never.
    atomic: false,
    ignored: (entry) => kind === "file" && entry !== watched && entry !== path,
  });
  watcher.on("all", (_event, entry) => {
    if (kind === "directory" || entry === path) changed();
  });
  watcher.on("error", (error) => changed(error instanceof Error ? error : new Error(String(error))));
  try {
    await waitFor(new Promise<void>((resolve) => watcher.once("ready", resolve)), signal);
  } catch (error) {
    await watcher.close();
    throw error;
  }
  return () => watcher.close();
}
