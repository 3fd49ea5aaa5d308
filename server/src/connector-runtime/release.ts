/*
 * Finds the connector release to install: a directory named in the environment wins, else a script
 * packs a new one in a child process.
 */
import { rm } from "node:fs/promises";
import { join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { type ConnectorRelease, readRelease, type RuntimeLayout } from "@plenvaro/connect-adapter/runtime";
import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { childEnv } from "@quorvane-ai/kiv-subprocess";
import type { Environment } from "../assembly/server.ts";

const PACKING_MS = 120_000;

/** The packages to install: those that came with this server, else packed from the sources that lie beside it. */
export async function connectorRelease(env: Environment, { root }: RuntimeLayout): Promise<ConnectorRelease> {
  const given = env.PLENVARO_CONNECT_RELEASE?.trim();
  if (given) return readRelease(resolve(given));
  const directory = join(root, ".release");
  // Files of an earlier packing would otherwise mix with the new ones. With force, a directory
  // that does not exist is no error.
  await rm(directory, { recursive: true, force: true });
  const script = fileURLToPath(import.meta.resolve("@plenvaro/connect-runtime/pack"));
  // A failing exit or a run past two minutes rejects here, so a half-packed directory is never
  // read.
  await promisify(execFile)(process.execPath, [script, directory], {
    env: childEnv(),
    timeout: PACKING_MS,
    windowsHide: true,
  });
  return readRelease(directory);
}
