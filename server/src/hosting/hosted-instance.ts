import { existsSync, rmSync } from "node:fs";
import { join } from "node:path";
import { IDENTITY_FILE } from "@plenvaro/api";
import { type HostedConfig, parseHostedEnv } from "@plenvaro/contracts/cloud/hosted-env";
import { MINUTE_MS } from "@plenvaro/contracts/durations";
import { messageOf } from "@quorvane-ai/kiv-error";
import { callCloud, type CloudLink } from "../assembly/cloud-link.ts";
import type { Environment, Server } from "../assembly/server.ts";
import { type DataDirectory, exportSourceOf, importWorkspace, makeStaging } from "../backup/index.ts";
import { SECRETS_FILE } from "../secrets/secret-store.ts";
import { type CopySource, packageForCloud, receivePackage, TRANSFER_TIMEOUT_MS } from "./packages.ts";

export const SNAPSHOT_PUSH_INTERVAL_MS = 5 * MINUTE_MS;
const SNAPSHOT_PATH = "/v1/hosted/snapshot";
const SNAPSHOT_FILE = "snapshot.zip";

export type Log = (line: string) => void;

/** Nothing for a server that isn't hosted. */
export function hostedModeOf(env: Environment): HostedConfig | undefined {
  const hosted = parseHostedEnv(env);
  if (!hosted || hosted.ok) return hosted?.config;
  throw new Error(`托管实例缺启动配置：${hosted.missing.join("、")}（这些由 HostedInstanceDO 给）`);
}

/** While no store is open. All or nothing, so that the next start never takes half a restore for data to keep. */
export async function restoreHostedSnapshot(
  directory: DataDirectory,
  config: HostedConfig,
  log: Log,
): Promise<"kept" | "empty" | "restored"> {
  const { dataDir } = directory;
  if (existsSync(join(dataDir, IDENTITY_FILE))) {
    log("托管实例：数据目录里已经有库，接着用（不拉快照）");
    return "kept";
  }
  const response = await callCloud(linkOf(config), SNAPSHOT_PATH, { timeoutMs: TRANSFER_TIMEOUT_MS });
  if (response.status === 204) {
    log("托管实例：云端还没有快照，从空库起");
    return "empty";
  }
  if (!response.ok) throw new Error(`托管实例：拉快照失败（HTTP ${response.status}）`);

  using staging = makeStaging(dataDir);
  const pkg = join(staging.path, SNAPSHOT_FILE);
  await receivePackage(response, { out: pkg, dataDir, workspace_id: config.workspace_id });
  await importWorkspace({ ...directory, pkg, force: true });
  if (response.headers.get("x-plenvaro-snapshot-source") === "local") {
    dropSecrets(dataDir);
    log("托管实例：导入了商家本机推上来的那一份（秘密库已删，最小必要）");
  } else {
    log("托管实例：导入了上一次自己推上去的那一份");
  }
  return "restored";
}

/**
 * For a server that doesn't listen yet. Gives the last push, which is for when the server has closed: only then is
 * its last write in the stores.
 */
export function startHostedSnapshotLoop(server: Server, config: HostedConfig, log: Log): () => Promise<void> {
  let pushing = Promise.resolve();
  let hasServed = false;

  /** In turns, so that an older snapshot never arrives after a newer one. */
  function push(signal?: AbortSignal): Promise<void> {
    pushing = pushing.then(async () => {
      try {
        // The server may have closed, so nothing is fetched. What it keeps outside the directory outlasts the container.
        const { fetchStores: _, ...source } = exportSourceOf(server);
        log(`托管实例：快照已推（${await pushHostedSnapshot({ ...source, ...(signal && { signal }) }, config)} 字节）`);
      } catch (error) {
        if (!signal?.aborted) log(`托管实例：${messageOf(error).replace(/^托管实例：/, "")}`);
      }
    });
    return pushing;
  }

  // A chore is first due before the server has begun to serve, when there is nothing new to push.
  server.every("pushing the snapshot", SNAPSHOT_PUSH_INTERVAL_MS, (signal) => hasServed && push(signal));
  server.onListening(() => (hasServed = true));
  return async () => {
    if (hasServed) await push();
  };
}

/** Gives the number of bytes. */
async function pushHostedSnapshot(source: CopySource, config: HostedConfig): Promise<number> {
  using staging = makeStaging(source.dataDir);
  const body = await packageForCloud(source, config.workspace_id, join(staging.path, SNAPSHOT_FILE));
  const call = { method: "PUT", body, timeoutMs: TRANSFER_TIMEOUT_MS, signal: source.signal } as const;
  const response = await callCloud(linkOf(config), SNAPSHOT_PATH, call);
  await response.body?.cancel();
  if (!response.ok) throw new Error(`托管实例：推快照失败（HTTP ${response.status}）`);
  return body.size;
}

function dropSecrets(dataDir: string): void {
  for (const suffix of ["", "-wal", "-shm"]) rmSync(join(dataDir, SECRETS_FILE + suffix), { force: true });
}

function linkOf({ cloud_base_url, cloud_token }: HostedConfig): CloudLink {
  return { base: cloud_base_url, token: cloud_token };
}
