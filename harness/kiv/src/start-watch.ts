import { ROOT_INCLUDE_ID } from "@quorvane-ai/kiv-app-boot";
import { type Context, FiberState } from "@quorvane-ai/trellon";
import type { ProcessShutdown } from "./process-shutdown.ts";
import type { StartupLog } from "./startup-log.ts";

/** After this time a person wonders what is going on. */
const PATIENCE_MS = 5_000;

/** Says what a start is waiting for when it takes long, and shows what was logged: it may ask for something. */
export function watchStart(root: Context, control: ProcessShutdown, log: StartupLog): () => void {
  const timer = setTimeout(() => {
    if (control.isEnding) return;
    log.release();
    process.stderr.write(`kiv: still waiting for ${unfinishedStarts(root)}\n`);
  }, PATIENCE_MS);
  // A start that nothing else keeps going is over.
  timer.unref();
  return () => clearTimeout(timer);
}

/** The plugins that are being started at the moment. */
export function unfinishedStarts(root: Context): string {
  const entries = root.get("loader")?.entries() ?? [];
  const plugins = entries
    .filter(({ fiber, options }) => fiber?.state === FiberState.loading && options.id !== ROOT_INCLUDE_ID)
    .map(({ options }) => `${options.id} (${options.name})`);
  return plugins.length === 0 ? "a plugin's module to load" : `the start of ${plugins.join(", ")}`;
}
