/*
 * Mounts a provider in a fresh context for one test and disposes of it afterwards. The environment
 * comes from the given layers, and log lines and change events are gathered in arrays for the test
 * to read.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { TestContext } from "node:test";
import { format } from "node:util";
import { createLaunchEnvironmentSnapshot, type LaunchEnvironmentLayer } from "@quorvane-ai/kiv-launch-environment";
import { Context } from "@quorvane-ai/trellon";
import { LocalCredentialProvider } from "../src/index.ts";

export async function scratchFile(t: TestContext): Promise<string> {
  const directory = await mkdtemp(join(tmpdir(), "kiv-credentials-"));
  t.after(() => rm(directory, { recursive: true, force: true }));
  // `home` isn't created, so the first write to this path has to make the folder as well.
  return join(directory, "home", "credentials.yml");
}

export interface Mounted {
  readonly credentials: LocalCredentialProvider;
  readonly root: Context;
  /** The names of what was announced, in order. */
  readonly announced: string[];
  readonly log: string[];
}

export async function mount(
  t: TestContext,
  filename: string,
  { watch = false, layers = [] }: { watch?: boolean; layers?: LaunchEnvironmentLayer[] } = {},
): Promise<Mounted> {
  const root = new Context();
  const log: string[] = [];
  const record = (message: unknown, ...values: unknown[]): void => void log.push(format(message, ...values));
  // Set before the plugin is mounted, so that what the first reading logs, such as a migration, is
  // kept too.
  root.logger = { debug: record, info: record, warn: record, error: record };
  root.provide("launchEnvironment", createLaunchEnvironmentSnapshot(layers));
  const announced: string[] = [];
  root.on("credentials/changed", (ref) => void announced.push(ref));
  root.on("credentials/record-changed", (key) => void announced.push(key));
  t.after(() => root.fiber.dispose());
  // Rejects when the first reading fails; tests of a failing start rely on that.
  await root.plugin(LocalCredentialProvider, { filename, watch, debounceMs: 20 });
  return { root, credentials: root.credentials as LocalCredentialProvider, announced, log };
}
