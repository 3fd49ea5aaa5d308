/*
 * Implements the computer-use port for the whole server: one settings file and one driver, with
 * grants gathered from the brands on each call. `set` and `install` check whether this server may
 * operate a computer at all, while `view` reports it and `check` answers with the reason. Stopping
 * reaches the grants of all brands that have them loaded.
 */
import { ApiError } from "@plenvaro/api";
import type { ComputerUsePort, ComputerUseView } from "@plenvaro/api/routes/computer/computer-use";
import type { Server } from "../assembly/server.ts";
import { tierOf } from "../assembly/tier.ts";
import { driverOf } from "./driver.ts";
import { computerUse, SETTINGS_FILE } from "./feature.ts";
import { driverArgs, runSelfCheck } from "./self-check.ts";
import { clampMinutes, SETTINGS_FORM } from "./settings.ts";

const BLOCKED_REASON =
  "这台服务不在你自己的电脑上（Docker / 托管 / 公司服务器）：电脑操控只在装在你自己电脑上的 Plenvaro里能开。";

/** What all brands share: the settings and the driver. The grants are each brand's own. */
export function createComputerUse(server: Server): ComputerUsePort {
  const file = server.openJsonFile(SETTINGS_FILE, SETTINGS_FORM);
  const driver = driverOf(server);
  const allowed = tierOf(server) === "local";
  const { platform } = process;
  // Looked up anew each time; a brand for which `peek` gives nothing is skipped.
  const allGrants = () => server.brands.ids().flatMap((id) => server.brands.peek(id)?.peek(computerUse) ?? []);

  const assertAllowed = (): void => {
    if (!allowed) throw new ApiError("forbidden", BLOCKED_REASON);
  };
  const active: ComputerUsePort["active"] = () => {
    const untils = allGrants().flatMap((grants) => grants.usedUntil());
    // The latest end counts. The empty case is handled first, since `Math.max()` without arguments
    // is -Infinity and `toISOString` would throw.
    return untils.length === 0 ? undefined : { until: new Date(Math.max(...untils)).toISOString() };
  };
  const view = (): ComputerUseView => ({
    ...structuredClone(file.read().settings),
    allowed,
    ...(!allowed && { blocked_reason: BLOCKED_REASON }),
    platform,
    driver: driver.view(),
    active: active(),
  });
  const stop = async () => {
    const counts = await Promise.all(allGrants().map((grants) => grants.stopAll()));
    return { stopped: counts.reduce((sum, count) => sum + count, 0) };
  };

  return {
    view,
    active,
    stop,
    async set(change) {
      const before = file.read().settings;
      // Absent roles keep the old ones, while an empty list clears them. [" b", "a", "b"] is
      // stored as ["a", "b"].
      const named = change.roles?.map((role) => role.trim()).filter((role) => role !== "");
      const roles = named ? [...new Set(named)].sort() : before.roles;
      const enabled = change.enabled ?? before.enabled;
      // Only widening needs permission: switching it on or adding a role. With ["a", "b"] stored,
      // ["a"] passes anywhere, but ["a", "c"] is refused where the computer isn't the person's
      // own. So it can be switched off everywhere.
      if ((enabled && !before.enabled) || roles.some((role) => !before.roles.includes(role))) assertAllowed();
      try {
        file.write({ version: 1, settings: { enabled, roles, minutes: clampMinutes(change.minutes, before.minutes) } });
      } finally {
        // Whoever switches it off wants the agent's hands off the computer, also when the disk is full.
        if (!enabled) await stop();
      }
      return view();
    },
    async install() {
      assertAllowed();
      await driver.install();
      return view();
    },
    async check() {
      const { path } = driver.view();
      if (allowed && path) return runSelfCheck({ driverPath: path, args: driverArgs(platform), platform });
      return { ran: false, ok: false, checks: [], detail: allowed ? "还没装驱动（第 ① 步）" : BLOCKED_REASON };
    },
  };
}
