import {
  type CredentialKey,
  credentialKey,
  credentialKeyId,
  credentialKeyScope,
  type CredentialProvider,
  type CredentialRecord,
  isCredentialKeySegment,
} from "@quorvane-ai/kiv-credentials";
import { LlmError } from "@quorvane-ai/kiv-llm";
import type { Credential, CredentialStore } from "@quorvane-ai/kiv-llm-client";
import { isJsonObject } from "@quorvane-ai/kiv-util-values";
import type { Context } from "@quorvane-ai/trellon";

const SCOPE = "llm-omni";

/** The record in which a provider's sign-in is kept. */
export function recordKeyFor(providerId: string): CredentialKey {
  return credentialKey(SCOPE, providerId);
}

/** The credentials service, for those who have something to store. */
export function writableStore(ctx: Context): CredentialProvider {
  const credentials = ctx.get("credentials");
  if (credentials !== undefined) return credentials;
  throw new LlmError(
    "llm-omni: this composition mounts no credentials service, so there is nowhere to store the credential a sign-in produces; mount one (kiv-credentials-local) to sign in",
    "NO_CREDENTIAL_STORE",
  );
}

/** The records of the credentials service as the client reads and writes them. Without the service there are none. */
export function credentialStore(ctx: Context): CredentialStore {
  return {
    async read(providerId) {
      // A route may have any name, but then nobody can have signed in to it.
      if (!isCredentialKeySegment(providerId)) return undefined;
      return credentialIn(await ctx.get("credentials")?.readRecord(recordKeyFor(providerId)));
    },
    async list() {
      const records = (await ctx.get("credentials")?.listRecords()) ?? [];
      return records
        .filter(({ key }) => credentialKeyScope(key) === SCOPE)
        .map(({ key, kind }) => ({ providerId: credentialKeyId(key), type: kind === "grant" ? "oauth" : "api_key" }));
    },
    async modify(providerId, change) {
      const record = await writableStore(ctx).modifyRecord(recordKeyFor(providerId), async (current) => {
        const changed = await change(credentialIn(current));
        return changed && recordOf(changed);
      });
      return credentialIn(record);
    },
    delete: async (providerId) => writableStore(ctx).deleteRecord(recordKeyFor(providerId)),
  };
}

function recordOf(credential: Credential): CredentialRecord {
  if (credential.type === "oauth") {
    const { access, refresh, expires } = credential;
    return { kind: "grant", payload: { access, refresh, expires } };
  }
  const { key, env } = credential;
  return { kind: "api-key", ...(key !== undefined && { key }), ...(env !== undefined && { env }) };
}

/** A grant that somebody's edit has spoiled counts as none: a new sign-in replaces it. */
function credentialIn(record: CredentialRecord | undefined): Credential | undefined {
  if (record?.kind === "api-key") return { type: "api_key", key: record.key, env: record.env };
  if (!isJsonObject(record?.payload)) return undefined;
  const { access, refresh, expires } = record.payload;
  const isWhole = typeof access === "string" && typeof refresh === "string" && typeof expires === "number";
  return isWhole ? { type: "oauth", access, refresh, expires } : undefined;
}
