/*
 * Keeps each organisation's credits in memory and serves the price list, the balance and the usage
 * over HTTP. A purse is made when an organisation is first touched. `reserve` draws from its lots
 * and raises `held`; after that one call of either `settle` or `release` ends the reservation and
 * gives back what was not charged. Spending is recorded apart from the purse, in `spent`, which
 * `settle` and other callers fill through `enter` and which the usage route filters and groups.
 */
import { randomUUID } from "node:crypto";
import { formatCredits, pricingBlockOf, roundCredits } from "@plenvaro/contracts/cloud";
import { DAY_MS } from "@plenvaro/contracts/durations";
import type { Context } from "hono";
import type { CloudPrincipal } from "../accounts/accounts.ts";
import { type CloudFrame, Refusal } from "../frame.ts";
import { availableCredits, type CreditLot, type Draw, drawCredits, returnCredits } from "./credit-lots.ts";
import { SAMPLE_PRICING_CATALOG } from "./price-list.ts";

/** What an organisation has before it buys or spends any. A part of it is a gift, which is lost after a year. */
const FIRST_CREDITS = { given: 20, bought: 80 };
const GIFT_LIFE_MS = 365 * DAY_MS;

export interface ReservationRequest {
  org_id: string;
  workspace_id: string;
  capability: string;
  unit: string;
  quantity: number;
  credits: number;
  request_id: string;
  /** Who in the workspace asked. */
  member?: string | undefined;
}

export interface Reservation extends ReservationRequest {
  id: string;
  draws: readonly Draw[];
}

/**
 * `reserve` throws this before it holds or draws anything, so a caller that catches it has no
 * reservation to undo.
 */
export class StandInWalletError extends Error {
  readonly code = "insufficient_credits";
}

/** One spending, as the usage counts it. */
export interface UsageEntry extends Pick<ReservationRequest, "workspace_id" | "capability" | "quantity" | "member"> {
  credits: number;
  at: string;
}

/**
 * `held` is the sum of the open reservations. Their credits have already been drawn from `lots`,
 * so `held` is not subtracted again when the available amount is worked out.
 */
interface Purse {
  lots: CreditLot[];
  held: number;
}

/** Credits by organisation. What is reserved is held until it is settled or released. */
export class StandInWallet {
  /** Oldest first, by organisation. */
  readonly spent = new Map<string, UsageEntry[]>();
  private readonly now: () => string;
  private readonly purses = new Map<string, Purse>();
  private readonly reservations = new Map<string, Reservation>();

  constructor(now: () => string) {
    this.now = now;
  }

  purseOf(org_id: string): { available: number; held: number } {
    const { lots, held } = this.openPurse(org_id);
    return { available: availableCredits(lots, this.now()), held };
  }

  /** Adds to what is available, or takes from it. */
  move(org_id: string, credits: number): void {
    // The sign picks the path: -5 draws 5 credits from the lots, while 5 adds a new lot without
    // `expires_at`, so added credits carry no end date as the gift does. The balance is not
    // checked here; callers compare with `available` first.
    const { lots } = this.openPurse(org_id);
    if (credits < 0) drawCredits(lots, -credits, this.now());
    else lots.push({ credits, granted_at: this.now() });
  }

  reserve(request: ReservationRequest): Reservation {
    const { org_id, credits } = request;
    const { available } = this.purseOf(org_id);
    if (available < credits) {
      const amounts = `这一次要 ${formatCredits(credits)} 积分，可用 ${formatCredits(available)}`;
      throw new StandInWalletError(`积分不够了：${amounts}。`);
    }
    const purse = this.openPurse(org_id);
    purse.held = roundCredits(purse.held + credits);
    // The draws stay in the reservation because `settle` and `release` must tell `returnCredits`
    // where the credits came from.
    const draws = drawCredits(purse.lots, credits, this.now());
    const reservation = { ...request, id: `rsv_${randomUUID()}`, draws };
    this.reservations.set(reservation.id, reservation);
    return reservation;
  }

  /** Charges no more than was reserved. */
  settle({ id }: Reservation, quantity: number, credits: number): number {
    // Ending comes first because it throws for an unknown or already ended id, so a second call
    // neither returns credits nor counts the usage twice.
    const reservation = this.end(id);
    // With 30 reserved, a cost of 12 charges 12 and returns 18; a cost of 45 charges 30 and
    // returns 0.
    const charged = Math.min(credits, reservation.credits);
    returnCredits(reservation.draws, reservation.credits - charged);
    const { org_id, workspace_id, capability, member } = reservation;
    this.enter(org_id, { workspace_id, capability, quantity, member, credits: charged, at: this.now() });
    return charged;
  }

  release({ id }: Reservation): void {
    const { draws, credits } = this.end(id);
    returnCredits(draws, credits);
  }

