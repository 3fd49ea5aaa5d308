/*
 * Holds a directory of creators in memory and sells three things from it: a lookup, an audit and a
 * contact. add fills maps under one key of channel and handle; browse, audit and reveal read them
 * and pay through charge, which takes the price from the catalog and settles it with the wallet.
 * What brings the caller nothing new, or too little, is decided before charge, so it costs
 * nothing. Failures that a caller can act on are thrown as StandInKolError.
 */
import { randomUUID } from "node:crypto";
import { catalogCreditsFor, type PricingCatalog } from "@plenvaro/contracts/cloud";
import { MINUTE_MS } from "@plenvaro/contracts/durations";
import type { CloudPrincipal } from "../accounts/accounts.ts";
import { StandInWalletError, type StandInWallet } from "../money/wallet.ts";

const FEWEST_OBSERVATIONS = 3;
const LIMIT = { usual: 20, most: 50 };
/** Paging through one search is charged once. */
const SEARCH_WINDOW_MS = 10 * MINUTE_MS;
const UNIT = "creator";
/**
 * Feeds both the Metric type and the check in view, so a name added here becomes a required number
 * on every card.
 */
const METRICS = ["posts_30d", "engagement_rate"] as const;

type Metric = (typeof METRICS)[number];

export interface CreatorCard extends Record<Metric, number> {
  channel: string;
  handle: string;
  followers: number;
  categories: string[];
  /**
   * Worked out by view for each answer; a value on a stored card is ignored.
   */
  metrics_missing?: string[];
}

export type CreatorKey = Pick<CreatorCard, "channel" | "handle">;

export class StandInKolError extends Error {
  readonly code: "invalid_input" | "not_found" | "insufficient_credits";

  constructor(code: StandInKolError["code"], message: string) {
    super(message);
    this.code = code;
  }
}

export interface CreatorOptions {
  wallet: StandInWallet;
  /**
   * Must give a string that Date.parse understands, as the search window is measured with it.
   */
  now: () => string;
  pricing: PricingCatalog["pricing"];
}

/** The public directory of creators. A look, an audit and a contact address each cost credits. */
export class KolPublicStandIn {
  private readonly options: CreatorOptions;
  private readonly cards = new Map<string, CreatorCard>();
  private readonly observations = new Map<string, Partial<Record<Metric, number>>[]>();
  private readonly contacts = new Map<string, { email: string; source: string }>();
  /**
   * When a search was last paid for, by workspace, channel and text.
   */
  private readonly searchedAt = new Map<string, string>();

  constructor(options: CreatorOptions) {
    this.options = options;
  }

  add(
    card: CreatorCard,
    more: { observations?: Partial<Record<Metric, number>>[]; contact?: { email: string; source: string } } = {},
  ): void {
    const key = keyOf(card);
    // Adding the same creator again replaces the card, but earlier observations and contact stay
    // unless new ones are given.
    this.cards.set(key, card);
    if (more.observations) this.observations.set(key, more.observations);
    if (more.contact) this.contacts.set(key, more.contact);
  }

  browse(
    principal: CloudPrincipal,
    query: { channel?: string | undefined; q?: string | undefined; limit?: number | undefined },
  ) {
    // Brought into range instead of refused: 0 becomes 1, 200 becomes 50, and a missing limit 20.
    const limit = Math.min(LIMIT.most, Math.max(1, query.limit ?? LIMIT.usual));
    const q = query.q?.trim().toLowerCase() ?? "";
    // Without a channel each card is compared with its own, so all match. The text is lowered but
    // the handle is compared as stored.
    const creators = [...this.cards.values()]
      .filter(({ channel, handle }) => channel === (query.channel ?? channel) && handle.includes(q))
      .toSorted((one, other) => other.followers - one.followers)
      .slice(0, limit)
      .map((card) => this.view(card));
    // An empty result is free and isn't remembered.
    if (creators.length === 0) return { creators, credits: 0 };

    const now = this.options.now();
    // The limit isn't part of the key, so asking for more of the same search within the window is
    // free.
    const search = [principal.workspace_id, query.channel ?? "*", q].join("|");
    // A search without text is never remembered, so each one that finds somebody is charged.
    const last = q === "" ? undefined : this.searchedAt.get(search);
    // Free repeats don't move the window: paid at 12:00, a search is free at 12:09 and charged
    // again at 12:10.
    if (last !== undefined && Date.parse(now) - Date.parse(last) < SEARCH_WINDOW_MS) return { creators, credits: 0 };
    const credits = this.charge(principal, "data.kol.lookup");
    // Noted only after charge has succeeded, so a failed payment opens no free window.
    if (q !== "") this.searchedAt.set(search, now);
    return { creators, credits };
  }

