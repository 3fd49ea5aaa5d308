import {
  captureStartupComposition,
  getKivRuntimeVersion,
  type Profile,
  type StartupError,
} from "@quorvane-ai/kiv-app-boot";
import type { Context } from "@quorvane-ai/trellon";
import { hideSecrets, knownSecrets, shownConfig, storedSecrets } from "./secrets.ts";
import { settleInTime } from "./settle-in-time.ts";
import type { StartupLog } from "./startup-log.ts";
import { reportStartupFailure } from "./startup-report.ts";

/** A plugin that can't be stopped must not keep the reason for the failure from being reported. */
const STOP_TIMEOUT_MS = 5_000;

/** Notes what explains a failed start while it is still mounted, stops it, and reports. */
export async function explainStartupFailure(
  error: StartupError,
  root: Context,
  profile: Profile,
  log: StartupLog,
): Promise<void> {
  error.composition = captureStartupComposition(root);
  const rows = root.loader.entries().map((entry) => {
    const { id, name, disabled } = entry.options;
    return { id, name, disabled, config: shownConfig(entry) };
  });
  const secrets = [...knownSecrets(root), ...(await storedSecrets(root))];
  await settleInTime(() => root.fiber.dispose(), STOP_TIMEOUT_MS);
  error.startup = { rows, log: log.lines() };
  const redact = (text: string): string => hideSecrets(text, secrets);
  const { name, home } = profile;
  await reportStartupFailure(error, { version: getKivRuntimeVersion(), profile: name, home, redact });
}
