import LocalSubprocessRuntime from "@quorvane-ai/kiv-subprocess-local";
import type { SubprocessSpec } from "@quorvane-ai/kiv-subprocess";
import { Context } from "@quorvane-ai/trellon";
import { spawnSync } from "node:child_process";
import { tmpdir } from "node:os";
import type { TestContext } from "node:test";

/** The service in a tree of its own, which ends with the test. Its warnings are kept. */
export async function startRuntime(t: TestContext): Promise<{ root: Context; warnings: unknown[] }> {
  const root = new Context();
  const warnings: unknown[] = [];
  root.logger = { ...root.logger, warn: (message) => void warnings.push(message) };
  t.after(() => root.fiber.dispose());
  await root.plugin(LocalSubprocessRuntime);
  return { root, warnings };
}

/** A script whose output is collected. */
export function bash(script: string, changes: Partial<SubprocessSpec> = {}): SubprocessSpec {
  const collected = { maxBytes: 1_000_000 };
  return {
    argv: ["bash", "-c", script],
    cwd: tmpdir(),
    graceMs: 10_000,
    stdio: { stdin: "ignore", stdout: collected, stderr: collected },
    ...changes,
  };
}

/** Not so for a process that has ended and only waits to be collected. */
export function isRunning(pid: number): boolean {
  const { stdout } = spawnSync("ps", ["-o", "stat=", "-p", String(pid)], { encoding: "utf8" });
  return /^[^Z]/.test(stdout.trim());
}
