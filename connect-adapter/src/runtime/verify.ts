/*
 * Checks an installation by running a small script with Node inside its directory: the script
 * imports the runtime's packages from there, then prints `ok`.
 */
import { startTool } from "@plenvaro/core/command-line";
import { childEnv } from "@quorvane-ai/kiv-subprocess";
import { outputLines } from "./output-lines.ts";

const TIMEOUT_MS = 60_000;
const LOADED = ["@revev-lab/revev-connector", "@hono/node-server"];
/**
 * The imports are awaited in turn before `ok` is printed, so a package that can't be loaded ends
 * the script without that line.
 */
const SCRIPT = `${LOADED.map((name) => `await import(${JSON.stringify(name)}); `).join("")}console.log("ok");`;

/** Gives nothing when the runtime loads in an installed directory, else a line that says why it doesn't. */
export type Verify = (directory: string) => Promise<string | undefined>;

export function defaultVerify(node = process.execPath, start = startTool, env = childEnv()): Verify {
  return async (directory) => {
    const child = start(node, ["--input-type=module", "-e", SCRIPT], {
      cwd: directory,
      env,
      stdio: ["ignore", "pipe", "pipe"],
    });
    const { lines, exit } = await outputLines(child, AbortSignal.timeout(TIMEOUT_MS));
    // A failed child is explained by its last line of output, or by its exit code if it printed
    // nothing.
    return exit === 0 && lines.includes("ok") ? undefined : (lines.at(-1) ?? `exit ${exit}`);
  };
}
