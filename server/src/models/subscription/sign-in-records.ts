import { type CredentialRecord, SUBSCRIPTION_CHAT_PROVIDER, type SubscriptionRecords } from "@plenvaro/kiv-adapter";
import { isJsonObject } from "@quorvane-ai/kiv-util-values";
import type { Secrets } from "../../secrets/secret-store.ts";

const RECORD_FIELD = "record";
const SECRET_PREFIX = `subscription:${SUBSCRIPTION_CHAT_PROVIDER}/`;

function subscriptionSecretId(person_id: string): string {
  return SECRET_PREFIX + person_id;
}

export function peopleWithRecords(secrets: Secrets): string[] {
  const ids = secrets.available ? secrets.list().map(({ connection_id }) => connection_id) : [];
  return ids.filter((id) => id.startsWith(SECRET_PREFIX)).map((id) => id.slice(SECRET_PREFIX.length));
}

/** One person's sign-in, sealed in the secret store. Nobody else's can be reached through it. */
export function recordsFor(secrets: Secrets, person_id: string, enabled: () => boolean): SubscriptionRecords {
  const id = subscriptionSecretId(person_id);
  const read = (provider: string): CredentialRecord | undefined =>
    provider === SUBSCRIPTION_CHAT_PROVIDER && secrets.available ? parsed(secrets.get(id)?.[RECORD_FIELD]) : undefined;

  // A refresh token is good once, and a refresh that is under way must not undo a sign-out.
  let lastChange: Promise<unknown> = Promise.resolve();
  const inTurn = <Result>(change: () => Result | Promise<Result>): Promise<Result> => {
    const result = lastChange.then(change);
    // Its caller hears of a failure.
    lastChange = result.catch(() => undefined);
    return result;
  };

  return {
    enabled,
    read,
    list: () => (read(SUBSCRIPTION_CHAT_PROVIDER) ? [SUBSCRIPTION_CHAT_PROVIDER] : []),
    modify: (provider, mutate) =>
      inTurn(async () => {
        const changed = await mutate(read(provider));
        if (changed) secrets.put(id, { [RECORD_FIELD]: JSON.stringify(changed) });
        return read(provider);
      }),
    remove: () => inTurn(() => void secrets.remove(id)),
  };
}

function parsed(text: string | undefined): CredentialRecord | undefined {
  try {
    const record: unknown = JSON.parse(text ?? "");
    return isJsonObject(record) && record.payload !== undefined
      ? { kind: "grant", payload: record.payload }
      : undefined;
  } catch {
    // It counts as none, so that a new sign-in can replace it.
    return undefined;
  }
}
