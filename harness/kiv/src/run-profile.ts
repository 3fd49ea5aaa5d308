import { join } from "node:path";
import {
  auditStartupEntries,
  BootError,
  mountRootInclude,
  PluginPackages,
  PROFILE_ROOT_FILENAME,
  publishResolution,
  readProfilePatches,
  rowIds,
  StartupError,
  TELEMETRY_DISABLED_VARIABLE,
} from "@quorvane-ai/kiv-app-boot";
import { installProxyFromEnvironment } from "@quorvane-ai/kiv-http-proxy";
import type { LaunchEnvironment } from "@quorvane-ai/kiv-launch-environment";
import { Context } from "@quorvane-ai/trellon";
import { Loader } from "@quorvane-ai/trellon-plugin-loader";
import { createAppReady } from "./app-ready.ts";
import { installFailLoud } from "./fail-loud.ts";
import { createProcessShutdown, type ProcessShutdown } from "./process-shutdown.ts";
import type { BootComposition } from "./profile-composition.ts";
import { createStartupLog, type StartupLog } from "./startup-log.ts";

/** What a shell reports for a program that a signal ended. */
const SIGNAL_STATUS = { SIGINT: 130, SIGTERM: 143 } as const;

/** Starts everything that a profile lists. It runs until a plugin, a person or a failure ends the process. */
export async function runProfile(
  composition: BootComposition,
  appArgs: readonly string[],
  launchEnvironment: LaunchEnvironment,
): Promise<void> {
  const { profile, resolution, overlays } = composition;
  const telemetryDisabledEnv = launchEnvironment.get(TELEMETRY_DISABLED_VARIABLE)?.value;
  const patches = await readProfilePatches({ ...profile, overlays, telemetryDisabledEnv }, profile);
  if (rowIds(patches).size === 0) {
    const message = `profile ${JSON.stringify(profile.name)} has nothing to run: it needs a bundle, or rows of its own`;
    throw new BootError(message, "INVALID_PROFILE");
  }

  const root = new Context();
  const log = createStartupLog(root.logger);
  root.logger = log.logger;
  const control = createProcessShutdown(() => root.fiber.dispose());
  guardProcess(root, control, log);
  const undoProxy = await installProxyFromEnvironment();
  root.effect(() => undoProxy, "proxy");

  const router = publishResolution(resolution);
  const ready = createAppReady();
  const { name, dir, home, installAnchor, patchPath } = profile;
  root.provide("launchEnvironment", launchEnvironment);
  root.provide("profileContext", { name, dir, home, installAnchor, patchPath });
  root.provide("pluginPackages", new PluginPackages({ installAnchor, home, profile }, router));
  root.provide("appArgs", appArgs);
  root.provide("appReady", ready.service);
  root.provide("appExit", (code: number) => void control.shutdown(code));

  await root.plugin(Loader);
  await mountRootInclude(root, join(dir, PROFILE_ROOT_FILENAME), patches);
  await root.loader.await();
  try {
    auditStartupEntries(root);
  } catch (error) {
    if (!(error instanceof StartupError)) throw error;
    const { explainStartupFailure } = await import("./startup-failure.ts");
    await explainStartupFailure(error, root, profile, log);
    await control.shutdown(1);
    return;
  }
  log.release();
  ready.commit();
}

/** However the process is made to end, the log lines of a start that isn't through may tell why. */
function guardProcess(root: Context, control: ProcessShutdown, log: StartupLog): void {
  installFailLoud("kiv", process, {
    isReported: (reason) => root.get("loader")?.isActivationFailure(reason) ?? false,
    release() {
      log.release();
      return control.shutdown(1);
    },
  });
  for (const [signal, status] of Object.entries(SIGNAL_STATUS)) {
    process.on(signal, () => {
      log.release();
      control.interrupt(status);
    });
  }
}
