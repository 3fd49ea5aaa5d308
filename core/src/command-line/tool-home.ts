import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Variables } from "./spawn-spec.ts";

/** In the home of a tool whose self-update was switched off. */
export const AUTOUPGRADE_OFF_MARKER = ".autoupgrade-off";
const TIMEOUT_MS = 60_000;

/** Has a tool keep its login, settings and caches in a home of its own. */
export function cliSessionEnv(home: string): Record<string, string> {
  return {
    HOME: home,
    APPDATA: join(home, "AppData", "Roaming"),
    LOCALAPPDATA: join(home, "AppData", "Local"),
    XDG_CONFIG_HOME: join(home, ".config"),
    XDG_CACHE_HOME: join(home, ".cache"),
    XDG_DATA_HOME: join(home, ".local", "share"),
    XDG_STATE_HOME: join(home, ".local", "state"),
  };
}

export interface AutoUpgradeSwitch {
  /** Of the tool's own command that turns its self-update off. */
  config_args: readonly string[];
  env?: Variables;
}

export interface AutoUpgradeInput {
  spec: { autoupgrade_off?: AutoUpgradeSwitch };
  home?: string | undefined;
  env: Variables;
  run: (
    args: readonly string[],
    options: { cwd: string; env: Variables; timeoutMs: number },
  ) => Promise<{ code: number | null }>;
  timeoutMs?: number;
}

/** Switches a tool's self-update off, once for each home. A failure is tried again the next time. */
export async function ensureCliAutoUpgradeOff({
  spec: { autoupgrade_off: off },
  home,
  env,
  run,
  timeoutMs = TIMEOUT_MS,
}: AutoUpgradeInput): Promise<"skipped" | "already" | "off" | "failed"> {
  if (!off || !home) return "skipped";
  const marker = join(home, AUTOUPGRADE_OFF_MARKER);
  if (existsSync(marker)) return "already";
  try {
    mkdirSync(home, { recursive: true });
    const toolEnv = { ...env, ...off.env, ...cliSessionEnv(home) };
    const { code } = await run(off.config_args, { cwd: home, env: toolEnv, timeoutMs });
    if (code !== 0) return "failed";
    writeFileSync(marker, `${new Date().toISOString()}\n`);
    return "off";
  } catch {
    // The tool works with its self-update on, too.
    return "failed";
  }
}
