import { CLOUD_STAND_IN_BASE_URL, cloudBaseUrl, withoutTrailingSlashes } from "@plenvaro/contracts/cloud/addresses";
import type { Environment } from "../assembly/server.ts";

/** The cloud that `variable` names, or else the general one. Nothing for the demo's, which takes no socket. */
export function socketCloudBase(env: Environment, variable: string): string | undefined {
  const base = withoutTrailingSlashes(env[variable]?.trim() || cloudBaseUrl(env));
  return base === CLOUD_STAND_IN_BASE_URL ? undefined : base;
}
