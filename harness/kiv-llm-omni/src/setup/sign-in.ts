/*
 * Registers a sign-in flow for the catalog's providers that have one, and runs it by letting the
 * client's registry talk to the person through the harness's session. Events and prompts are
 * translated on the way out, and the answers go back to the client as they are. The registry is
 * given the credential store to work with, under the same record key that the flow is registered
 * by.
 */
import type {
  AuthorizationMethod,
  AuthorizationNotice,
  AuthorizationPrompt,
  AuthorizationSession,
} from "@quorvane-ai/kiv-authorization";
import { isCredentialKeySegment } from "@quorvane-ai/kiv-credentials";
import type { Provider, SignInEvent, SignInPrompt, SignInSession } from "@quorvane-ai/kiv-llm-client";
import type { Context } from "@quorvane-ai/trellon";
import { client } from "../client.ts";
import type { AuthContext } from "./auth-context.ts";
import { credentialStore, recordKeyFor, writableStore } from "./credential-store.ts";

/** Offers the sign-in of each provider of the catalog that has one. */
export function registerOmniFlows(ctx: Context, auth: AuthContext, catalog: readonly Provider[]): void {
  for (const provider of catalog) {
    const [first, ...others] = loginMethods(provider);
    if (first === undefined) continue;
    // Has to precede `registerFlow`, since the id becomes part of the record key. One unusable id
    // costs that provider its sign-in and leaves the others alone.
    if (!isCredentialKeySegment(provider.id)) {
      const warning = 'llm-omni: catalog provider "%s" cannot address a credential record; its sign-in is not offered';
      ctx.logger.warn(warning, provider.id);
      continue;
    }
    ctx.authorization.registerFlow({
      key: recordKeyFor(provider.id),
      label: provider.name,
      methods: [first, ...others],
      run: (session) => signIn(ctx, auth, provider, session),
    });
  }
}

/**
 * OAuth comes first where both exist. An API key counts only if the provider offers a login for
 * it.
 */
function loginMethods({ oauth, apiKey }: Provider): AuthorizationMethod[] {
  return [
    ...(oauth ? [{ id: "oauth", label: oauth.loginLabel ?? oauth.name }] : []),
    ...(apiKey?.offersLogin ? [{ id: "api-key", label: apiKey.name }] : []),
  ];
}

async function signIn(
  ctx: Context,
  auth: AuthContext,
  provider: Provider,
  session: AuthorizationSession,
): Promise<void> {
  // Fails before the person is asked for anything.
  writableStore(ctx);
  // Made anew for each sign-in and given just this provider.
  const registry = new (client().ModelRegistry)({ credentials: credentialStore(ctx), auth });
  registry.register(provider);
  const relay: SignInSession = {
    signal: session.signal,
    notify: (event) => session.notify(noticeOf(event)),
    prompt: (prompt) => session.prompt(promptOf(prompt)),
  };
  // The harness's method id "api-key" is the client's "api_key", hence the mapping.
  await registry.login(provider.id, relay, session.method === "oauth" ? "oauth" : "api_key");
}

function noticeOf(event: SignInEvent): AuthorizationNotice {
  switch (event.type) {
    case "info": {
      // A notice has room for one address, so further links are left out.
      const url = event.links?.[0]?.url;
      return { message: event.message, ...(url !== undefined && { url }) };
    }
    case "auth-url":
      return { message: event.instructions ?? "Open this page to continue signing in.", url: event.url };
    case "device-code":
      return {
        message: "Enter this code on the verification page to finish signing in.",
        url: event.verificationUri,
        code: event.userCode,
      };
    case "progress":
      return { message: event.message };
    default:
      return { message: "Signing in…" };
  }
}

function promptOf({ type: kind, message, options = [], placeholder, signal }: SignInPrompt): AuthorizationPrompt {
  const common = { kind, message, ...(signal !== undefined && { signal }) };
  // The option's id becomes the value, so that the person's choice comes back as an id that the
  // client knows.
  if (kind === "select") return { ...common, options: options.map(({ id, label }) => ({ value: id, label })) };
  return { ...common, ...(placeholder !== undefined && { placeholder }) };
}
