/*
 * Runs sign-in, model choice, chat and search for personal ChatGPT subscriptions. Each person has
 * their own records, client handle and latest sign-in attempt, while the catalogue and a running
 * listing are shared. Most operations first check that subscriptions are available here, but
 * signing out works regardless. Views and chat calls start a background listing when one is due.
 * Changes to sign-ins, picks, models or refusals raise a counter, through which `revision` tells
 * the gateways to follow.
 */
import { ApiError, type SubscriptionModel, type SubscriptionPort, type SubscriptionView } from "@plenvaro/api";
import { parseHostedEnv } from "@plenvaro/contracts/cloud/hosted-env";
import {
  CompositeCredentials,
  createSubscriptionLogin,
  envRefSource,
  SUBSCRIPTION_CHAT_PROVIDER as PROVIDER,
  SubscriptionChatError,
  type SubscriptionChatRequest,
  type SubscriptionLogin,
  type SubscriptionRecords,
  type SubscriptionSearchAnswer,
  type SubscriptionSearchRequest,
  type SubscriptionSettings,
  subscriptionSettingsFrom,
} from "@plenvaro/kiv-adapter";
import type { ProviderCompletion } from "@plenvaro/model-gateway";
import { HarnessError } from "@quorvane-ai/kiv-error";
import type { Server } from "../../assembly/server.ts";
import { modeOfBrand } from "../../organizations/index.ts";
import { ChosenModels } from "./chosen-models.ts";
import { failureText, SignInAttempt } from "./sign-in-attempt.ts";
import { peopleWithRecords, recordsFor } from "./sign-in-records.ts";
import { SubscriptionCatalogue } from "./subscription-catalogue.ts";

export const SUBSCRIPTION_SIGN_IN_MESSAGE = "还没用 ChatGPT 订阅登录。登录一次就能接着用。";
const NOT_PERSONAL = "这台机器是公司档 / 托管档（或没有秘密库），不能用个人的 ChatGPT 订阅。";
const NOT_SET_UP = "这台服务器没有设置 ChatGPT 订阅的地址和 client id（PLENVARO_CHATGPT_*，见 docs/models.md）。";

type ListingOutcome = Awaited<ReturnType<SubscriptionPort["refreshOnline"]>>;

/** The personal ChatGPT subscriptions of the people on this server. Each one serves its own person and nobody else. */
export class Subscription implements SubscriptionPort {
  private readonly server: Server;
  private readonly settings: SubscriptionSettings | undefined;
  private readonly catalogue: SubscriptionCatalogue;
  private readonly chosen: ChosenModels;
  private readonly people: Set<string>;
  /**
   * Kept apart from the handles, because signing out needs a person's records even where a handle
   * can no longer be made.
   */
  private readonly records = new Map<string, SubscriptionRecords>();
  private readonly handles = new Map<string, SubscriptionLogin>();
  private readonly attempts = new Map<string, SignInAttempt>();
  private readonly closing = new AbortController();
  private changes = 0;
  private listing: Promise<ListingOutcome> | undefined;

  constructor(server: Server) {
    this.server = server;
    this.settings = subscriptionSettingsFrom(server.env);
    this.catalogue = new SubscriptionCatalogue(server);
    this.chosen = new ChosenModels(server);
    // Read from the secret store once, and empty if the store is unavailable then. Afterwards
    // signing in and out keep the set up to date.
    this.people = new Set(peopleWithRecords(server.secrets));
  }

  /** Differs after everything that the gateways have to follow, the end of a model's denial included. */
  get revision(): string {
    // A denial runs out by time alone, without raising the counter. The default in the second half
    // covers that: when the best model becomes usable again, 4/b turns into 4/a.
    return `${this.changes}/${this.catalogue.resolveDefault()}`;
  }

  get baseUrl(): string {
    return this.settings?.baseUrl ?? "";
  }

  /** Without the settings there is no subscription, and its client is never loaded. */
  async loadCatalogue(): Promise<void> {
    if (this.settings) await this.catalogue.loadBuiltIn();
  }

  signedIn(person_id: string): boolean {
    // A person stays in `people` while subscriptions are unavailable, so they count as signed in
    // again once the reason is gone.
    return this.people.has(person_id) && this.unavailableReason() === undefined;
  }

  signedInWithin(workspace_id: string): boolean {
    return this.people
      .values()
      .some((id) => this.server.identity.activeMembership(workspace_id, id) && this.signedIn(id));
  }

  catalog(): SubscriptionModel[] {
    return this.catalogue.entries();
  }

  /** Nothing when they have picked none, or one that the account was refused. */
  chosenModel(person_id: string): string | undefined {
    const model = this.chosen.of(person_id);
    // The pick stays stored while it is denied. It takes effect again when the denial runs out or
    // is forgotten.
    return model !== undefined && this.catalogue.denialOf(model) === undefined ? model : undefined;
  }

