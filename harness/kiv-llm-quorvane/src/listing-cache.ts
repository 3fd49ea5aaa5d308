import { errorChain } from "@quorvane-ai/kiv-llm/errors";
import { deadline } from "@quorvane-ai/kiv-util-timeout";
import { deepEqualJson, type JsonValue, waitFor } from "@quorvane-ai/kiv-util-values";
import type { Context } from "@quorvane-ai/trellon";
import { listingProblems } from "./listed-catalogue.ts";
import type { ModelListing } from "./listing.ts";
import { LISTING_TIMEOUT } from "./listing-request.ts";
import type { ListingTiming } from "./listing-timing.ts";

export interface ListingDependencies extends ListingTiming {
  /** The signal carries the time limit. */
  readonly fetch: (signal: AbortSignal) => Promise<ModelListing>;
}

interface CacheDependencies extends ListingDependencies {
  /** In milliseconds. */
  readonly now: () => number;
  readonly info: (message: string) => void;
  readonly warn: (message: string) => void;
  /** The listing differs from the one before. */
  readonly changed: () => void;
}

/** The last good listing of a provider. An old one stays in use until there is a newer one. */
export class ModelListingCache {
  private readonly dependencies: CacheDependencies;
  private readonly lifetime = new AbortController();
  private listing: ModelListing | undefined;
  private fetchedAt = 0;
  private refreshing: Promise<ModelListing> | undefined;

  constructor(dependencies: CacheDependencies) {
    this.dependencies = dependencies;
  }

  /** What is known by now. */
  get latest(): ModelListing | undefined {
    return this.listing;
  }

  /** Waits only when there is no listing yet. An old one is refreshed behind the caller's back. */
  async get(signal?: AbortSignal): Promise<ModelListing> {
    const { now, maxAgeMs, warn } = this.dependencies;
    if (this.listing === undefined) return waitFor(this.refresh(), signal);
    if (now() - this.fetchedAt > maxAgeMs) {
      this.refresh().catch((error: unknown) => {
        if (!this.lifetime.signal.aborted) warn(`the list of models could not be refreshed: ${errorChain(error)}`);
      });
    }
    return this.listing;
  }

  dispose(): void {
    this.lifetime.abort();
  }

  /** All who wait share one request. */
  private refresh(): Promise<ModelListing> {
    this.refreshing ??= this.fetch().finally(() => {
      this.refreshing = undefined;
    });
    return this.refreshing;
  }

  private async fetch(): Promise<ModelListing> {
    const { fetch, timeoutMs, now, info, warn, changed } = this.dependencies;
    using limit = deadline(this.lifetime.signal, timeoutMs, LISTING_TIMEOUT);
    const listing = await fetch(limit.signal);
    const isNew = !deepEqualJson(this.listing as JsonValue | undefined, listing as unknown as JsonValue);
    this.listing = listing;
    this.fetchedAt = now();
    if (isNew) {
      const { entries, skipped } = listing;
      info(`the provider lists ${entries.length} models${skipped > 0 ? `; ${skipped} rows can't be read` : ""}`);
      listingProblems(listing).forEach(warn);
      changed();
    }
    return listing;
  }
}

/** The cache of one provider. It ends with the plugin. */
export function createModelListingCache(
  ctx: Context,
  owner: string,
  provider: string,
  dependencies: ListingDependencies,
): ModelListingCache {
  const write = (message: string): void => {
    process.stderr.write(`[${owner}] ${message}\n`);
  };
  const cache = new ModelListingCache({
    ...dependencies,
    now: Date.now,
    info: write,
    warn: write,
    changed: () => ctx.events.announce("llm/models-updated", provider),
  });
  ctx.effect(() => () => cache.dispose(), `${owner}: model listing`);
  return cache;
}
