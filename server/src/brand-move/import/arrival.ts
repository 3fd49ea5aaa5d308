import { existsSync, readFileSync, renameSync } from "node:fs";
import { join } from "node:path";
import { writeJsonFile } from "@plenvaro/core";
import { OWNER_ROLE_ID } from "@plenvaro/roles";
import type { Brand } from "../../assembly/brand.ts";
import type { Report, Server } from "../../assembly/server.ts";
import {
  blobDirOf,
  filesOf,
  isBrandClass,
  makeStaging,
  mergeBrand,
  placeOf,
  swapIn,
  topLevelOf,
} from "../../backup/index.ts";
import type { DataDirectory } from "../../backup/index.ts";
import type { CredentialRecord } from "../container/sealed-secrets.ts";
import { ARRIVAL_DIRECTORY, ARRIVING_SECRETS_ID } from "../files.ts";
import { bringMedia } from "./media.ts";

export const RECORDS = "records";
export const MEDIA = "media";
const NOTE = "arrival.json";

interface Arrival {
  workspace_id: string;
  importer_id: string;
}

/** The credentials wait in the secret store, so that they never lie open and a new key reaches them too. */
export function announceArrival(
  server: Server,
  directory: string,
  arrival: Arrival,
  credentials: CredentialRecord[],
): void {
  if (credentials.length > 0) server.secrets.put(ARRIVING_SECRETS_ID, { records: JSON.stringify(credentials) });
  else server.secrets.remove(ARRIVING_SECRETS_ID);
  writeJsonFile(join(directory, NOTE), arrival);
}

function arrivalIn(dataDir: string): Arrival {
  return JSON.parse(readFileSync(join(dataDir, ARRIVAL_DIRECTORY, NOTE), "utf8")) as Arrival;
}

/** Before any store opens: puts the brand's records in place, all or none. After a kill it begins anew. */
export async function admitRecords({ dataDir, features, env, clock }: DataDirectory, report: Report): Promise<void> {
  const staged = join(dataDir, ARRIVAL_DIRECTORY, RECORDS);
  if (!existsSync(staged)) return;
  const files = filesOf(features);
  using merged = makeStaging(dataDir);
  let names: string[];
  let workspace_id: string;
  try {
    ({ workspace_id } = arrivalIn(dataDir));
    names = await mergeBrand({ dataDir, files, workspace_id, staged, into: merged.path });
  } catch (error) {
    report("the brand was not imported, and the data is as it was", error);
    return discard(dataDir, ARRIVAL_DIRECTORY);
  }
  // Of a brand that is replaced, nothing stays but its media: a newer store would not fit the older ones.
  const place = placeOf(dataDir, workspace_id);
  const former = topLevelOf(join(dataDir, place), files)
    .filter(({ entryClass }) => isBrandClass(entryClass) && entryClass !== "brand-media-dir")
    .map(({ name }) => place + name);
  const swap = { from: merged.path, names: [...new Set([...names, ...former])], brands: [workspace_id] };
  await swapIn(dataDir, { ...swap, blobDir: blobDirOf(env, dataDir) }, clock);
  discard(dataDir, join(ARRIVAL_DIRECTORY, RECORDS));
}

/** Once the server is built: what goes through the brand's own stores. It can be repeated. */
export async function welcomeBrand(brand: Brand): Promise<void> {
  const { server } = brand;
  const { workspace_id, importer_id } = arrivalIn(server.directory);
  if (workspace_id !== brand.id) return;
  const credentials = JSON.parse(server.secrets.get(ARRIVING_SECRETS_ID)?.records ?? "[]") as CredentialRecord[];
  for (const { id, fields } of credentials) if (Object.keys(fields).length > 0) brand.secrets.put(id, fields);
  makeOwner(server, workspace_id, importer_id);
  await bringMedia(brand, join(server.directory, ARRIVAL_DIRECTORY, MEDIA));
  server.secrets.remove(ARRIVING_SECRETS_ID);
  discard(server.directory, ARRIVAL_DIRECTORY);
}

/** Whoever brought the brand can get into it, whoever owned it before. */
function makeOwner({ identity, roles }: Server, workspace_id: string, person_id: string): void {
  const { org_id } = identity.requireWorkspace(workspace_id);
  if (org_id && identity.getOrganization(org_id)) identity.addOrganizationMember({ org_id, person_id });
  if (!identity.activeMembership(workspace_id, person_id)) {
    identity.addMember({ workspace_id, person_id, role: "owner", ranges: [] });
  }
  const grant = { workspace_id, role_id: OWNER_ROLE_ID };
  if (roles.assignments.listByPerson(person_id, grant).length > 0) return;
  roles.assignments.create({ ...grant, person_id, granted_by: person_id });
}

/** In one step: half of it would be taken for the whole at the next start. */
function discard(dataDir: string, name: string): void {
  using bin = makeStaging(dataDir);
  renameSync(join(dataDir, name), join(bin.path, "discarded"));
}
