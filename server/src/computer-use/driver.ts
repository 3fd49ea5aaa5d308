/*
 * Finds the pinned driver for this platform below the server's data directory and installs it on
 * request. The pin list is read anew for each view and installation, and whether the driver is
 * installed is judged by its file on disk. The running installation is the only state that calls
 * share.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import type { DriverView } from "@plenvaro/api/routes/computer/computer-use";
import type { PinList } from "../assembly/pin-list.ts";
import type { Server } from "../assembly/server.ts";
import { DRIVER_DIRECTORY } from "./feature.ts";
import { driverHomeOf, installCuaDriver } from "./install.ts";
import { assetOf, ComputerUseInstallError, platformKey, readLock } from "./pin-list.ts";

const NO_DATA_DIRECTORY = "这台服务没有数据目录（全内存档），装不了驱动";
const UNSUPPORTED = `这个系统没有官方驱动（${process.platform}）`;

export interface Driver {
  view(): DriverView;
  /** Callers share an installation that is under way. */
  install(): Promise<void>;
}

/** The pinned driver in this server's data directory. */
export function driverOf(server: Server): Driver {
  const directory = server.pathOf(DRIVER_DIRECTORY);
  const hasDataDirectory = server.mode !== "memory";
  const key = platformKey();
  // A variable that is unset or blank is passed on as undefined.
  const pinList = () => readLock(server.env.PLENVARO_COMPUTER_USE_LOCK?.trim() || undefined);
  const stopping = new AbortController();
  let installing: Promise<void> | undefined;
  // Aborts first, then waits for the installation to wind up. `allSettled` keeps its failure from
  // failing the server's stop, and with none under way it settles at once.
  server.onStop(() => {
    stopping.abort();
    return Promise.allSettled([installing]);
  });

  const pinListIfAny = (): PinList | undefined => {
    try {
      return pinList();
    } catch {
      // Installing says what is wrong with it.
      return undefined;
    }
  };

  return {
    view() {
      const pins = pinListIfAny();
      const asset = pins && assetOf(pins, key);
      const path = asset && join(driverHomeOf(directory, asset), asset.file);
      const installed = path !== undefined && existsSync(path);
      // A missing data directory is reported before an unsupported system. `detail` stays out when
      // neither applies.
      const detail = hasDataDirectory ? !asset && UNSUPPORTED : NO_DATA_DIRECTORY;
      const pinned = { pinned_version: pins?.cli.version, platform_key: key };
      return { installed, ...(installed && { path }), ...pinned, ...(detail && { detail }) };
    },
    async install() {
      if (!hasDataDirectory) throw new ComputerUseInstallError("not_implemented", NO_DATA_DIRECTORY);
      const asset = assetOf(pinList(), key);
      if (!asset) throw new ComputerUseInstallError("not_implemented", UNSUPPORTED);
      // Later callers await the same promise. It is cleared on success and on failure alike, so a
      // failed installation can be tried again.
      installing ??= installCuaDriver({ directory, asset, env: server.env, signal: stopping.signal }).finally(
        () => (installing = undefined),
      );
      await installing;
    },
  };
}
