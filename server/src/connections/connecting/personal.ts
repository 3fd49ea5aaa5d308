/*
 * Keeps two marks for a connection, who made it and whether it is personal, and uses a workspace's
 * port to list or remove one person's own connections. Removal starts from the same listing, so
 * both agree on what is personal. A failure in one workspace or at one connection doesn't stop the
 * rest.
 */
import type { ConnectionRow, ConnectionsPort } from "@plenvaro/api/routes/connections/connections";
import type { PersonalConnection } from "@plenvaro/api";
import type { JsonFile, JsonFileForm } from "@plenvaro/core";
import { z } from "zod";

const Marks = z.object({
  /** By connection: who made it. */
  owners: z.record(z.string(), z.string()),
  /** By connection: whether it is that person's own. */
  personal: z.record(z.string(), z.boolean()),
});

export const PERSONAL_FORM: JsonFileForm<z.infer<typeof Marks>> = {
  initial: { owners: {}, personal: {} },
  parse: (json) => Marks.parse(json),
};

/** Who made which connection. */
export interface ConnectionMakers {
  of(id: string): string | undefined;
  set(id: string, person_id: string): void;
  drop(id: string): void;
  personal(id: string): boolean | undefined;
  setPersonal(id: string, value: boolean): void;
}

export function createConnectionOwners(file: JsonFile<z.infer<typeof Marks>>): ConnectionMakers {
  // The own-property check keeps an id such as "constructor" from finding something inherited from
  // the object's prototype.
  const get = <Value>(marks: Record<string, Value>, id: string) => (Object.hasOwn(marks, id) ? marks[id] : undefined);
  return {
    of: (id) => get(file.read().owners, id),
    set(id, person_id) {
      const marks = file.read();
      // Writing just on a difference spares the file when the same owner is noted again, as
      // happens on later changes of the list.
      if (get(marks.owners, id) !== person_id) {
        file.write({ ...marks, owners: { ...marks.owners, [id]: person_id } });
      }
    },
    drop(id) {
      // Both marks go in one write, and an id with neither mark causes none.
      const { [id]: owner, ...owners } = file.read().owners;
      const { [id]: mark, ...personal } = file.read().personal;
      if (owner !== undefined || mark !== undefined) file.write({ owners, personal });
    },
    personal: (id) => get(file.read().personal, id),
    setPersonal(id, value) {
      const marks = file.read();
      // An absent mark is undefined, so a first false is written too and stays distinct from not
      // known.
      if (get(marks.personal, id) !== value) {
        file.write({ ...marks, personal: { ...marks.personal, [id]: value } });
      }
    },
  };
}

type PortOf = (
  workspace_id: string,
) => Promise<{ port: ConnectionsPort; isPersonal: (id: string, person: string) => boolean }>;

/** A workspace whose connections can't be listed counts as one without any. */
export async function personalConnectionsOf(
  portOf: PortOf,
  person_id: string,
  workspaces: readonly string[],
): Promise<PersonalConnection[]> {
  // The set keeps a workspace named twice from giving its connections twice. The workspaces are
  // asked at the same time, and the result keeps their order.
  const found = [...new Set(workspaces)].map(async (workspace_id) => {
    try {
      const { port, isPersonal } = await portOf(workspace_id);
      const rows = await port.list({ workspace_id, person_id });
      return rows
        .filter(({ id }) => isPersonal(id, person_id))
        .map((row) => ({ workspace_id, id: row.id, label: labelOf(row) }));
    } catch {
      return [];
    }
  });
  return (await Promise.all(found)).flat();
}

/** Gives how many were removed. One that can't be is left, and counts for none. */
export async function disconnectPersonal(
  portOf: PortOf,
  person_id: string,
  workspaces: readonly string[],
): Promise<number> {
  let removed = 0;
  for (const { workspace_id, id } of await personalConnectionsOf(portOf, person_id, workspaces)) {
    try {
      // The removals run one after another, and the count rises after a removal has succeeded.
      await (await portOf(workspace_id)).port.remove({ workspace_id, person_id }, id);
      removed += 1;
    } catch {
      // The person is told the number.
    }
  }
  return removed;
}

function labelOf({ identity, alias, service_label }: ConnectionRow): string {
  // An empty display name doesn't fall back to the alias: it gives the service label alone. With
  // the label "Shop", the name "North" becomes "Shop · North", while a name with "@" stands by
  // itself.
  const name = identity?.display_name ?? alias;
  if (name === "" || name === service_label) return service_label;
  return name.includes("@") ? name : `${service_label} · ${name}`;
}
