import { delimiter, dirname, join } from "node:path";
import type { Variables } from "@plenvaro/core/command-line";
import type { CliTool } from "./tools.ts";

export type RunAction = "version" | "install" | "login";

export interface RunEnvOptions {
  action: RunAction;
  /** The runtime that runs this server, and the private copies of tools. */
  execPath: string;
  /** Where private copies are installed. */
  toolsDir?: string | undefined;
  /** The server runs inside the desktop shell's own program, which can also be a plain script runtime. */
  isInShell?: boolean;
}

/** What any program needs. All else of the server's environment stays here: its settings, and those of the npm that started it. */
const BASE_ENV = [
  ..."HOME USER LOGNAME LANG LC_ALL LC_CTYPE TZ TMPDIR".split(" "),
  // Programs on Windows don't start without these.
  ..."SystemRoot windir SystemDrive ComSpec PATHEXT USERPROFILE APPDATA LOCALAPPDATA ProgramFiles TEMP TMP".split(" "),
];
/** The way out to the network, which asking for a version doesn't need. */
const INSTALL_EXTRA_ENV = [
  ..."HTTPS_PROXY https_proxy HTTP_PROXY http_proxy ALL_PROXY all_proxy NO_PROXY no_proxy".split(" "),
  ..."NODE_EXTRA_CA_CERTS SSL_CERT_FILE npm_config_registry".split(" "),
];
const SHELL_AS_RUNTIME = "ELECTRON_RUN_AS_NODE";

/** With which a tool is asked for its version. `CI` keeps it from asking questions, and from updating itself. */
export function probeEnv({ env: own }: Pick<CliTool, "env">, env: Variables): Record<string, string> {
  return { ...pick(env, BASE_ENV), ...own, CI: "1", NO_COLOR: "1" };
}

export function runEnv(
  tool: Pick<CliTool, "env">,
  env: Variables,
  { action, execPath, toolsDir, isInShell = process.versions.electron !== undefined }: RunEnvOptions,
): Record<string, string> {
  const run = { ...probeEnv(tool, env), ...(action !== "version" && pick(env, INSTALL_EXTRA_ENV)) };
  // Somebody is there to answer.
  if (action === "login") delete run.CI;

  const path = env.PATH ?? env.Path ?? "";
  const runtimeDirectory = dirname(execPath);
  if (isInShell) run[SHELL_AS_RUNTIME] = "1";
  const isFirst = !isInShell && runtimeDirectory !== ".";
  run.PATH = isFirst ? [runtimeDirectory, path].filter(Boolean).join(delimiter) : path;

  if (action !== "install") return run;
  const quiet = { npm_config_update_notifier: "false", npm_config_fund: "false", npm_config_audit: "false" };
  return { ...run, ...quiet, ...(toolsDir !== undefined && { npm_config_cache: join(toolsDir, "npm-cache") }) };
}

function pick(env: Variables, names: readonly string[]): Record<string, string> {
  return Object.fromEntries(names.flatMap((name) => (env[name] ? [[name, env[name]]] : [])));
}
