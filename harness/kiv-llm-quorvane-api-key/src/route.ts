import { errorChain, LlmError } from "@quorvane-ai/kiv-llm";
import {
  API_KEY_OWNER,
  type ApiKeyOptions,
  type ConnectionOptions,
  type Credential,
  createModelListingCache,
  credentialHeaders,
  listedCatalogue,
  missingAddressAdvice,
  type ModelListingCache,
  type QuorvaneConnection,
  type QuorvaneRoute,
  requestModelListing,
  resolveQuorvaneApiKey,
} from "@quorvane-ai/kiv-llm-quorvane";
import type { Context } from "@quorvane-ai/trellon";

/** The model API, paid for with a key. */
export class ApiKeyRoute implements QuorvaneRoute {
  readonly name = "Quorvane API";
  private readonly ctx: Context;
  private readonly options: ApiKeyOptions;
  private readonly listing: ModelListingCache | undefined;
  /** Why there is no listing, after a request for it has failed. */
  private listingProblem: string | undefined;

  constructor(ctx: Context, options: ApiKeyOptions) {
    this.ctx = ctx;
    this.options = options;
    const { listing } = options;
    if (listing === undefined) return;
    this.listing = createModelListingCache(ctx, API_KEY_OWNER, "quorvane-official", {
      ...listing,
      fetch: async (signal) => requestModelListing(listing.url, credentialHeaders(await this.credential()), signal),
    });
  }

  latest(): ConnectionOptions {
    return { ...this.options, ...this.catalogue() };
  }

  async connect(signal?: AbortSignal): Promise<QuorvaneConnection> {
    const credential = await this.credential();
    const listed = this.list(signal);
    // The built-in models can be called all the same: nobody waits again for a listing that has failed before.
    if (this.listingProblem === undefined) await listed;
    signal?.throwIfAborted();
    return { ...this.options, ...this.catalogue(), credential };
  }

  /** Brings the listing up to date, and logs each problem once. */
  private async list(signal?: AbortSignal): Promise<void> {
    try {
      await this.listing?.get(signal);
      this.listingProblem = undefined;
    } catch (error) {
      const isEnding = error instanceof LlmError && error.code === "ABORTED";
      const problem = errorChain(error);
      if (signal?.aborted || isEnding || problem === this.listingProblem) return;
      this.listingProblem = problem;
      this.ctx.logger.warn("%s: the models can't be listed: %s", API_KEY_OWNER, problem);
    }
  }

  private catalogue(): Pick<QuorvaneConnection, "models" | "refusals"> {
    const { models, maxTokens } = this.options;
    const listing = this.listing?.latest;
    return listing === undefined ? { models } : listedCatalogue(listing, models, maxTokens);
  }

  /** Names all that is missing at once, so that one correction is enough. */
  private async credential(): Promise<Credential> {
    const { apiKeyEnv } = this.options;
    const key = await resolveQuorvaneApiKey(this.ctx, apiKeyEnv);
    const noAddress = missingAddressAdvice(this.options);
    if (key === undefined) {
      const noKey = `there is no API key; export ${apiKeyEnv} before the harness starts, or store it as a credential of that name`;
      const advice = noAddress === undefined ? noKey : `${noKey}. Also, ${noAddress}`;
      throw new LlmError(`${API_KEY_OWNER}: ${advice}`, "MISSING_CREDENTIAL");
    }
    if (noAddress !== undefined) throw new LlmError(`${API_KEY_OWNER}: ${noAddress}`, "MISSING_ADDRESS");
    return { kind: "api-key", key };
  }
}
