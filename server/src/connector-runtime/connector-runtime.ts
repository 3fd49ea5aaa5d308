/*
 * Opens the server's access to the connector runtime, which may be external, supervised by this
 * server, or watched through the files that a supervisor elsewhere leaves. Callers get an address,
 * a `fetch` that follows the runtime to its present port, and a status. Where the runtime is
 * local, they also get the installer and `supervise`, which must be called after a first
 * installation.
 */
import { randomBytes } from "node:crypto";
import { existsSync, renameSync } from "node:fs";
import { CONNECT_URL_ENV, connectBaseUrl, LOCAL_RUNTIME_ENV } from "@plenvaro/connect-adapter/address";
import { CONNECTOR_CALLBACK_PATH } from "@plenvaro/api/routes/upkeep/connector-runtime";
import {
  assertRuntimeHardened,
  createRevevConnectorInstaller,
  type CurrentFile,
  localRuntimeLayout,
  localStatus,
  parseControlFile,
  parseCurrentFile,
  parseSupervisorFile,
  readRuntimeFile,
  type RevevConnectorInstaller,
  type RuntimeLayout,
  type RuntimeStatus,
  RuntimeSupervisor,
  type SupervisorFile,
} from "@plenvaro/connect-adapter/runtime";
import type { Environment, Server } from "../assembly/server.ts";
import { wayOut } from "../proxy/index.ts";
import { downloadSource } from "../setup/download-source/feature.ts";
import { portPicker } from "./port.ts";
import { connectorRelease } from "./release.ts";

/** The server's way to the connector runtime, and the care for it. */
export interface ConnectorRuntime {
  /** For an adapter. Without a runtime that runs, its requests fail as if nothing listened. */
  access: {
    baseUrl: () => string;
    adminTokenEnv: string;
    env: Environment;
    fetchImpl: typeof fetch;
  };
  status: () => Promise<RuntimeStatus>;
  /** Missing when somebody else runs the runtime. */
  installed?: InstalledRuntime;
}

export interface InstalledRuntime {
  installer: RevevConnectorInstaller;
  current: () => CurrentFile | undefined;
  supervisor: () => SupervisorFile | undefined;
  /** From the first installation on. */
  supervise: () => void;
}

interface RuntimeSecrets {
  encryptionKey: string;
  adminToken: string;
}

const ADMIN_TOKEN_ENV = "REVEV_CONNECT_ADMIN_TOKEN";
/** Among the server's own credentials. */
const SECRETS_ID = "connector-runtime";

export function openConnectorRuntime(server: Server): ConnectorRuntime {
  const { env } = server;
  // The brands' connections never ask it then.
  if (server.standIns.connectOf) return { ...externalRuntime("http://127.0.0.1:0", {}), status: async () => "ready" };
  // A configured address wins over a local runtime: nothing is installed or supervised here then,
  // and `installed` stays missing.
  if (env[CONNECT_URL_ENV]?.trim()) return externalRuntime(connectBaseUrl(env), env);

  const layout = localRuntimeLayout(server.directory);
  // With "1", this server makes no secrets and starts no supervisor. The port then comes from the
  // supervisor file, and the admin token from the environment.
  const isShells = env[LOCAL_RUNTIME_ENV] === "1";
  const secrets = isShells ? undefined : secretsOf(server, layout);
  const own = secrets && superviseHere(server, layout, secrets);
  const supervisor = (): SupervisorFile | undefined => readRuntimeFile(layout.supervisorFile, parseSupervisorFile);
  // The server's own supervisor is asked directly. Otherwise the file's port counts only while its
  // state is "running", so a port left over from a stopped runtime isn't used.
  const runningPort = (): number | undefined => {
    if (own) return own.runningPort;
    const file = supervisor();
    return file?.state === "running" ? file.port : undefined;
  };
  // Port 0 stands for no running runtime. An address read now may be outdated later, which
  // `fetchImpl` makes up for.
  const baseUrl = (): string => `http://127.0.0.1:${runningPort() ?? 0}`;

  const installer = createRevevConnectorInstaller({
    layout,
    release: () => connectorRelease(env, layout),
    env: () => server.shared(downloadSource).npmEnv(),
  });
  server.onStop(() => installer.cancel());
  const current = (): CurrentFile | undefined => readRuntimeFile(layout.currentFile, parseCurrentFile);
  let isSupervised = false;
  const supervise = (): void => {
    // Later calls do nothing, so an update through `install` doesn't start the supervisor a second
    // time.
    if (!isSupervised) own?.start();
    isSupervised = true;
  };
  // With a version already installed, supervision begins as the server opens. Otherwise it waits
  // for the first installation.
  if (current()) supervise();

  return {
    access: {
      baseUrl,
      adminTokenEnv: ADMIN_TOKEN_ENV,
      env: secrets ? { [ADMIN_TOKEN_ENV]: secrets.adminToken } : env,
      async fetchImpl(input, init) {
        // Requests made while the server's own supervisor is starting wait here, and the caller's
        // signal is handed to that wait.
        await own?.whenStarted(init?.signal);
        const port = runningPort();
        if (port === undefined) throw notRunning();
        // The address may be from before the runtime's last start.
        const url = new URL(input instanceof Request ? input.url : input);
        // Only the port is replaced: a request addressed to port 0 while the runtime listens on
        // 5123 goes to 5123, with its path and query kept.
        url.port = String(port);
        return fetch(url, init);
      },
    },
    status: async () => {
      const [live, report] = [current(), supervisor()];
      // After an update the old version runs for a moment longer.
      const isLive = runningPort() !== undefined && report?.version === live?.version;
      // The check runs only against a running runtime whose reported version is the installed one.
      // In between, `localStatus` gets undefined for it.
      const hardened = isLive ? await assertRuntimeHardened(baseUrl()) : undefined;
      const desired = readRuntimeFile(layout.controlFile, parseControlFile)?.desired;
      return localStatus({ job: installer.job(), current: live, desired, supervisor: report }, hardened);
    },
    installed: { installer, current, supervisor, supervise },
  };
}

