import { basename, join } from "node:path";
import type { Feature, RemoteStore } from "../../assembly/feature.ts";
import type { Server } from "../../assembly/server.ts";
import { filesOf } from "../directory/classes.ts";
import { makeStaging, stampOf } from "../directory/layout.ts";
import { move } from "../directory/swap.ts";
import { REPLACED_DIRECTORY } from "../files.ts";
import { mergeStores } from "./merge-brand.ts";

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
 * An import writes only files. Where the store that is in use lies elsewhere, the brand's rows go on from its file to
 * there, and a copy of what was there is kept. It can be repeated.
 */
export async function forwardImported(server: Server, workspace_id: string, arrived: readonly string[]): Promise<void> {
  const { directory: dataDir, clock } = server;
  for (const [name, { elsewhere, migrations = [], brandRows: rules }] of filesOf(server.features)) {
    if (!elsewhere || !arrived.includes(name)) continue;
    using fetched = makeStaging(dataDir);
    if (!(await elsewhere.fetchInto(join(fetched.path, name), server))) continue;
    using merged = makeStaging(dataDir);
    const stores = [{ name, migrations, rules }];
    mergeStores({ dataDir: fetched.path, workspace_id, staged: dataDir, into: merged.path, stores });
    const kept = join(dataDir, REPLACED_DIRECTORY, `${stampOf(clock.now())}-${basename(fetched.path)}`);
    move(join(fetched.path, name), join(kept, name));
    await elsewhere.replaceWith(join(merged.path, name), server);
  }
}
