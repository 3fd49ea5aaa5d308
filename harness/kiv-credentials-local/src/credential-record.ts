/*
 * Checks that an unknown value has the shape of an `api-key` or a `grant` record and throws at the
 * first fault. `assertRecord` builds one `refuse` function that carries the record's key and
 * place, and the helpers report through it, so their messages begin alike. Messages may name
 * members, variables and an unknown kind, but they leave out what `key`, `env` and `payload` hold.
 */
import { type CredentialRecord, isCredentialRefName } from "@quorvane-ai/kiv-credentials";
import { isPlainRecord } from "@quorvane-ai/trellon-volatile";

type Refuse = (problem: string, part?: string) => never;

/** Throws unless the value is a record that can be stored. `place` says in messages where it was read, if it was. */
export function assertRecord(value: unknown, key: string, place = ""): asserts value is CredentialRecord {
  const refuse: Refuse = (problem, part = "") => {
    throw new Error(`credentials-local: record "${key}"${part}${place} ${problem}`);
  };
  if (!isPlainRecord(value)) return refuse("must be a mapping");
  const { kind, ...members } = value;
  if (kind === "api-key") {
    assertMembers(members, ["key", "env"], refuse);
    const emptyKey = place === "" ? "has an empty key; omit the field instead" : "has a non-string or empty key";
    if (members.key !== undefined && !isSecret(members.key)) refuse(emptyKey);
    if (members.env !== undefined) assertVariables(members.env, refuse);
  } else if (kind === "grant") {
    assertMembers(members, ["payload"], refuse);
    // Only a payload without a value is refused here; `null` is a payload like any other.
    if (members.payload === undefined) refuse("has no payload");
    assertJsonValue(members.payload, (problem) => refuse(problem, " payload"));
  } else {
    refuse(kind === undefined ? "has no kind" : `has unknown kind ${JSON.stringify(kind)}`);
  }
}

function assertMembers(members: Record<string, unknown>, known: readonly string[], refuse: Refuse): void {
  const stray = Object.keys(members).find((member) => !known.includes(member));
  if (stray !== undefined) refuse(`has the member "${stray}", which its kind doesn't have`);
}

function assertVariables(env: unknown, refuse: Refuse): void {
  if (!isPlainRecord(env)) return refuse("has a non-mapping env");
  for (const [name, secret] of Object.entries(env)) {
    if (!isCredentialRefName(name)) refuse("has a name that no environment variable can have", " env");
    if (!isSecret(secret)) refuse("must be a non-empty string", ` env "${name}"`);
  }
}

function isSecret(value: unknown): boolean {
  return typeof value === "string" && value !== "";
}

/** `path` holds the values around this one. */
function assertJsonValue(value: unknown, refuse: Refuse, path: readonly unknown[] = []): void {
  if (value === null || typeof value === "string" || typeof value === "boolean") return;
  if (typeof value === "number") {
    // `JSON.stringify` would silently turn NaN or Infinity into null, and the record would come
    // back changed.
    if (!Number.isFinite(value)) refuse("holds a non-finite number");
    return;
  }
  if (!Array.isArray(value) && !isPlainRecord(value)) return refuse("holds a value JSON cannot represent");
  // `path` holds only the values around this one, so an object that occurs under two siblings
  // passes. Only one that contains itself is refused; without this the recursion would not end.
  if (path.includes(value)) refuse("is cyclic");
  for (const member of Object.values(value)) assertJsonValue(member, refuse, [...path, value]);
}
