import { listOf, recordOf, textOf } from "../text/lenient.ts";
import { withoutTrailingSlashes } from "./addresses.ts";

/** The variables of a hosted server. The last five are the ones that every server reads at its start. */
export const HOSTED_ENV = {
  flag: "PLENVARO_HOSTED",
  workspace: "PLENVARO_HOSTED_WORKSPACE",
  cloudBase: "PLENVARO_HOSTED_CLOUD_BASE",
  cloudToken: "PLENVARO_HOSTED_CLOUD_TOKEN",
  relayPairing: "PLENVARO_HOSTED_RELAY_PAIRING_TOKEN",
  dataDir: "PLENVARO_DATA_DIR",
  port: "PLENVARO_PORT",
  bindHost: "PLENVARO_BIND_HOST",
  dataKey: "PLENVARO_DATA_KEY",
  secretsKey: "PLENVARO_SECRETS_KEY",
} as const;

export const HOSTED_DATA_DIR = "/data";
export const HOSTED_PORT = 8080;
export const HOSTED_MAX_TENANTS_PER_CONTAINER = 1;

const REQUIRED = ["workspace_id", "cloud_base_url", "cloud_token", "relay_pairing"] as const;

export interface HostedTenant {
  workspace_id: string;
  /** The bearer token with which the server talks to the cloud for this workspace. */
  cloud_token: string;
  relay_pairing: string;
}

export interface HostedSpec {
  tenants: readonly HostedTenant[];
  cloud_base_url: string;
  /** Seals both the data and the secrets. */
  key: string;
}

export interface HostedConfig extends HostedTenant {
  cloud_base_url: string;
  relay_endpoint: string;
}

export type HostedEnvResult = { ok: true; config: HostedConfig } | { ok: false; missing: (typeof REQUIRED)[number][] };

/** The environment with which the cloud starts a brand's container. */
export function buildHostedEnv(spec: HostedSpec): Record<string, string> {
  const { length } = listOf(recordOf(spec).tenants);
  if (length === 0 || length > HOSTED_MAX_TENANTS_PER_CONTAINER) {
    throw new RangeError(`本轮一个容器只托管 ${HOSTED_MAX_TENANTS_PER_CONTAINER} 个工作区（收到 ${length} 个）`);
  }
  const tenant = recordOf(spec.tenants[0]);
  return {
    [HOSTED_ENV.flag]: "1",
    [HOSTED_ENV.workspace]: textOf(tenant.workspace_id),
    [HOSTED_ENV.cloudBase]: withoutTrailingSlashes(textOf(spec.cloud_base_url)),
    [HOSTED_ENV.cloudToken]: textOf(tenant.cloud_token),
    [HOSTED_ENV.relayPairing]: textOf(tenant.relay_pairing),
    [HOSTED_ENV.dataDir]: HOSTED_DATA_DIR,
    [HOSTED_ENV.port]: String(HOSTED_PORT),
    // The hosting side comes in through the container's port, which has no public route.
    [HOSTED_ENV.bindHost]: "0.0.0.0",
    [HOSTED_ENV.dataKey]: spec.key,
    [HOSTED_ENV.secretsKey]: spec.key,
    NODE_ENV: "production",
  };
}

/** The hosted configuration or what it lacks; nothing when the server doesn't run hosted. */
export function parseHostedEnv(env: Readonly<Record<string, string | undefined>>): HostedEnvResult | undefined {
  const variables = recordOf(env);
  if (variables[HOSTED_ENV.flag] !== "1") return undefined;
  const read = (name: string) => textOf(variables[name]).trim();
  const given = {
    workspace_id: read(HOSTED_ENV.workspace),
    cloud_base_url: withoutTrailingSlashes(read(HOSTED_ENV.cloudBase)),
    cloud_token: read(HOSTED_ENV.cloudToken),
    relay_pairing: read(HOSTED_ENV.relayPairing),
  };
  const missing = REQUIRED.filter((name) => !given[name]);
  if (missing.length > 0) return { ok: false, missing };
  return {
    ok: true,
    config: { ...given, relay_endpoint: hostedRelayEndpoint(given.cloud_base_url, given.workspace_id) },
  };
}

/** Where the cloud's chat relay serves a workspace. */
export function hostedRelayEndpoint(cloudBaseUrl: string, workspaceId: string): string {
  return `${withoutTrailingSlashes(textOf(cloudBaseUrl))}/relay/${encodeURIComponent(textOf(workspaceId).toWellFormed())}`;
}