  enter(org_id: string, entry: UsageEntry): void {
    this.spent.getOrInsertComputed(org_id, () => []).push(entry);
  }

  /**
   * Both ways of closing a reservation pass through here. The amounts come from the stored
   * reservation, looked up by id, and not from the object the caller hands in.
   */
  private end(id: string): Reservation {
    const reservation = this.reservations.get(id);
    if (!reservation) throw new Error(`There is no open reservation ${id}.`);
    this.reservations.delete(id);
    const purse = this.openPurse(reservation.org_id);
    purse.held = roundCredits(purse.held - reservation.credits);
    return reservation;
  }

  private openPurse(org_id: string): Purse {
    // The callback runs only for an organisation without a purse, so the first credits are given
    // once. Merely asking for the balance is enough to start the life of the gift.
    return this.purses.getOrInsertComputed(org_id, () => {
      const granted_at = this.now();
      const expires_at = new Date(Date.parse(granted_at) + GIFT_LIFE_MS).toISOString();
      const { given, bought } = FIRST_CREDITS;
      return {
        held: 0,
        lots: [
          { credits: given, granted_at, expires_at },
          { credits: bought, granted_at },
        ],
      };
    });
  }
}

type Group = "capability" | "workspace" | "day" | "member";

/**
 * Doubles as the list of groupings that `isGroup` accepts. The day is the first ten characters of
 * the stamp, which is the date in an ISO time.
 */
const KEYS: Readonly<Record<Group, (entry: UsageEntry) => string | undefined>> = {
  capability: ({ capability }) => capability,
  workspace: ({ workspace_id }) => workspace_id,
  day: ({ at }) => at.slice(0, 10),
  member: ({ member }) => member,
};

export function addWallet(frame: CloudFrame): StandInWallet {
  const { app } = frame;
  const wallet = new StandInWallet(() => frame.now());

  app.get("/v1/pricing", (c) => {
    frame.principalOf(c);
    return c.json(SAMPLE_PRICING_CATALOG);
  });
  app.get("/v1/wallet", (c) => c.json({ ...wallet.purseOf(frame.principalOf(c).org_id), at: frame.now() }));
  app.get("/v1/wallet/usage", (c) => {
    const group = c.req.query("group") ?? "";
    const from = c.req.query("from") ?? "";
    // A missing parameter has become an empty string, which is neither a key of `KEYS` nor a date
    // that can be parsed, so it is refused as well.
    if (!isGroup(group) || Number.isNaN(Date.parse(from)))
      throw new Refusal(400, "invalid_input", "group 或 from 不对");
    return c.json(usageOf(wallet, frame.principalOf(c), group, { from, to: frame.now() }));
  });
  return wallet;
}

/** Who in the workspace a request is made for. */
export function memberOf(c: Context): string | undefined {
  return c.req.header("x-plenvaro-member");
}

/** One brand's members are no business of the others; all else is the whole account's. */
function usageOf(
  wallet: StandInWallet,
  { org_id, workspace_id }: CloudPrincipal,
  group: Group,
  time: { from: string; to: string },
) {
  const entries = (wallet.spent.get(org_id) ?? []).filter(
    (entry) =>
      Date.parse(entry.at) >= Date.parse(time.from) && (group !== "member" || entry.workspace_id === workspace_id),
  );
  const byKey = Map.groupBy(entries, KEYS[group]);
  // Entries without a member have the key `undefined` and get no row. Grouped by member, 2 credits
  // of a known member and 3 of nobody give one row of 2, `unattributed` of 3 and a total of 5.
  const rows = [...byKey].flatMap(([key, own]) => (key === undefined ? [] : [{ key, ...amountsOf(own) }]));
  return {
    group,
    ...time,
    rows,
    ...(group === "member" && { unattributed: amountsOf(byKey.get(undefined) ?? []) }),
    total_credits: amountsOf(entries).credits,
  };
}

function amountsOf(entries: readonly UsageEntry[]) {
  // Rounds once, after adding, so that small floating-point errors of many entries don't pile up.
  // An empty list gives 0.
  const creditsOf = (some: readonly UsageEntry[]) => roundCredits(some.reduce((sum, { credits }) => sum + credits, 0));
  const blocks = Map.groupBy(entries, pricingBlockOf);
  return {
    credits: creditsOf(entries),
    quantity: entries.reduce((sum, { quantity }) => sum + quantity, 0),
    calls: entries.length,
    blocks: Object.fromEntries([...blocks].map(([block, own]) => [block, creditsOf(own)])),
  };
}

function isGroup(value: string): value is Group {
  // Looks at own keys only; with `in`, an inherited name such as `toString` would pass as a group.
  return Object.hasOwn(KEYS, value);
}
