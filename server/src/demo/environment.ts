import { CLOUD_STAND_IN_BASE_URL } from "@plenvaro/contracts/cloud/addresses";
import type { Environment } from "../assembly/server.ts";

/** A port where nobody listens. */
const DEAD_END = "http://127.0.0.1:9";

/** All that a demo takes from its own environment. Directories, keys and addresses of real services are left behind. */
const TAKEN = ["PLENVARO_PORT", "PLENVARO_STOP_ON_STDIN_END"];

export function demoEnvironment(given: Environment, dataDir: string): Environment {
  return {
    // A free one: the newcomer's own server may have the usual port.
    PLENVARO_PORT: "0",
    ...Object.fromEntries(TAKEN.flatMap((name) => (given[name]?.trim() ? [[name, given[name]]] : []))),
    PLENVARO_DATA_DIR: dataDir,
    PLENVARO_CLOUD_BASE_URL: CLOUD_STAND_IN_BASE_URL,
    // For npm and the tools that it installs: they are processes of their own, and would reach the real platforms.
    HTTP_PROXY: DEAD_END,
    HTTPS_PROXY: DEAD_END,
    NO_PROXY: "localhost,127.0.0.1",
  };
}
