import { messageOf } from "@quorvane-ai/kiv-error";
import type { Report, Server } from "../assembly/server.ts";
import { type DataDirectory } from "../backup/index.ts";
import {
  ensureCloudModelDefault,
  hostedModeOf,
  restoreHostedSnapshot,
  startHostedSnapshotLoop,
} from "../hosting/index.ts";
import { StartError } from "./start-error.ts";

export interface HostedStart {
  /** For the server that was built on the directory, before it listens. */
  keepSnapshotsOf(server: Server): void;
  /** When that server has closed. */
  pushLastSnapshot(): Promise<void>;
}

/** The container's directory lasts only as long as the container, so the data comes from the cloud and goes back. */
export async function prepareHostedStart(
  directory: DataDirectory,
  report: Report,
  log = (line: string): void => void process.stderr.write(`[plenvaro] ${line}\n`),
): Promise<HostedStart | undefined> {
  try {
    const config = hostedModeOf(directory.env);
    if (!config) return undefined;
    await restoreHostedSnapshot(directory, config, log);
    ensureCloudModelDefault(directory.dataDir, config, { report });
    let pushLast: (() => Promise<void>) | undefined;
    return {
      keepSnapshotsOf(server) {
        pushLast = startHostedSnapshotLoop(server, config, log);
      },
      pushLastSnapshot: async () => pushLast?.(),
    };
  } catch (error) {
    throw new StartError("hosting_failed", messageOf(error), error);
  }
}
