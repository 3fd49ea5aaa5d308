import { readFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { parseEnv } from "node:util";
import { messageOf } from "@quorvane-ai/kiv-error";
import {
  createLaunchEnvironmentSnapshot,
  type LaunchEnvironment,
  type LaunchEnvironmentLayer,
  resolveKivHome,
} from "@quorvane-ai/kiv-launch-environment";
import { BootError } from "./boot-error.ts";
import { canonical } from "./installed-packages.ts";

const ENV_FILENAME = ".env";

/** Decide how this process starts and where its code comes from. */
const LAUNCH_ONLY_NAMES = new Set([
  "KIV_HOME",
  // Without KIV_HOME, these say where the harness home is, and so whose patches run.
  "HOME",
  "USERPROFILE",
  "PATH",
  // The program that sets a sandbox up would load their libraries while it is still outside.
  "LD_PRELOAD",
  "LD_AUDIT",
  "LD_LIBRARY_PATH",
  "NODE_OPTIONS",
  "NODE_TLS_REJECT_UNAUTHORIZED",
]);
/** Decide where keys are sent. A cloned project must not, but the person's own file may. */
const HOME_ENDPOINT_NAMES = new Set(["QUORVANE_BASE_URL", "QUORVANE_SEARCH_BASE_URL"]);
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
  binName: string,
  cwd: string = process.cwd(),
  warn: Warn = (line) => process.stderr.write(line),
): LaunchEnvironment {
  const home = resolveKivHome();
  const inherited: LaunchEnvironmentLayer = { source: "process", values: { ...process.env } };
  const project = readEnvLayer(binName, cwd, warn, home);
  const user = isHome(cwd, home) ? undefined : readEnvLayer(binName, home, warn, home);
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
  binName: string,
  dir: string,
  warn: Warn,
  home: string,
): { path: string; values: NodeJS.Dict<string> } | undefined {
  const path = resolve(dir, ENV_FILENAME);
  let text: string;
  try {
    text = readFileSync(path, "utf8");
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "ENOENT")
      warn(`${binName}: failed to load .env: ${messageOf(error)}\n`);
    return undefined;
  }
  // Some editors begin a file with a byte order mark, which would become part of the first name.
  const values = parseEnv(text.replace(/^\uFEFF/, ""));
  const isHomeLayer = isHome(dir, home);
  for (const name of inFileOrder(Object.keys(values), text)) {
    const remedy = isHomeLayer && HOME_ROUTE_NAMES.has(name) ? undefined : remedyFor(name, join(home, ENV_FILENAME));
    if (remedy === undefined) continue;
    const message =
      `${path} sets "${name}", which only the launching environment may set (it decides how this process starts, ` +
      `where its code and instructions load from, or how it reaches the network); ${remedy}`;
    throw new BootError(binName, message, "RESERVED_VARIABLE");
  }
  return { path, values };
}

/** The parser sorts the names. */
function inFileOrder(names: string[], text: string): string[] {
  const written = Array.from(text.matchAll(/^\s*(?:export\s+)?([^\s=]+)\s*=/gm), ([, name]) => name);
  return names.toSorted((a, b) => written.indexOf(a) - written.indexOf(b));
}

/** The working directory is known by its real path, and the home by whatever way leads there. */
function isHome(dir: string, home: string): boolean {
  return (canonical(dir) ?? resolve(dir)) === (canonical(home) ?? home);
}

/** What to do instead of setting the variable in a `.env`; nothing when it may stand there. */
function remedyFor(name: string, homeEnv: string): string | undefined {
  const place = `put it in ${homeEnv}, which does not travel with a repository`;
  const upper = name.toUpperCase();
  // Windows doesn't tell upper from lower case in names.
  const known = process.platform === "win32" ? upper : name;
  if (HOME_ENDPOINT_NAMES.has(upper) && name !== upper) return `spell it ${upper}, then export it or ${place}`;
  if (HOME_ROUTE_NAMES.has(known)) return `export ${name}, or ${place}`;
  return LAUNCH_ONLY_NAMES.has(known) ? `export ${name} instead of putting it in a .env file` : undefined;
}