function externalRuntime(url: string, env: Environment): ConnectorRuntime {
  return {
    access: { baseUrl: () => url, adminTokenEnv: ADMIN_TOKEN_ENV, env, fetchImpl: fetch },
    // An external runtime has just two states here: whatever the check gives other than "ready"
    // counts as "error".
    status: async () => ((await assertRuntimeHardened(url)) === "ready" ? "ready" : "error"),
  };
}

function superviseHere(server: Server, layout: RuntimeLayout, secrets: RuntimeSecrets): RuntimeSupervisor {
  const { env, report } = server;
  // Creating the supervisor starts nothing; `supervise` calls `start` once a version is installed.
  const supervisor = new RuntimeSupervisor({
    layout,
    ...secrets,
    port: portPicker(env, layout),
    trustedHosts: env.PLENVARO_CONNECT_TRUSTED_HOSTS,
    env: async () => ({
      ...(await wayOut(env)),
      REVEV_CONNECT_ORIGINS: env.REVEV_CONNECT_ORIGINS,
      REVEV_CONNECT_REDIRECT_URI: redirectUriOf(env),
    }),
    log: (line) => report("the connector runtime", line),
  });
  // Later than the features that send through it.
  server.onClose(() => supervisor.stop());
  return supervisor;
}

/** People whose browsers are on other computers come back to the server, which then asks the runtime. */
function redirectUriOf({ PLENVARO_SERVER_URL: url }: Environment): string | undefined {
  // A missing or blank server address gives undefined. Trailing slashes are cut before the
  // callback path is added.
  return url?.trim() ? url.trim().replace(/\/+$/, "") + CONNECTOR_CALLBACK_PATH : undefined;
}

/** Made once, and kept with the server's other credentials. */
function secretsOf({ secrets, report }: Server, { dataDir }: RuntimeLayout): RuntimeSecrets {
  const kept = secrets.get(SECRETS_ID);
  // Both values have to be there. If one is missing, a new pair replaces them, since the two are
  // stored together.
  if (kept?.encryption_key && kept.admin_token) {
    return { encryptionKey: kept.encryption_key, adminToken: kept.admin_token };
  }
  // Data without its key can't be used with a new one. The directory is renamed, not deleted, and
  // the time in its name tells it from earlier ones.
  if (existsSync(dataDir)) {
    const aside = `${dataDir}.locked-${Date.now()}`;
    renameSync(dataDir, aside);
    report("the connections' key is gone", `they were moved to ${aside}, and have to be made again`);
  }
  // Each is 32 random bytes, written as 64 hex characters.
  const [encryption_key, admin_token] = [randomBytes(32).toString("hex"), randomBytes(32).toString("hex")];
  secrets.put(SECRETS_ID, { encryption_key, admin_token });
  return { encryptionKey: encryption_key, adminToken: admin_token };
}

/** What `fetch` fails with where nothing listens. */
function notRunning(): TypeError {
  // The message and the cause's code are those of a refused connection, so code that sorts errors
  // by them, as `explainReadError` does by "fetch failed", takes it for an unreachable runtime.
  const cause = Object.assign(new Error("The connector runtime isn't running."), { code: "ECONNREFUSED" });
  return new TypeError("fetch failed", { cause });
}
