/*
 * Serves the model API with the token of the signed-in account. `connect` asks for the token
 * first, then checks the address, then brings the listing up to date, and joins all of it into a
 * connection. `latest` gives the same options without a credential and without waiting, from what
 * the listing cache holds at that moment. Until a listing has arrived, the catalogue is empty.
 */
import { LlmError } from "@quorvane-ai/kiv-llm";
import {
  ACCOUNT_OWNER,
  type AccountOptions,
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
} from "@quorvane-ai/kiv-llm-quorvane";
import type { Context } from "@quorvane-ai/trellon";

/** What the route needs of the account service. */
export interface AccountTokens {
  /** The token for a request to this address. Nothing when nobody is signed in, or the address isn't the account's. */
  resolveToken(url: string): Promise<string | undefined>;
}

/** The model API, used with the account that is signed in. */
export class AccountRoute implements QuorvaneRoute {
  readonly name = "Quorvane Account";
  private readonly ctx: Context;
  private readonly options: AccountOptions;
  private readonly listing: ModelListingCache;

  constructor(ctx: Context, options: AccountOptions) {
    this.ctx = ctx;
    this.options = options;
    const { catalog } = options;
    this.listing = createModelListingCache(ctx, ACCOUNT_OWNER, "quorvane-account", {
      ...catalog,
      // The credential is resolved inside the callback, so each fetch uses the token of that
      // moment and the route can be built before anyone has signed in.
      fetch: async (signal) => requestModelListing(catalog.url, credentialHeaders(await this.credential()), signal),
    });
  }

  latest(): ConnectionOptions {
    return { ...this.options.protocol, ...this.catalogue() };
  }

  async connect(signal?: AbortSignal): Promise<QuorvaneConnection> {
    const credential = await this.credential();
    const noAddress = missingAddressAdvice(this.options.protocol);
    if (noAddress !== undefined) throw new LlmError(`${ACCOUNT_OWNER}: ${noAddress}`, "MISSING_ADDRESS");
    // An error from here is passed on to the caller. Without a listing this route has no model to
    // offer.
    await this.listing.get(signal);
    return { ...this.options.protocol, ...this.catalogue(), credential };
  }

  private catalogue(): Pick<QuorvaneConnection, "models" | "refusals"> {
    const { protocol, modelOverrides } = this.options;
    const listing = this.listing.latest;
    if (listing === undefined) return { models: [] };
    const { models, refusals } = listedCatalogue(listing, protocol.models, protocol.maxTokens);
    // The override is spread last and wins field by field: `{ name: "Next" }` changes the name and
    // keeps the listed window. A model without an override spreads undefined, which adds nothing.
    return { models: models.map((model) => ({ ...model, ...modelOverrides.get(model.id) })), refusals };
  }

  private async credential(): Promise<Credential> {
    // The account service may come later, or not at all.
    const account = this.ctx.get("quorvaneAccount" as string) as AccountTokens | undefined;
    const token = await account?.resolveToken(`${this.options.protocol.baseURL}/messages`);
    // A missing service, a missing token and an empty one all end in the same error below.
    if (token) return { kind: "account", token };
    throw new LlmError(
      `${ACCOUNT_OWNER}: nobody is signed in; sign in with a Quorvane account to use its models`,
      "ACCOUNT_SIGN_IN_REQUIRED",
    );
  }
}
