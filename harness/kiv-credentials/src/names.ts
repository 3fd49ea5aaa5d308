import { type Brand, brandString } from "@quorvane-ai/kiv-brand";
import { HarnessError } from "@quorvane-ai/kiv-error";
import { withholdFromChildren } from "@quorvane-ai/kiv-subprocess";

/** The name of a single secret, such as `QUORVANE_API_KEY`. An environment variable may stand in for it. */
export type CredentialRef = Brand<string, "CredentialRef">;

/** Names a stored record: a scope, "/" and an id within the scope. */
export type CredentialKey = Brand<string, "CredentialKey">;

export class CredentialNameError extends HarnessError {
  declare readonly code: "INVALID_CREDENTIAL_NAME";

  constructor(message: string) {
    super(message, "INVALID_CREDENTIAL_NAME");
  }
}

const REF_NAME = /^[A-Za-z_][A-Za-z0-9_]*$/;
const KEY_SEGMENT = /^[^/\s\p{Cc}\p{Cs}]+$/u;

export function isCredentialRefName(name: string): boolean {
  return REF_NAME.test(name);
}

/** From now on, programs that the harness starts don't get an environment variable of this name. */
export function credentialRef(name: string): CredentialRef {
  if (isCredentialRefName(name)) {
    withholdFromChildren(name);
    return brandString(name);
  }
  // The text stays out of the message: where a name is expected, people paste the secret itself.
  throw new CredentialNameError(
    "a credential is named like an environment variable (letters, digits and underscores, such as QUORVANE_API_KEY); " +
      "the text given is no such name",
  );
}

export function isCredentialKeySegment(text: string): boolean {
  return KEY_SEGMENT.test(text);
}

export function credentialKey(scope: string, id: string): CredentialKey {
  return parseCredentialKey(`${scope}/${id}`);
}

export function isCredentialKey(text: string): boolean {
  const segments = text.split("/");
  return segments.length === 2 && segments.every(isCredentialKeySegment);
}

export function parseCredentialKey(text: string): CredentialKey {
  if (isCredentialKey(text)) return brandString(text);
  throw new CredentialNameError(
    `${JSON.stringify(text)} is no credential key: it takes a scope, "/" and an id, both without spaces`,
  );
}

export function credentialKeyScope(key: CredentialKey): string {
  return key.slice(0, key.indexOf("/"));
}

export function credentialKeyId(key: CredentialKey): string {
  return key.slice(key.indexOf("/") + 1);
}
