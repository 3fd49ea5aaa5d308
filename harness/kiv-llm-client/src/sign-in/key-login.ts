/*
 * Offers a sign-in where the provider has one by API key, and makes a credential of the person's
 * answer. The key's form is checked here, but it isn't tried against the provider.
 */
import { waitFor } from "@quorvane-ai/kiv-util-values";
import { ModelClientError } from "../client-error.ts";
import type { Provider } from "../provider.ts";
import type { ApiKeyCredential, SignInSession } from "./credentials.ts";

/** The sign-in that asks the person for a key, if the provider offers it. */
export function keyLogin({
  apiKey,
}: Provider): { login(session: SignInSession): Promise<ApiKeyCredential> } | undefined {
  return apiKey?.offersLogin ? { login: (session) => askForKey(apiKey.name, session) } : undefined;
}

async function askForKey(name: string, session: SignInSession): Promise<ApiKeyCredential> {
  const { signal } = session;
  const key = (
    await waitFor(session.prompt({ type: "secret", message: `Enter your ${name}.`, signal }), signal)
  ).trim();
  // The range runs from "!" to "~", so an empty answer fails, and so does a space or line break
  // inside the key; trim has taken those at the ends.
  if (/^[\x21-\x7e]+$/.test(key)) return { type: "api_key", key };
  const fault = key === "" ? "is blank" : "contains characters no HTTP header can carry";
  throw new ModelClientError(`The sign-in failed: the key ${fault}. Paste the raw key only.`, "SIGN_IN_FAILED");
}
