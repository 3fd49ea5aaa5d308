import { homedir } from "node:os";
import { join, resolve } from "node:path";

/** The absolute directory that holds profiles, sessions, credentials and logs. */
export function resolveKivHome(environment: NodeJS.ProcessEnv = process.env): string {
  const chosen = environment["KIV_HOME"];
  return chosen ? resolve(chosen) : join(homedir(), ".kiv");
}

/** The absolute directory for instructions and skills that a person shares between agent programs. */
export function resolveAgentsHome(environment: NodeJS.ProcessEnv = process.env): string {
  const chosen = environment["KIV_AGENTS_HOME"];
  return chosen ? resolve(chosen) : join(homedir(), ".agents");
}