  /** It makes up no authenticity, benchmark or risk: only the real service has those. */
  audit(principal: CloudPrincipal, key: CreatorKey) {
    const { channel, handle, posts_30d } = this.cardOf(key);
    const sample_size = this.observations.get(keyOf(key))?.length ?? 0;
    // Of the samples below, "trailkitchen" has 3 observations and is charged; "slowcamping" has 1,
    // so its audit says so and costs 0.
    const insufficient_samples = sample_size < FEWEST_OBSERVATIONS;
    const tooFew = `样本不够：这个人身上只有 ${sample_size} 条观察，至少要 ${FEWEST_OBSERVATIONS} 条。样本不够，这次不收。`;
    return {
      channel,
      handle,
      depth: "basic",
      sample_size,
      insufficient_samples,
      active_30d: posts_30d > 0,
      risk_flags: [],
      note: insufficient_samples ? tooFew : `基于 ${sample_size} 条观察。`,
      generated_at: this.options.now(),
      credits: insufficient_samples ? 0 : this.charge(principal, "data.kol.audit"),
    };
  }

  reveal(principal: CloudPrincipal, key: CreatorKey) {
    const { channel, handle } = this.cardOf(key);
    const contact = this.contacts.get(keyOf(key));
    // Checked before charge, so nobody pays for a contact that isn't there.
    if (!contact) throw new StandInKolError("not_found", "这个人没有公开的联系方式，这次不收。");
    const credits = this.charge(principal, "data.kol.reveal");
    return { channel, handle, ...contact, at: this.options.now(), credits };
  }

  /** A figure of 0 is missing, unless somebody has observed it. */
  view({ metrics_missing: _, ...card }: CreatorCard): CreatorCard {
    const observed = this.observations.get(keyOf(card)) ?? [];
    // "slowcamping" has 0 posts and no observation of posts, so posts_30d is missing. An observed
    // row with posts_30d 0 would make it a real zero.
    const missing = METRICS.filter(
      (metric) => card[metric] === 0 && !observed.some((row) => typeof row[metric] === "number"),
    );
    // The categories are copied, so a caller who changes the answer doesn't change the stored
    // card. metrics_missing is left out when nothing is missing.
    return { ...card, categories: [...card.categories], ...(missing.length > 0 && { metrics_missing: missing }) };
  }

  charge({ org_id, workspace_id }: CloudPrincipal, capability: string): number {
    const { wallet, pricing } = this.options;
    const credits = catalogCreditsFor(pricing, capability, 1);
    // Only an absent price is an error; a price of 0 goes on to the wallet.
    if (credits === undefined) throw new StandInKolError("invalid_input", `价目表里没有 ${capability} 这一项`);
    // A new id for each call, so two equal purchases are two separate requests to the wallet.
    const request_id = `req_${randomUUID()}`;
    try {
      const request = { org_id, workspace_id, capability, unit: UNIT, quantity: 1, credits, request_id };
      return wallet.settle(wallet.reserve(request), 1, credits);
    } catch (error) {
      // Each wallet error gets this one code and keeps its message; anything else passes through
      // as it is.
      if (error instanceof StandInWalletError) throw new StandInKolError("insufficient_credits", error.message);
      throw error;
    }
  }

  private cardOf(key: CreatorKey): CreatorCard {
    const card = this.cards.get(keyOf(key));
    if (!card) throw new StandInKolError("not_found", "名录里没有这个人。");
    return card;
  }
}

/**
 * Each entry is the argument list of one add call, to be spread into it.
 */
export const SAMPLE_CREATORS: readonly Parameters<KolPublicStandIn["add"]>[] = [
  [
    {
      channel: "youtube",
      handle: "trailkitchen",
      followers: 48_000,
      categories: ["outdoor", "cooking"],
      posts_30d: 6,
      engagement_rate: 0.041,
    },
    {
      observations: [{ posts_30d: 6 }, { posts_30d: 5 }, { engagement_rate: 0.041 }],
      contact: { email: "hello@trailkitchen.example", source: "channel_about" },
    },
  ],
  [
    {
      channel: "instagram",
      handle: "slowcamping",
      followers: 12_500,
      categories: ["outdoor"],
      posts_30d: 0,
      engagement_rate: 0.06,
    },
    { observations: [{ engagement_rate: 0.06 }] },
  ],
];

function keyOf({ channel, handle }: CreatorKey): string {
  // Gives "youtube|trailkitchen", for instance. Upper and lower case count, so a key must be
  // spelled as the card was added.
  return `${channel}|${handle}`;
}
