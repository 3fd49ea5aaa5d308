/*
 * Gives a brand its own part of the shared secret store by putting a prefix before each id and
 * taking it off again in the records returned.
 */
import type { SecretRecord, Secrets } from "./secret-store.ts";

/** One brand's credentials, under the ids that its features chose. */
export type BrandSecrets = Secrets;

export function brandSecrets(secrets: Secrets, workspace_id: string): BrandSecrets {
  // For workspace "b1" the id "mail" is stored as "ws:b1/mail". The slash ends the workspace's id,
  // so the listing for "b1" leaves out "ws:b10/mail".
  const prefix = `ws:${workspace_id}/`;
  const own = (record: SecretRecord): SecretRecord => ({
    ...record,
    connection_id: record.connection_id.slice(prefix.length),
  });
  return {
    available: secrets.available,
    put: (id, fields) => own(secrets.put(prefix + id, fields)),
    get: (id) => secrets.get(prefix + id),
    record(id) {
      const record = secrets.record(prefix + id);
      return record && own(record);
    },
    list: () =>
      secrets
        .list()
        .filter(({ connection_id }) => connection_id.startsWith(prefix))
        .map(own),
    remove: (id) => secrets.remove(prefix + id),
  };
}