  defaultModel(person_id?: string): string {
    return (person_id && this.chosenModel(person_id)) || this.catalogue.resolveDefault();
  }

  view(person_id: string): SubscriptionView {
    const unavailable_reason = this.unavailableReason();
    // Not awaited, so this view shows the catalogue as it stands and a later one shows what the
    // listing brought.
    this.refreshIfDue(person_id);
    return {
      provider: PROVIDER,
      available: unavailable_reason === undefined,
      unavailable_reason,
      signed_in: this.signedIn(person_id),
      sign_in: this.attempts.get(person_id)?.view,
      model: this.defaultModel(person_id),
      models: this.catalog(),
      last_listing: this.catalogue.lastListing(),
      default_fallback: this.catalogue.defaultFallback(),
      retired_swaps: this.chosen.retiredSwaps(person_id),
    };
  }

  /** Answers once there is a page to open. A sign-in that is running is shown again, not started anew. */
  async signIn(person_id: string): Promise<SubscriptionView> {
    // Comes first because it throws where subscriptions are unavailable, before any attempt is
    // made.
    const handle = this.handleOf(person_id);
    // A finished attempt stays in the map so that the view can tell how it ended. Only a running
    // one keeps a new one from starting.
    if (this.attempts.get(person_id)?.view.state !== "running") {
      const attempt = new SignInAttempt(async (session) => {
        await handle.signIn(PROVIDER, session);
        // Reached only when the client's sign-in has succeeded. A failed or cancelled one leaves
        // the set as it was.
        this.people.add(person_id);
        // Refusals met under an earlier sign-in may not hold for this one, so the models can be
        // tried again at once.
        this.catalogue.forgetDenials();
        this.changes += 1;
      });
      this.attempts.set(person_id, attempt);
    }
    await this.attempts.get(person_id)?.shown;
    return this.view(person_id);
  }

  async answer(person_id: string, value: string): Promise<SubscriptionView> {
    this.availableSettings();
    const attempt = this.attempts.get(person_id);
    if (!attempt?.answer(value)) throw invalid("现在没有在等你回答的问题（登录可能已经结束或被取消）");
    // Waits for the end, so that the view says done or failed instead of running. It can't throw,
    // as `settled` never rejects.
    await attempt.settled;
    return this.view(person_id);
  }

  /** Also where subscriptions have become unavailable: a person can always take their grant back. */
  async signOut(person_id: string): Promise<void> {
    const attempt = this.attempts.get(person_id);
    this.attempts.delete(person_id);
    attempt?.cancel();
    // A sign-in may get through just before the cancel reaches it. Once it has settled, the person
    // is in `people` and the lines below remove the new grant too.
    await attempt?.settled;
    if (!this.people.has(person_id)) return;
    // The removal queues behind a token refresh that is under way, so the refresh can't write the
    // grant back afterwards.
    await this.recordsOf(person_id).remove(PROVIDER);
    this.people.delete(person_id);
    this.changes += 1;
  }

  selectModel(person_id: string, model: string): SubscriptionView {
    this.availableSettings();
    if (!this.catalog().some(({ id }) => id === model)) throw invalid(`订阅里没有这个模型：${model}`);
    this.chosen.choose(person_id, model);
    this.changes += 1;
    return this.view(person_id);
  }

  addManualModel(model: string): { already: boolean } {
    this.availableSettings();
    // Trimmed first, because the catalogue refuses names with spaces in them.
    const isAdded = this.catalogue.addManual(model.trim());
    if (isAdded) this.catalogueChanged();
    return { already: !isAdded };
  }

  removeManualModel(model: string): boolean {
    this.availableSettings();
    // Only names added by hand can go. For a built-in or listed model this is false.
    const isRemoved = this.catalogue.removeManual(model);
    if (isRemoved) this.catalogueChanged();
    return isRemoved;
  }

  /** With this person's own sign-in. A failure is recorded and answered, not thrown. */
  async refreshOnline(person_id: string): Promise<ListingOutcome> {
    // A skipped listing isn't recorded as a failure, so it stays due and is tried at the next
    // occasion.
    if (!this.signedIn(person_id) || this.server.halt.isHalted("outbound")) return { ok: false, skipped: true };
    // Callers who come while a listing runs share its outcome, whoever started it. The field is
    // cleared at the end, or no later listing could start.
    this.listing ??= this.listOnline(person_id).finally(() => (this.listing = undefined));
    return this.listing;
  }

  async complete(person_id: string | undefined, request: SubscriptionChatRequest): Promise<ProviderCompletion> {
    if (person_id === undefined || !this.signedIn(person_id)) {
      // Both cases carry the kind `sign_in`, which the gateway's provider turns into an
      // unauthenticated error.
      throw new SubscriptionChatError(this.unavailableReason() ?? SUBSCRIPTION_SIGN_IN_MESSAGE, "sign_in");
    }
    this.refreshIfDue(person_id);
    try {
      return await this.handleOf(person_id).complete(PROVIDER, request);
    } catch (error) {
      if (error instanceof SubscriptionChatError && error.kind === "model_unavailable") {
        // For the next 24 hours the defaults pass this model over if another is usable. The failed
        // call itself isn't repeated with another model, and its error still goes to the caller.
        this.catalogue.noteDenial(request.model, failureText(error));
        this.changes += 1;
      }
      throw error;
    }
  }

