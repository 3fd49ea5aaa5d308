import { errorChain } from "@quorvane-ai/kiv-llm";
import type { Credential } from "@quorvane-ai/kiv-llm-quorvane";
import { waitFor } from "@quorvane-ai/kiv-util-values";
import { WebError } from "@quorvane-ai/kiv-web";
import type { CredentialSource } from "./credential-source.ts";

type UsableSource = Exclude<CredentialSource, { kind: "misconfigured" }>;

/** Serves one request, and is dropped after it. */
export interface Authentication {
  readonly endpoint: string;
  readonly credential: Credential;
  /** Tells the credential's owner that the endpoint has refused it. */
  readonly reject?: () => void | Promise<void>;
}

/** The first source that has a credential for `path`. `subject` begins the message when one can't be read. */
export async function authenticate(
  sources: readonly CredentialSource[],
  path: string,
  subject: string,
  signal: AbortSignal,
): Promise<Authentication | undefined> {
  for (const source of sources) {
    if (source.kind === "misconfigured") throw new WebError(source.message, "WEB_PROVIDER_ERROR");
    try {
      signal.throwIfAborted();
      const authentication = await waitFor(authenticationFrom(source, endpointOf(source, path)), signal);
      if (authentication !== undefined) return authentication;
    } catch (cause) {
      if (signal.aborted || (cause instanceof Error && cause.name === "AbortError")) throw searchAborted(cause);
      const message = `${subject} credential resolution failed: ${errorChain(cause)}`;
      throw new WebError(message, "WEB_PROVIDER_ERROR", { cause });
    }
  }
  return undefined;
}

/** Whether a request to `path` could be authenticated now. Reads no stored key, and never fails. */
export async function isQuorvaneWebAuthReady(sources: readonly CredentialSource[], path: string): Promise<boolean> {
  try {
    for (const source of sources) {
      if (source.kind === "misconfigured") return false;
      if (await hasCredential(source, endpointOf(source, path))) return true;
    }
    return false;
  } catch {
    // A search would stop at the same store, and would say why.
    return false;
  }
}

export function searchAborted(cause: unknown): WebError {
  return new WebError("Quorvane search aborted", "WEB_ABORTED", { cause });
}

async function authenticationFrom(source: UsableSource, endpoint: string): Promise<Authentication | undefined> {
  if (source.kind === "api-key") {
    const key = source.key.kind === "literal" ? source.key.value : await source.key.resolve();
    return key ? { endpoint, credential: { kind: "api-key", key } } : undefined;
  }
  const token = await source.account?.resolveToken(endpoint);
  if (!token) return undefined;
  return { endpoint, credential: { kind: "account", token }, reject: () => source.account?.rejectToken(token) };
}

async function hasCredential(source: UsableSource, endpoint: string): Promise<boolean> {
  if (source.kind === "api-key" && source.key.kind === "stored") return source.key.isConfigured();
  return (await authenticationFrom(source, endpoint)) !== undefined;
}

function endpointOf({ baseURL }: UsableSource, path: string): string {
  return baseURL.replace(/\/+$/, "") + path;
}
