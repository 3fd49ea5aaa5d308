import { type AppReady, BIN_NAME } from "@quorvane-ai/kiv-app-boot";
import { createLazyRequire } from "@quorvane-ai/kiv-lazy-require";
import type { Context } from "@quorvane-ai/trellon";
import { installFailLoud } from "./fail-loud.ts";
import { guardOutput } from "./output-guard.ts";
import type { ProcessShutdown } from "./process-shutdown.ts";
import type * as Secrets from "./secrets.ts";
import { unfinishedStarts } from "./start-watch.ts";
import type { StartupLog } from "./startup-log.ts";

/** What a shell reports for a program that a signal ended. */
const SIGNAL_STATUS = { SIGHUP: 129, SIGINT: 130, SIGTERM: 143 } as const;
/** By then most plugins have stopped. */
const USUAL_STOP_MS = 1_000;

const secrets = createLazyRequire<typeof Secrets>("./secrets.ts", import.meta.url);

/**
 * Lets the plugins stop before the process ends, however it is made to. The log lines of a start that isn't through may
 * tell why.
 */
export function guardProcess(root: Context, control: ProcessShutdown, log: StartupLog, appReady: AppReady): void {
  const release = (): Promise<void> => {
    log.release();
    return control.shutdown(1);
  };
  installFailLoud(BIN_NAME, process, release, {
    isReported: (reason) => root.get("loader")?.isActivationFailure(reason) ?? false,
    redact: (text) => secrets().hideSecrets(text, secrets().knownSecrets(root)),
  });
  guardOutput((status) => void control.shutdown(status));
  for (const [signal, status] of Object.entries(SIGNAL_STATUS)) {
    process.on(signal, () => {
      log.release();
      control.interrupt(status);
    });
  }
  process.once("SIGINT", () => {
    const tell = (): unknown => process.stderr.write("kiv: still stopping; another Ctrl-C ends it at once\n");
    setTimeout(tell, USUAL_STOP_MS).unref();
  });
  failWhenIdle(root, control, appReady);
}

/** A process with nothing left to wait for ends, and would report success, although nobody has said that all is done. */
function failWhenIdle(root: Context, control: ProcessShutdown, appReady: AppReady): void {
  let isReady = false;
  appReady.onReady(() => (isReady = true));
  process.on("beforeExit", () => {
    if (control.isEnding) return;
    const { name } = root.profileContext;
    const problem = isReady
      ? `profile "${name}" has nothing left to do, and no front end to say how it went: see "kiv --dump-config ${name}"`
      : `startup failed: it waits in vain for ${unfinishedStarts(root)}`;
    process.stderr.write(`kiv: ${problem}\n`);
    void control.shutdown(1);
    // A plugin that waits for ever can't be stopped either. The others can.
    if (!isReady) setTimeout(() => control.interrupt(1), USUAL_STOP_MS).unref();
  });
}