  async nativeSearch(
    person_id: string | undefined,
    { model, ...request }: Omit<SubscriptionSearchRequest, "model"> & { model?: string },
  ): Promise<SubscriptionSearchAnswer> {
    // Checked here and not left to `handleOf`, which would throw an `ApiError` in place of the
    // error codes used for search.
    if (this.unavailableReason()) {
      throw new HarnessError("这台机器不能用个人订阅（公司档 / 托管档或没有秘密库）", "WEB_PROVIDER_UNAVAILABLE");
    }
    if (person_id === undefined) throw new HarnessError("不知道是谁在用，取不了订阅", "WEB_PROVIDER_UNAVAILABLE");
    if (!this.signedIn(person_id)) throw new HarnessError("还没用 ChatGPT 订阅登录", "WEB_PROVIDER_CREDENTIAL_MISSING");
    return this.handleOf(person_id).nativeSearch(PROVIDER, {
      ...request,
      model: model ?? this.defaultModel(person_id),
    });
  }

  async close(): Promise<void> {
    this.closing.abort();
    for (const attempt of this.attempts.values()) attempt.cancel();
    // Takes a missing listing and a rejected one alike, so neither keeps the shutdown from
    // finishing.
    await Promise.allSettled([this.listing, ...this.attempts.values().map(({ settled }) => settled)]);
  }

  private unavailableReason(): string | undefined {
    const { env, secrets, identity, startup } = this.server;
    // Worked out at each call, so a change of the brand's mode or of the secret store takes effect
    // without a restart. The subscription settings are read only at construction.
    const isPersonal = !parseHostedEnv(env) && modeOfBrand(identity, startup.workspace_id) !== "company";
    if (!isPersonal || !secrets.available) return NOT_PERSONAL;
    return this.settings ? undefined : NOT_SET_UP;
  }

  private availableSettings(): SubscriptionSettings {
    const reason = this.unavailableReason();
    // Several callers use this only for its throw, before they change anything.
    if (reason !== undefined || !this.settings) throw invalid(reason ?? NOT_SET_UP);
    return this.settings;
  }

  private handleOf(person_id: string): SubscriptionLogin {
    const settings = this.availableSettings();
    return this.handles.getOrInsertComputed(person_id, () =>
      createSubscriptionLogin(
        new CompositeCredentials({
          refs: envRefSource({}, this.server.env),
          subscriptions: this.recordsOf(person_id),
        }),
        { settings },
      ),
    );
  }

  private recordsOf(person_id: string): SubscriptionRecords {
    // A function and not a value, so a handle made earlier still sees whether subscriptions are
    // available now.
    const enabled = (): boolean => this.unavailableReason() === undefined;
    // The handle and sign-out must share one object per person, because the queue that orders
    // their changes lives inside it. With two objects, a refresh could restore a grant that was
    // just removed.
    return this.records.getOrInsertComputed(person_id, () => recordsFor(this.server.secrets, person_id, enabled));
  }

  private refreshIfDue(person_id: string): void {
    if (!this.catalogue.isListingDue()) return;
    // A failed listing is already answered as an outcome. What lands here is, for example, an
    // error while storing that outcome or swapping picks, which nobody else awaits when the
    // listing ran in the background.
    this.refreshOnline(person_id).catch((error: unknown) =>
      this.server.report("The subscription's models were not stored", error),
    );
  }

  private async listOnline(person_id: string): Promise<ListingOutcome> {
    // Compared as text after the listing, so one that brings the same models doesn't make the
    // gateways follow a change.
    const before = JSON.stringify(this.catalog());
    try {
      const { models } = await this.handleOf(person_id).listModels(PROVIDER, this.closing.signal);
      this.catalogue.noteListing(models);
    } catch (failure) {
      const error = failureText(failure);
      // A listing that was cut off by `close` is no real failure. Recorded as one, it would hold
      // back the next listing for an hour.
      if (!this.closing.signal.aborted) this.catalogue.noteFailedListing(error);
      return { ok: false, error };
    }
    if (JSON.stringify(this.catalog()) !== before) this.catalogueChanged();
    return { ok: true };
  }

  private catalogueChanged(): void {
    this.changes += 1;
    // Runs after the catalogue has changed, as it compares the picks with what is offered now. If
    // a hand-added model was removed, whoever had picked it moves to the current default.
    this.chosen.swapRetired(
      this.catalog().map(({ id }) => id),
      this.catalogue.resolveDefault(),
    );
  }
}

function invalid(message: string): ApiError {
  return new ApiError("invalid_input", message);
}
