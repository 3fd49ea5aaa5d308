import type { Credential, CredentialStore } from "@quorvane-ai/kiv-llm-client";
import { isJsonObject, type JsonValue } from "@quorvane-ai/kiv-util-values";

export const SUBSCRIPTION_RECORD_SCOPE = "llm-omni";

/** A record as the harness's credentials service keeps it. */
export type CredentialRecord =
  | { readonly kind: "api-key"; readonly key?: string; readonly env?: Readonly<Record<string, string>> }
  | { readonly kind: "grant"; readonly payload: JsonValue };

/** The records of one person. A key is a scope and an id with a slash between them. */
export interface CredentialRecords {
  readRecord(key: string): Promise<CredentialRecord | undefined>;
  listRecords(): Promise<{ readonly key: string; readonly kind: CredentialRecord["kind"] }[]>;
  /**
   * Stores what `mutate` makes of the record, and answers what is stored then. When `mutate` answers nothing, the
   * record stays. No other change of the record, nor its deletion, may come between: a refresh token is good once.
   */
  modifyRecord(
    key: string,
    mutate: (current: CredentialRecord | undefined) => Promise<CredentialRecord | undefined>,
  ): Promise<CredentialRecord | undefined>;
  deleteRecord(key: string): Promise<void>;
}

const KEY_PREFIX = `${SUBSCRIPTION_RECORD_SCOPE}/`;

/** Makes the model client keep its credentials in a person's records. */
export function piCredentialStore(records: CredentialRecords): CredentialStore {
  return {
    read: async (providerId) => credentialOf(await records.readRecord(KEY_PREFIX + providerId)),

    list: async () =>
      (await records.listRecords())
        .filter(({ key }) => key.startsWith(KEY_PREFIX))
        .map(({ key, kind }) => ({
          providerId: key.slice(KEY_PREFIX.length),
          type: kind === "api-key" ? "api_key" : "oauth",
        })),

    async modify(providerId, change) {
      const stored = await records.modifyRecord(KEY_PREFIX + providerId, async (current) => {
        const changed = await change(credentialOf(current));
        return changed && recordOf(changed);
      });
      return credentialOf(stored);
    },

    delete: (providerId) => records.deleteRecord(KEY_PREFIX + providerId),
  };
}

function recordOf(credential: Credential): CredentialRecord {
  if (credential.type === "oauth") return { kind: "grant", payload: structuredClone(credential) };
  return { kind: "api-key", ...keyMembers(credential) };
}

/** A grant that the client didn't write counts as none, so that a new sign-in can replace it. */
function credentialOf(record: CredentialRecord | undefined): Credential | undefined {
  if (record?.kind === "api-key") return { type: "api_key", ...keyMembers(record) };
  if (!isJsonObject(record?.payload)) return undefined;
  const { access, refresh, expires } = record.payload;
  const isGrant = typeof access === "string" && typeof refresh === "string" && typeof expires === "number";
  return isGrant ? { ...record.payload, type: "oauth", access, refresh, expires } : undefined;
}

function keyMembers({ key, env }: { key?: string; env?: Readonly<Record<string, string>> }) {
  return { ...(key !== undefined && { key }), ...(env !== undefined && { env: { ...env } }) };
}
