/*
 * Shared helpers for the backup tests: they start a server that has the sample feature, act on it
 * as a person, and describe or read its data directory once it is stopped.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { BackupAnswer } from "@plenvaro/api";
import type { ApprovalItem } from "@plenvaro/contracts";
import { systemClock } from "@plenvaro/core";
import { FEATURES } from "@plenvaro/server";
import {
  dataOf,
  sample,
  startTestServer,
  type Client,
  type InProcessServer,
  type Scope,
} from "@plenvaro/server/testing";
import { walk, type DataDirectory } from "../../src/backup/index.ts";

export const KEY = { PLENVARO_SECRETS_KEY: "ab".repeat(32) };

/**
 * The caller's `env` is spread last, so a test can replace the key or the data directory.
 */
export const startSample = (scope: Scope, env = {}) =>
  startTestServer(scope, { features: [sample], env: { ...KEY, ...env } });

/**
 * Lists the same sample feature that `startSample` adds, so an import made without a server knows
 * the files that such a server writes.
 */
export const directoryAt = (dataDir: string): DataDirectory => ({
  dataDir,
  features: [...FEATURES, sample],
  env: {},
  clock: systemClock,
});

export const brandOf = (server: InProcessServer, { workspace_id }: { workspace_id: string }) =>
  server.inside.brands.forWorkspace(workspace_id);

export async function propose(person: Client, text: string): Promise<string> {
  return (await dataOf(person.post<ApprovalItem>("/v1/sample/drafts", { text }))).id;
}

export const backUp = (person: Client, body = {}) => dataOf(person.post<BackupAnswer>("/v1/backup/export", body));

/** Of a directory on which no server runs. */
export async function contentsOf(directory: string): Promise<Map<string, Buffer>> {
  const entries = await Array.fromAsync(walk(directory, ""));
  // Keyed by relative path, so that two states of a directory can be compared whole.
  return new Map(entries.map(({ rel }) => [rel, readFileSync(join(directory, rel))]));
}
