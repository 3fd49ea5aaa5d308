import { readFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { parseEnv } from "node:util";
import {
  createLaunchEnvironmentSnapshot,
  type LaunchEnvironment,
  type LaunchEnvironmentLayer,
  resolveKivHome,
} from "@quorvane-ai/kiv-launch-environment";
import { BootError, reasonOf } from "./boot-error.ts";

const ENV_FILENAME = ".env";

/** Decide how this process starts and where its code comes from. */
const LAUNCH_ONLY_NAMES = new Set(["KIV_HOME", "PATH", "LD_PRELOAD", "NODE_OPTIONS", "NODE_TLS_REJECT_UNAUTHORIZED"]);
/** Decide where keys are sent. A cloned project must not, but the person's own file may. */
const HOME_ENDPOINT_NAMES = new Set(["QUORVANE_BASE_URL"]);
const HOME_ROUTE_NAMES = new Set([
  ...HOME_ENDPOINT_NAMES,
  ...["HTTP_PROXY", "HTTPS_PROXY", "ALL_PROXY", "NO_PROXY"].flatMap((name) => [name, name.toLowerCase()]),
]);

type Warn = (line: string) => void;

/**
 * Fills the gaps of the process environment: from the project's `.env` first, then from the harness home's. Answers with
 * all three layers.
 */
export function loadLayeredEnv(
  cwd: string = process.cwd(),
  warn: Warn = (line) => process.stderr.write(line),
): LaunchEnvironment {
  const home = resolveKivHome();
  const inherited: LaunchEnvironmentLayer = { source: "process", values: { ...process.env } };
  const project = readEnvLayer(cwd, warn, home);
  const user = resolve(cwd) === home ? undefined : readEnvLayer(home, warn, home);
  const files: LaunchEnvironmentLayer[] = [
    ...(project ? [{ source: "project-env" as const, ...project }] : []),
    ...(user ? [{ source: "user-env" as const, ...user }] : []),
  ];
  for (const { values } of files) {
    for (const [name, value] of Object.entries(values)) process.env[name] ??= value;
  }
  return createLaunchEnvironmentSnapshot([inherited, ...files]);
}

/** The variables of a directory's `.env`. Refuses those that only the launching environment may set. */
export function readEnvLayer(
  dir: string,
  warn: Warn,
  home: string,
): { path: string; values: NodeJS.Dict<string> } | undefined {
  const path = resolve(dir, ENV_FILENAME);
  let text: string;
  try {
    text = readFileSync(path, "utf8");
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "ENOENT") warn(`kiv: failed to load .env: ${reasonOf(error)}\n`);
    return undefined;
  }
  const values = parseEnv(text);
  const isHome = resolve(dir) === home;
  for (const name of Object.keys(values)) {
    const remedy = isHome && HOME_ROUTE_NAMES.has(name) ? undefined : remedyFor(name, join(home, ENV_FILENAME));
    if (remedy === undefined) continue;
    const message =
      `${path} sets "${name}", which only the launching environment may set (it decides how this process starts, ` +
      `where its code and instructions load from, or how it reaches the network); ${remedy}`;
    throw new BootError(message, "RESERVED_VARIABLE");
  }
  return { path, values };
}

/** What to do instead of setting the variable in a `.env`; nothing when it may stand there. */
function remedyFor(name: string, homeEnv: string): string | undefined {
  const place = `put it in ${homeEnv}, which does not travel with a repository`;
  const upper = name.toUpperCase();
  if (HOME_ROUTE_NAMES.has(name)) return `export ${name}, or ${place}`;
  if (HOME_ENDPOINT_NAMES.has(upper)) return `spell it ${upper}, then export it or ${place}`;
  // Windows doesn't tell upper from lower case in names.
  const known = process.platform === "win32" ? upper : name;
  return LAUNCH_ONLY_NAMES.has(known) ? `export ${name} instead of putting it in a .env file` : undefined;
}
