/*
 * Keeps one long-lived Gateway for a brand and brings it into line with the settings in force.
 * Both gateway() and setup() first compare the settings document and the subscription's revision
 * with those of the last assembly, and build a new selection, providers and policy only on a
 * difference. The Gateway instance outlives such a rebuild, while the source providers are
 * replaced and the former ones disposed of.
 */
import { newTraceId } from "@plenvaro/api";
import { Gateway, USAGE_EVENT } from "@plenvaro/model-gateway";
import type { Brand } from "../assembly/brand.ts";
import { RATE_CARD_FILE } from "./files.ts";
import type { Inheritance } from "./inheritance.ts";
import { rateCardIn } from "./prices/rate-card.ts";
import type { SettingsDocument } from "./settings/settings-document.ts";
import { decisionProviderOf } from "./sources/decision-route.ts";
import { imageProviderOf } from "./sources/image-route.ts";
import { policyOf } from "./sources/policy.ts";
import { SourceProviders } from "./sources/providers.ts";
import { Selection, STUB_REF } from "./sources/selection.ts";
import type { Setup } from "./sources/setup.ts";
import { subscriptionSource } from "./sources/subscription-source.ts";
import type { Subscription } from "./subscription/subscription.ts";

/**
 * A brand's gateway, kept in step with the settings that hold for it. A brand that follows its company has a gateway
 * of its own all the same, so what it has spent stays its own when it stops or starts following.
 */
export class BrandGateway {
  private readonly brand: Brand;
  private readonly inheritance: Inheritance;
  private readonly subscription: Subscription;
  private readonly instance: Gateway;
  /**
   * What the last assembly was made from, and its result. Undefined until setup() first runs.
   */
  private current: { document: SettingsDocument; revision: string | undefined; setup: Setup } | undefined;

  constructor(brand: Brand, inheritance: Inheritance, subscription: Subscription) {
    const { eventLog, trace } = brand.server;
    this.brand = brand;
    this.inheritance = inheritance;
    this.subscription = subscription;
    // Starts with no providers and a stub policy, because the settings are first read in setup().
    this.instance = new Gateway({
      providers: [],
      policy: { default: STUB_REF, prices: {} },
      clock: brand.clock,
      halted: () => brand.halt.isHalted("model"),
      trace: { newTraceId: () => trace.current() ?? newTraceId() },
      eventSink: (event) => void eventLog.append(event),
      latestUsageEvent: (workspace_id) => eventLog.latest(workspace_id, USAGE_EVENT),
    });
    // Looks at current when the brand stops, so it disposes of the providers in use by then, or of
    // none if setup() never ran.
    brand.onStop(() => this.current?.setup.providers.dispose());
  }

  gateway(): Gateway {
    this.setup();
    return this.instance;
  }

  /** Assembled from what is on the disk, and again only when that or the subscription has changed. */
  setup(): Setup {
    const { brand, subscription, current } = this;
    const settings = this.inheritance.effectiveSettings();
    const document = settings.read();
    // A subscription that is not signed in within this brand counts as undefined, so its revisions
    // cause no rebuild here.
    const revision = subscription.signedInWithin(brand.id) ? subscription.revision : undefined;
    // The document is compared by identity: a new object with equal contents still leads to a
    // rebuild.
    if (current?.document === document && current.revision === revision) return current.setup;

    const personal =
      revision === undefined ? [] : [subscriptionSource(subscription, document, brand.anchor()?.person_id)];
    const selection = new Selection(document, [...settings.usableSources(), ...personal], settings.bareCloud());
    const providers = new SourceProviders(brand, selection, subscription);
    const policy = policyOf(selection);
    this.instance.reconfigure({
      providers: providers.all,
      policy,
      images: imageProviderOf(selection) ?? null,
      decisions: decisionProviderOf(selection) ?? null,
    });
    // Comes after reconfigure(), so the gateway has its new providers before the old ones go. An
    // error while assembling them leaves the former setup current.
    current?.setup.providers.dispose();
    const rateCard = () => selection.cloud() && rateCardIn(brand.server.pathOf(RATE_CARD_FILE));
    this.current = { document, revision, setup: { selection, policy, providers, subscription, rateCard } };
    return this.current.setup;
  }
}
