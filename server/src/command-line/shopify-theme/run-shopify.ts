import { CliArgumentError, killTree, startTool, type Variables } from "@plenvaro/core/command-line";
import type { CliInvocation } from "../private-install.ts";
import { eachLine } from "../running/lines.ts";
import { runTool } from "../running/run-tool.ts";
import { endOf, type ToolEnd } from "../running/tool-end.ts";
import { SHOPIFY_CLI } from "../tools.ts";
import { ShopifyThemeError } from "./theme-error.ts";

export interface ShopifyRun {
  /** 0 on success. */
  code: number;
  stdout: string;
  stderr: string;
}

export interface ShopifyRunOptions {
  cwd: string;
  env: Variables;
  timeoutMs: number;
}

export type RunShopify = (args: readonly string[], options: ShopifyRunOptions) => Promise<ShopifyRun>;

export interface StreamingRun {
  onLine(callback: (line: string) => void): void;
  /** Ends the tool with all that it has started. */
  stop(): void;
  /** The exit code; -1 when the tool couldn't be started. */
  done: Promise<number>;
}

/** What people run to install the tool themselves. */
export const THEME_CLI_INSTALL = `npm install -g ${SHOPIFY_CLI.npm}@latest`;
const MAX_OUTPUT = 16 * 1024 * 1024;
const STOP_GRACE_MS = 5_000;

/** The command on the server's PATH. */
export const SYSTEM_CLI = (): CliInvocation => ({ command: SHOPIFY_CLI.bin, prefix: [] });

/** A run that fails is an answer too: its output says why. */
export function defaultRun(cli: () => CliInvocation = SYSTEM_CLI): RunShopify {
  return async (args, options) => {
    const { command, prefix } = cli();
    const { end, stdout, stderr } = await runTool(command, [...prefix, ...args], {
      ...options,
      maxBytes: MAX_OUTPUT,
    }).catch((error: unknown) => {
      if (!(error instanceof CliArgumentError)) throw error;
      throw new ShopifyThemeError("invalid_input", error.message, {}, { cause: error });
    });
    if (end.how === "missing") {
      throw new ShopifyThemeError("cli_missing", "这台机器上没有 Shopify CLI", { install_command: THEME_CLI_INSTALL });
    }
    if (end.how === "timeout") throw new ShopifyThemeError("timeout", "Shopify CLI 跑太久了，已经掐掉");
    return { code: end.how === "exited" ? end.code : 1, stdout, stderr };
  };
}

/** For commands that go on until they are stopped. */
export function defaultSpawn(
  cli: () => CliInvocation = SYSTEM_CLI,
): (args: readonly string[], options: Pick<ShopifyRunOptions, "cwd" | "env">) => StreamingRun {
  return (args, options) => {
    const { command, prefix } = cli();
    const child = startTool(command, [...prefix, ...args], { ...options, stdio: ["ignore", "pipe", "pipe"] });
    const callbacks: ((line: string) => void)[] = [];
    eachLine(child, (line) => {
      for (const callback of callbacks) callback(line);
    });
    const overdue = new AbortController();
    let grace: NodeJS.Timeout | undefined;
    let hasEnded = false;
    const codeOf = (end: ToolEnd): number => {
      if (end.how === "missing") return -1;
      // One that somebody else has ended has no exit code, and yet it failed.
      return end.how === "exited" ? end.code : grace ? 0 : 1;
    };
    const done = endOf(child, { signal: overdue.signal })
      .then(codeOf, () => -1)
      .finally(() => {
        hasEnded = true;
        clearTimeout(grace);
      });
    return {
      onLine: (callback) => void callbacks.push(callback),
      stop() {
        if (hasEnded) return;
        killTree(child);
        grace ??= setTimeout(() => overdue.abort(), STOP_GRACE_MS);
      },
      done,
    };
  };
}
