/*
 * Compares the countries read from a shop with the markets in the brand's profile and replaces the
 * profile's list where the two differ. The shop is read first, and only a read that found
 * countries goes on to the comparison. That comparison writes nothing itself: it returns the new
 * list with its source and a note, which are then stored through the profile.
 */
import { marketNames, normalizeMarkets } from "@plenvaro/contracts/profiles";
import type { Clock } from "@plenvaro/core";
import type { BrandProfile } from "../profile/brand-profile.ts";
import type { MarketsSource } from "../profile/records.ts";
import { readStoreMarkets, type OpenStoreReader, type StoreList, type StoreMarketsRead } from "./store-read.ts";

/** A shop that ships to more countries than this hasn't chosen them as its markets. */
const STORE_MARKETS_LIMIT = 30;

/**
 * The title of the owner's notice is made by cutting these texts off the start of the note, so
 * both must keep the same wording.
 */
export const WHERE_IN_STORE: Record<StoreList, string> = {
  markets: "店铺后台的「市场」",
  shipping_zones: "店铺后台的配送区域",
};

export interface Reconciliation {
  markets: string[];
  source: MarketsSource & { note: string };
}

export interface StoreCorrection {
  read: StoreMarketsRead;
  applied?: Reconciliation;
}

interface ReconcileInput {
  /** Of the profile's present markets. */
  source?: MarketsSource;
  current?: readonly string[];
  store: readonly string[];
  from: StoreList;
  at: string;
}

/** Nothing where the profile stays as it is. A person's list is never corrected. */
export function reconcileStoreMarkets(input: ReconcileInput): Reconciliation | undefined {
  const { source, current = [], from, at } = input;
  const markets = normalizeMarkets(input.store);
  if (source?.from === "human" || markets.length === 0 || markets.length > STORE_MARKETS_LIMIT) return undefined;
  // With US and CA in the profile and US and GB in the shop, GB is added and CA removed. The same
  // countries in another order are no change.
  const added = markets.filter((code) => !current.includes(code));
  const removed = current.filter((code) => !markets.includes(code));
  const changes = [
    ...(added.length > 0 ? [`加上了 ${marketNames(added)}`] : []),
    ...(removed.length > 0 ? [`去掉了 ${marketNames(removed)}`] : []),
  ];
  if (changes.length === 0) return undefined;
  const change = current.length === 0 ? `设成了 ${marketNames(markets)}` : `校正：${changes.join("，")}`;
  const evidence = [{ url: "store", locator: from, quote: markets.join(" ") }];
  return { markets, source: { from: "store", evidence, note: `按${WHERE_IN_STORE[from]}${change}`, at } };
}

export async function correctMarketsFromStore(
  open: OpenStoreReader,
  profile: BrandProfile,
  clock: Clock,
): Promise<StoreCorrection> {
  const read = await readStoreMarkets(open);
  if (read.kind !== "read") return { read };
  const { markets: current, markets_source: source } = profile.brandProfile();
  const applied = reconcileStoreMarkets({ source, current, store: read.codes, from: read.from, at: clock.now() });
  // When setMarkets gives back a falsy value, the caller gets the read without a correction.
  return applied && profile.setMarkets(applied.markets, applied.source) ? { read, applied } : { read };
}
