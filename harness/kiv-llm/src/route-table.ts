/*
 * Keeps which adapter serves each provider name, and replaces an owner's routes in two steps.
 * `prepareRoutes` turns names into registrations and throws on the first bad one while the map is
 * untouched; `commitRoutes` then swaps them in. The owner's set of names links the two: it exempts
 * its own routes from the duplicate check, and the commit rewrites it in place.
 */
import type { ModelAdapter, ProviderInfo } from "./adapter.ts";
import { LlmError } from "./llm-error.ts";
import { resolveRetryPolicy, type RetryPolicy } from "./retry-policy.ts";

export interface RouteRegistration {
  readonly adapter: ModelAdapter;
  readonly provider: ProviderInfo;
  readonly retryPolicy: RetryPolicy;
}

/** Which adapter serves which route. */
export class RouteTable {
  private readonly routes = new Map<string, RouteRegistration>();

  all(): RouteRegistration[] {
    return [...this.routes.values()];
  }

  find(provider: string): RouteRegistration | undefined {
    return this.routes.get(provider);
  }

  get(provider: string): RouteRegistration {
    const registration = this.routes.get(provider);
    if (registration !== undefined) return registration;
    const known = [...this.routes.keys()].join(", ") || "(none)";
    throw new LlmError(`no adapter serves provider "${provider}"; registered providers: ${known}`, "NO_ADAPTER");
  }

  /** Checks a list of routes and changes nothing. `owned` are the routes that the list is to replace. */
  prepareRoutes(providers: readonly string[], adapter: ModelAdapter, owned: ReadonlySet<string>): RouteRegistration[] {
    return providers.map((provider, position) => {
      if (provider === "") throw new LlmError("adapter provider names must be non-empty", "INVALID_ADAPTER");
      const isTaken = this.routes.has(provider) && !owned.has(provider);
      // `indexOf` finds the first place of a name, so in ["a", "b", "a"] the last entry, at
      // position 2, gets 0 and is refused.
      if (isTaken || providers.indexOf(provider) !== position) {
        throw new LlmError(`an adapter for provider "${provider}" is already registered`, "DUPLICATE_ADAPTER");
      }
      return {
        adapter,
        provider: providerInfoOf(adapter, provider),
        retryPolicy:
          adapter.providerRetryPolicy(provider) ??
          resolveRetryPolicy(undefined, `llm: provider "${provider}" retryPolicy`),
      };
    });
  }

  /** Puts the registrations in the place of the owned routes, in one step. */
  commitRoutes(owned: Set<string>, registrations: readonly RouteRegistration[]): void {
    // Nothing is checked here: `set` would overwrite another owner's route without an error, so
    // the list must come from `prepareRoutes` with the same owned set.
    for (const provider of owned) this.routes.delete(provider);
    owned.clear();
    for (const registration of registrations) {
      this.routes.set(registration.provider.id, registration);
      owned.add(registration.provider.id);
    }
  }
}

function providerInfoOf(adapter: ModelAdapter, provider: string): ProviderInfo {
  const { id, name } = adapter.providerInfo(provider);
  // The id has to match because `commitRoutes` uses it as the map key, while the duplicate check
  // uses the requested name.
  if (id === provider && typeof name === "string" && name !== "") return { id, name };
  throw new LlmError(
    `adapter metadata for provider "${provider}" must preserve its id and have a non-empty name`,
    "INVALID_ADAPTER",
  );
}
