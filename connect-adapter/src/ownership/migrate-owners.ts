import { readdirSync } from "node:fs";
import { join } from "node:path";
import { type JsonFile, readTextFile } from "@plenvaro/core";
import { recordOf, recordsOf } from "@plenvaro/contracts/lenient";
import { ConnectionOwners, type OwnersState } from "./connection-owners.ts";
import { ADAPTER_STATE_FILE } from "./files.ts";

/** Holds a directory for each brand but the one that the first start made, whose files lie beside it. */
const BRAND_DIR = "brands";

interface BrandSource {
  workspace_id: string;
  stateFile: string;
}

interface RecordedConnection {
  connection_id: string;
  workspace_id: string;
}

export interface Migrated {
  claimed: number;
  conflicts: number;
  skipped: number;
}

/** Opens the owners of a server whose files lie in `dbDir`. `startup` is the brand that its first start made. */
export function openConnectOwners(
  file: JsonFile<OwnersState>,
  { dbDir, startup, now }: { dbDir: string; startup: string; now: string },
): ConnectionOwners {
  const owners = new ConnectionOwners(file);
  migrateConnectionOwners(owners, { brands: brandStateSources(dbDir, startup), startup, now });
  return owners;
}

export function brandStateSources(dbDir: string, startup: string): BrandSource[] {
  const brandsDir = join(dbDir, BRAND_DIR);
  const others = directoriesIn(brandsDir).filter((name) => name !== startup);
  return [
    { workspace_id: startup, stateFile: join(dbDir, ADAPTER_STATE_FILE) },
    ...others.map((name) => ({ workspace_id: name, stateFile: join(brandsDir, name, ADAPTER_STATE_FILE) })),
  ];
}

/** A file that is missing or can't be read records nothing: the brand's own store sets a damaged one aside. */
function recordedConnections({ workspace_id, stateFile }: BrandSource): RecordedConnection[] {
  try {
    const { connections } = recordOf(JSON.parse(readTextFile(stateFile) ?? "{}"));
    return recordsOf(connections).flatMap(({ connection_id, workspace_id: own }) =>
      typeof connection_id === "string"
        ? [{ connection_id, workspace_id: typeof own === "string" ? own : workspace_id }]
        : [],
    );
  } catch {
    return [];
  }
}

/** Shares out the connections from before they had owners. Those that have one are left alone, so it may run again. */
export function migrateConnectionOwners(
  owners: ConnectionOwners,
  { brands, startup, now }: { brands: readonly BrandSource[]; startup: string; now: string },
): Migrated {
  const recorded = Map.groupBy(brands.flatMap(recordedConnections), ({ connection_id }) => connection_id);
  const result = { claimed: 0, conflicts: 0, skipped: 0 };
  for (const connection_id of [...recorded.keys()].toSorted()) {
    if (owners.ownerOf(connection_id) !== undefined) {
      result.skipped += 1;
      continue;
    }
    const claimants = [...new Set(recorded.get(connection_id)?.map(({ workspace_id }) => workspace_id))].toSorted();
    const keeper = claimants.includes(startup) ? startup : claimants[0];
    if (keeper === undefined) continue;
    owners.claim({ connection_id, workspace_id: keeper, via: "migrated", since: now });
    result.claimed += 1;
    for (const moved_from of claimants) {
      if (moved_from === keeper) continue;
      if (owners.addConflict({ connection_id, kept_by: keeper, moved_from, at: now })) result.conflicts += 1;
    }
  }
  return result;
}

function directoriesIn(path: string): string[] {
  try {
    return readdirSync(path, { withFileTypes: true }).flatMap((entry) => (entry.isDirectory() ? entry.name : []));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return [];
    throw error;
  }
}
