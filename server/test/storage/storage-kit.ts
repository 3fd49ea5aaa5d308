/*
 * Gives the storage tests a small contacts collection and short ways to write and read its records
 * and the blobs, inside the server's process instead of over HTTP. Records go through the shared
 * storage feature, which is opened anew at each call, so no handle outlives a restart or a move.
 */
import type { Actor as DataActor, DataRecord } from "@plenvaro/data";
import { defineFeature } from "../../src/assembly/feature.ts";
import { storage } from "../../src/storage/feature.ts";
import type { Caller, InProcessServer } from "../../src/testing/index.ts";

export const crm = defineFeature({
  name: "test-crm",
  collections: [
    {
      name: "contacts",
      domain: "crm",
      fields: { company: { sensitivity: "public" }, email: { sensitivity: "internal", personal: true } },
    },
  ],
});

export function blobsOf(server: InProcessServer, { workspace_id }: Caller = server.owner) {
  return server.inside.brands.forWorkspace(workspace_id).blobs;
}

/**
 * Gives undefined when there is no blob under the key.
 */
export async function textOfBlob(server: InProcessServer, key: string, who?: Caller): Promise<string | undefined> {
  const bytes = (await blobsOf(server, who).get(key))?.bytes;
  return bytes && Buffer.from(bytes).toString();
}

export async function addContact(server: InProcessServer, id: string, who: Caller = server.owner): Promise<void> {
  const fields = { id, company: "Hofer", email: `${id}@example.com` };
  const backends = await server.inside.shared(storage).open();
  await backends.write(async ({ records }) => (await records()).create("contacts", fields, clerkOf(who)));
}

export async function contactsOf(server: InProcessServer, who: Caller = server.owner): Promise<DataRecord[]> {
  const backends = await server.inside.shared(storage).open();
  return backends.read(async ({ records }) => (await records()).list("contacts", clerkOf(who)));
}

/**
 * Takes the ids from the caller, so a record belongs to that caller's workspace, and grants
 * reading and writing in the domain of the contacts collection.
 */
function clerkOf({ workspace_id, person_id, assignment_id }: Caller): DataActor {
  const grant = { domain: "crm", ops: ["read", "write"], range: "workspace", max_sensitivity: "restricted" } as const;
  return { workspace_id, person_id, assignment_id, ranges: [], grants: [grant] };
}
