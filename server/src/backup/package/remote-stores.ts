import { existsSync } from "node:fs";
import { basename, join } from "node:path";
import type { Feature, RemoteStore } from "../../assembly/feature.ts";
import type { Server } from "../../assembly/server.ts";
import { readImported } from "../after-import.ts";
import { filesOf } from "../directory/classes.ts";
import { makeStaging, stampOf } from "../directory/layout.ts";
import { move } from "../directory/swap.ts";
import { REPLACED_DIRECTORY } from "../files.ts";
import { vacuumInto } from "../stores/store-copy.ts";
import { mergeStore } from "./merge-brand.ts";

/** By name, the files into which the stores that lie elsewhere were written. */
export function fetchStores(server: Server, directory: string): Promise<Map<string, string>> {
  return fetchEach(server.features, directory, (store, path) => store.fetchInto(path, server));
}

export async function fetchEach(
  features: readonly Pick<Feature, "files">[],
  directory: string,
  fetch: (store: RemoteStore, path: string, name: string) => Promise<boolean>,
): Promise<Map<string, string>> {
  const fetched = new Map<string, string>();
  for (const [name, { elsewhere }] of filesOf(features)) {
    if (elsewhere && (await fetch(elsewhere, join(directory, name), name))) fetched.set(name, join(directory, name));
  }
  return fetched;
}

/**
 * An import writes only files. Where the store in use lies elsewhere, the imported brands' rows go on from their file to
 * there, and a copy of what was there is kept. The file goes last: left in place, it would get into a package that
 * fetches nothing, and from there over newer rows.
 */
export async function forwardImported(server: Server): Promise<void> {
  const { directory: dataDir, clock } = server;
  const { brands, files } = readImported(dataDir);
  for (const [name, { elsewhere, migrations = [], brandRows: rules }] of filesOf(server.features)) {
    if (!elsewhere || !files.includes(name) || !existsSync(join(dataDir, name))) continue;
    using merged = makeStaging(dataDir);
    const path = join(merged.path, name);
    if (!(await elsewhere.fetchInto(path, server))) continue;
    const kept = join(dataDir, REPLACED_DIRECTORY, `${stampOf(clock.now())}-${basename(merged.path)}`);
    vacuumInto(path, join(kept, name));
    for (const workspace_id of brands) mergeStore(merged.path, dataDir, { name, migrations, rules }, workspace_id);
    await elsewhere.replaceWith(path, server);
    move(join(dataDir, name), join(kept, "imported", name));
  }
}
