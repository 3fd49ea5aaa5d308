import {
  captureStartupComposition,
  getKivRuntimeVersion,
  type Profile,
  type StartupError,
} from "@quorvane-ai/kiv-app-boot";
import type { Context } from "@quorvane-ai/trellon";
import { hideSecrets, knownSecrets, shownConfig, storedSecrets } from "./secrets.ts";
import type { StartupLog } from "./startup-log.ts";
import { reportStartupFailure } from "./startup-report.ts";

/** Reports a failed start while everything that explains it is still mounted. */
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
  error.startup = { rows, log: log.lines() };
  const secrets = [...knownSecrets(root), ...(await storedSecrets(root))];
  const redact = (text: string): string => hideSecrets(text, secrets);
  const { name, home } = profile;
  await reportStartupFailure(error, { version: getKivRuntimeVersion(), profile: name, home, redact });
}
