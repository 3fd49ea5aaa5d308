import { messageOf } from "@quorvane-ai/kiv-error";
import {
  APP_IDENTITY,
  BUILT_IN_MODELS,
  type Credential,
  credentialHeaders,
  gateOf,
  type GateRefusal,
  LISTING_TIMEOUT,
  type ListingEntry,
  listingUrl,
  type ModelFacts,
  type ModelListing,
  ModelListingCache,
} from "@quorvane-ai/kiv-llm-quorvane/api";
import { timeoutOf } from "@quorvane-ai/kiv-util-timeout";
import { withoutTrailingSlashes } from "../wire/hint-fields.ts";
import { requestModelListing } from "./listing-request.ts";

export type ModelRefusal = GateRefusal;
export type CatalogRoute = "account" | "api_key";

export interface OfferedModel extends ModelFacts {
  id: string;
  name?: string;
}

export interface CatalogView {
  signedIn: boolean;
  /** Absent while none could be fetched. */
  listing?: ModelListing;
}

export interface CatalogOptions {
  /** The root of the Messages API. */
  baseUrl: string;
  /** By default the harness's, to which the listing addresses its requirements. */
  clientVersion?: string;
  fetch?: typeof fetch;
  /** In milliseconds. */
  now?: () => number;
  /** Hears of a listing that failed or can't be read in full. Calls go on regardless. */
  onProblem?: (message: string) => void;
  /** The listing differs from the one before. */
  onChange?: () => void;
}

/** The models that this client knows. They are offered while there is no listing. */
export const QUORVANE_ACCOUNT_MODELS: readonly OfferedModel[] = BUILT_IN_MODELS;

const TIMEOUT_MS = 10_000;
const MAX_AGE_MS = 10 * 60_000;
/** While the listing is down, not every call waits for it to fail again. */
const PAUSE_AFTER_FAILURE_MS = 30_000;

/** The listing of one credential. Another account may be offered other models. */
interface HeldListing {
  owner: string;
  cache: ModelListingCache;
  failedAt: number;
}

/** The maker's models on one route. An old listing stays in use while a newer one is fetched. */
export abstract class QuorvaneModelCatalog {
  abstract readonly route: CatalogRoute;
  readonly clientVersion: string;
  protected readonly url: string;
  private readonly options: CatalogOptions;
  private readonly now: () => number;
  private held: HeldListing | undefined;

  constructor(options: CatalogOptions) {
    this.options = options;
    this.now = options.now ?? Date.now;
    this.url = listingUrl(withoutTrailingSlashes(options.baseUrl.trim()));
    this.clientVersion = options.clientVersion ?? APP_IDENTITY.version;
  }

  async view(): Promise<CatalogView> {
    const credential = await this.credential();
    if (credential === undefined) {
      this.dispose();
      return { signedIn: false };
    }
    const held = this.heldFor(credential);
    if (this.now() - held.failedAt >= PAUSE_AFTER_FAILURE_MS) {
      await held.cache.get().catch((error: unknown) => {
        if (held === this.held) this.options.onProblem?.(messageOf(error));
      });
    }
    return { signedIn: true, listing: held.cache.latest };
  }

  resolve({ listing }: CatalogView): { offered: readonly OfferedModel[] } {
    if (listing === undefined) return { offered: QUORVANE_ACCOUNT_MODELS };
    return { offered: listing.entries.filter((entry) => !this.judge(entry)).flatMap((entry) => factsOf(entry) ?? []) };
  }

  /** What the last listing says of a model. */
  model(id: string): OfferedModel | undefined {
    const entry = this.entry(id);
    return entry === undefined ? knownModel(id) : factsOf(entry);
  }

  /** Why the last listing keeps this client from a model. One that it doesn't name is for the API to judge. */
  refusalOf(id: string): ModelRefusal | undefined {
    const entry = this.entry(id);
    return entry && this.judge(entry);
  }

  /** Ends a request that is under way, and forgets the listing. */
  dispose(): void {
    this.held?.cache.dispose();
    this.held = undefined;
  }

  protected abstract credential(): Promise<Credential | undefined>;

  private entry(id: string): ListingEntry | undefined {
    return this.held?.cache.latest?.entries.find((entry) => entry.id === id);
  }

  private judge(entry: ListingEntry): ModelRefusal | undefined {
    // The cache has reported the listing's problems when it came.
    const refusal = gateOf(entry, knownModel(entry.id) !== undefined, this.clientVersion, []);
    return refusal ?? (entry.capabilities.usable ? undefined : { kind: "unsupported" });
  }

  private heldFor(credential: Credential): HeldListing {
    const owner = JSON.stringify(credential);
    if (this.held?.owner === owner) return this.held;
    this.dispose();
    const { onProblem = () => {}, onChange = () => {} } = this.options;
    const cache = new ModelListingCache({
      timeoutMs: TIMEOUT_MS,
      maxAgeMs: MAX_AGE_MS,
      now: this.now,
      info: () => {},
      warn: onProblem,
      changed: onChange,
      fetch: (signal) =>
        this.request(credential, signal).catch((error: unknown) => {
          held.failedAt = this.now();
          throw error;
        }),
    });
    const held = { owner, cache, failedAt: -Infinity };
    this.held = held;
    return held;
  }

  private request(credential: Credential, signal: AbortSignal): Promise<ModelListing> {
    const timedOut = (): boolean => timeoutOf(signal, LISTING_TIMEOUT) !== undefined;
    return requestModelListing(this.url, credentialHeaders(credential), this.options.fetch, signal, timedOut);
  }
}

type Secret = string | undefined | Promise<string | undefined>;

export class QuorvaneAccountModelCatalog extends QuorvaneModelCatalog {
  readonly route = "account";
  private readonly tokenFor: (url: string) => Secret;

  constructor(options: CatalogOptions & { resolveToken: (url: string) => Secret }) {
    super(options);
    this.tokenFor = options.resolveToken;
  }

  protected async credential(): Promise<Credential | undefined> {
    const token = await this.tokenFor(this.url);
    return token ? { kind: "account", token } : undefined;
  }
}

export class QuorvaneApiKeyModelCatalog extends QuorvaneModelCatalog {
  readonly route = "api_key";
  private readonly apiKey: () => Secret;

  constructor(options: CatalogOptions & { apiKey: () => Secret }) {
    super(options);
    this.apiKey = options.apiKey;
  }

  protected async credential(): Promise<Credential | undefined> {
    const key = await this.apiKey();
    return key ? { kind: "api-key", key } : undefined;
  }
}

function knownModel(id: string): OfferedModel | undefined {
  return QUORVANE_ACCOUNT_MODELS.find((model) => model.id === id);
}

function factsOf({ id, name, capabilities }: ListingEntry): OfferedModel | undefined {
  return capabilities.usable ? { id, ...(name !== undefined && { name }), ...capabilities.facts } : undefined;
}
