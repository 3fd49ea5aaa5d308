import { existsSync } from "node:fs";
import { join } from "node:path";
import { HOSTED_ENV } from "@plenvaro/contracts/cloud/hosted-env";
import { systemClock, type Clock } from "@plenvaro/core";
import { createServer, type RunningServer } from "../assembly/create-server.ts";
import type { Feature } from "../assembly/feature.ts";
import { FEATURES } from "../assembly/features.ts";
import { RELEASE } from "../assembly/release.ts";
import { reportToStandardError } from "../assembly/report.ts";
import type { Environment, Report } from "../assembly/server.ts";
import type { StandIns } from "../assembly/stand-ins.ts";
import { runAfterImport, settleRestores, throughUpgradeGate } from "../backup/feature.ts";
import { admitArrivedBrand } from "../brand-move/feature.ts";
import { ROTATION_FILE } from "../storage/feature.ts";
import { lockDataDirectory } from "./directory-lock.ts";
import { settleKeys } from "./keys.ts";
import { createOwnerSetupCode } from "./owner-setup-code.ts";
import { readSettings, type Settings } from "./settings.ts";
import { StartError } from "./start-error.ts";

export interface StartOptions {
  env: Environment;
  clock?: Clock;
  features?: readonly Feature[];
  standIns?: StandIns;
  /** Awaited before anybody can reach the server, and before listeners and jobs begin. */
  furnish?: (server: RunningServer) => Promise<unknown>;
  report?: Report;
  /** Where the owner's setup codes and a hosted server's notes go, in place of standard error. */
  log?: (line: string) => void;
}

export interface StartedServer {
  server: RunningServer;
  settings: Settings;
  /** Where this computer reaches it. */
  url: string;
  /** In order, and frees the data directory. */
  stop: () => Promise<void>;
}

/** From the environment to a server that listens. A start that fails leaves nothing open. */
export async function startServer({ env, log, furnish, ...options }: StartOptions): Promise<StartedServer> {
  const { features = FEATURES, clock = systemClock, report = reportToStandardError } = options;
  const settings = readSettings(env, features);
  await using opened = new AsyncDisposableStack();
  opened.adopt(await lockDataDirectory(settings.dataDir), (lock) => lock.release());
  const directory = { dataDir: settings.dataDir, features, env, clock };
  await settleRestores(directory, report);
  await admitArrivedBrand(directory, report);
  const hosted = env[HOSTED_ENV.flag]
    ? await (await import("./hosted-start.ts")).prepareHostedStart(directory, report, log)
    : undefined;
  // Before the server is adopted, so that it runs when the server has closed.
  opened.defer(() => hosted?.pushLastSnapshot());
  const keys = settleKeys(settings, { report });
  if (existsSync(join(settings.dataDir, ROTATION_FILE))) {
    const { settleRotation } = await import("../storage/index.ts");
    settleRotation({ dataDir: settings.dataDir, secretsKey: keys.secretsKey, features, report });
  }

  const setupCode =
    settings.loginMode === "shared"
      ? createOwnerSetupCode({ ownerEmail: () => server.ownerEmail(), ...(log && { log }) })
      : undefined;
  const gate = { ...directory, release: RELEASE, secretsKey: keys.secretsKey, report };
  const server: RunningServer = await throughUpgradeGate(gate, async () =>
    opened.adopt(await createServer({ ...settings, ...keys, ...options, env, setupCode }), (built) => built.close()),
  );
  await runAfterImport(server);
  hosted?.keepSnapshotsOf(server);
  await furnish?.(server);
  const url = await listen(server, settings);
  // Only now, so that a start which fails prints no code that is good for nothing.
  setupCode?.announce();

  const running = opened.move();
  let stopping: Promise<void> | undefined;
  return { server, settings, url, stop: () => (stopping ??= running.disposeAsync()) };
}

async function listen(server: RunningServer, { host, port }: Settings): Promise<string> {
  try {
    return await server.listen({ host, port });
  } catch (error) {
    const { code, syscall, message } = error as NodeJS.ErrnoException;
    if (syscall !== "listen") throw error;
    const advice =
      code === "EADDRINUSE"
        ? `端口 ${port} 已被占用。先停掉占用它的程序，或用 PLENVARO_PORT 换一个端口。`
        : `没法在 ${host} 的端口 ${port} 上监听（${message}）。请检查 PLENVARO_BIND_HOST 和 PLENVARO_PORT。`;
    throw new StartError("cannot_listen", advice, error);
  }
}
