/*
 * Mounts a composed profile into a new context and returns once the start is through, while the
 * plugins run on. The order matters: the process guard comes before anything that can fail while
 * starting, the provided values come before the rows that may use them, and readiness is announced
 * last. Because a plugin or a signal may ask for the end meanwhile, `control.isEnding` is checked
 * before the start is judged or declared done.
 */
import { join } from "node:path";
import {
  auditStartupEntries,
  BIN_NAME,
  BootError,
  mountRootInclude,
  PluginPackages,
  PROFILE_ROOT_FILENAME,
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
import { guardProcess } from "./process-guard.ts";
import { createProcessShutdown } from "./process-shutdown.ts";
import type { BootComposition } from "./profile-composition.ts";
import { watchStart } from "./start-watch.ts";
import { createStartupLog } from "./startup-log.ts";

/** Starts everything that a profile lists. It runs until a plugin, a person or a failure ends the process. */
export async function runProfile(
  composition: BootComposition,
  appArgs: readonly string[],
  launchEnvironment: LaunchEnvironment,
): Promise<void> {
  const { profile, resolution, overlays } = composition;
  const telemetryDisabledEnv = launchEnvironment.get(TELEMETRY_DISABLED_VARIABLE)?.value;
  const patches = await readProfilePatches(BIN_NAME, { ...profile, overlays, telemetryDisabledEnv }, profile);
  // Checked before there is a context or a guard, so the error can simply be thrown: nothing has
  // to be stopped yet.
  if (rowIds(patches).size === 0) {
    const message = `profile ${JSON.stringify(profile.name)} has nothing to run: it needs a bundle, or rows of its own`;
    throw new BootError(BIN_NAME, message, "INVALID_PROFILE");
  }

  const root = new Context();
  const log = createStartupLog(root.logger);
  // Replaced before any plugin is mounted, so that what they log while starting goes through the
  // startup log.
  root.logger = log.logger;
  const control = createProcessShutdown(() => root.fiber.dispose());
  const ready = createAppReady();
  guardProcess(root, control, log, ready.service);

  const { name, dir, home, installAnchor, patchPath } = profile;
  root.provide("launchEnvironment", launchEnvironment);
  root.provide("profileContext", { name, dir, home, installAnchor, patchPath });
  root.provide("pluginPackages", new PluginPackages(resolution));
  root.provide("appArgs", appArgs);
  root.provide("appReady", ready.service);
  // Doesn't hand the promise back: the plugin that calls this is itself among what the shutdown
  // stops, and waiting for it could block both.
  root.provide("appExit", (code: number) => void control.shutdown(code));

  const stopWatching = watchStart(root, control, log);
  try {
    const undoProxy = await installProxyFromEnvironment();
    // Ties the undoing to the root, so that disposing of it also takes back the proxy.
    root.effect(() => undoProxy, "proxy");
    await root.plugin(Loader);
    await mountRootInclude(root, join(dir, PROFILE_ROOT_FILENAME), patches);
    await root.loader.await();
    // During a shutdown, entries are stopped on purpose, and an audit would take them for failed
    // ones.
    if (!control.isEnding) await auditStartupEntries(root, BIN_NAME);
  } catch (error) {
    // Whoever ends the program takes away what was being started.
    if (control.isEnding) return;
    if (!(error instanceof StartupError)) {
      // What has started so far would keep running. The message doesn't wait for its end.
      void control.shutdown(1);
      throw error;
    }
    // Explaining and stopping take time, in which the watch shouldn't run on. `finally` calls this
    // again, so it has to bear a second call.
    stopWatching();
    const { explainStartupFailure } = await import("./startup-failure.ts");
    await explainStartupFailure(error, root, profile, log);
    // Nothing is thrown here, so the failure status comes from this shutdown and not from
    // runProgram.
    await control.shutdown(1);
    return;
  } finally {
    stopWatching();
  }
  // An end asked for during the start needn't throw. Without this check, listeners would be told
  // of readiness in the middle of a shutdown.
  if (control.isEnding) return;
  // Comes before `commit`, which calls the waiting listeners at once: the log is released before
  // they act.
  log.release((value) => root.loader.isActivationFailure(value));
  ready.commit();
}
