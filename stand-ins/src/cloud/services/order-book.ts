/*
 * Keeps the orders in memory and offers the small steps from which a subclass builds whole
 * actions. An action calls `step` before it changes anything else, since a refused step throws and
 * must leave the order as it was. `charge` takes credits from the customer's balance, `settle`
 * moves them from escrow to the provider and `refundOf` from escrow back to the customer. Each of
 * these movements becomes a ledger row, which `onMovement` hears of. `finish` clears up an ended
 * order but leaves its status to the caller.
 */
import {
  formatCredits,
  roundCredits,
  SERVICE_LEDGER_CAPABILITIES,
  SERVICE_ORDER_DEFAULTS,
  SERVICE_ORDER_TERMINAL_STATUSES,
  type ServiceMilestone,
  serviceMilestoneCredits,
  serviceOrderActions,
  serviceOrderTransition,
} from "@plenvaro/contracts/cloud";
import { DAY_MS, HOUR_MS } from "@plenvaro/contracts/durations";
import {
  conflict,
  type LedgerRow,
  type Order,
  type OrderMessage,
  type OrderMilestone,
  StandInServiceError,
} from "./order.ts";

const NOT_NOW = "这一单现在不能这样做。";
const ONE_MILESTONE: ServiceMilestone[] = [{ id: "all", label_zh: "交付", label_en: "Delivery", share_percent: 100 }];

export interface OrderBookOptions {
  /** Of the customer's credits. */
  available(): number;
  spend(credits: number): void;
  refund(credits: number): void;
  newId(prefix: string): string;
  now(): string;
  /** Hears of every row of the ledger. */
  onMovement?(row: LedgerRow): void;
  /** Each listing first moves every order on by a step. */
  autopilot?: boolean;
}

/** The orders, and the steps of which everything that happens to one is made. */
export class OrderBook {
  /** In the order in which they were made. */
  readonly orders = new Map<string, Order>();
  readonly ledger: LedgerRow[] = [];
  protected readonly options: OrderBookOptions;

  constructor(options: OrderBookOptions) {
    this.options = options;
  }

  /** What the customer sees. Contact details are no longer given out once the order is over. */
  view(id: string) {
    const { view, messages } = this.orderOf(id);
    // Cloned so that the contact details are deleted from the copy alone and the caller can't
    // change the stored order through the answer.
    const copy = structuredClone(view);
    if (isOver(view.status) && copy.contact) {
      delete copy.contact.provider_contact;
      delete copy.contact.user_contact;
    }
    // The transitions know only the status, so `revise` is taken out here once no revisions are
    // left.
    const actions = serviceOrderActions(view.status, "user").filter(
      (action) => action !== "revise" || view.revisions_left > 0,
    );
    return { ...copy, message_count: view.kind === "standard" ? 0 : messages.length, actions };
  }

  protected orderOf(id: string): Order {
    const order = this.orders.get(id);
    if (!order) throw new StandInServiceError(404, "not_found", "没有这一单。", { reason: "not_found" });
    return order;
  }

  protected step({ view }: Order, action: string, by: string): void {
    const { status } = view;
    const transition = serviceOrderTransition(status, action, by);
    if (!transition) throw conflict(NOT_NOW, { status, action });
    // Takes the first of the possible targets. An action that can end in another status sets it
    // afterwards, as `resolve` does.
    view.status = transition.to[0];
  }

  /**
   * Refuses before spending, with both amounts in the details: 40 asked with 25 available gives a
   * 402 and moves nothing. It does not raise `escrow_credits`; that is left to the caller.
   */
  protected charge(order_id: string, credits: number): void {
    const available = this.options.available();
    if (available < credits) {
      const amounts = `这一单要 ${formatCredits(credits)} 积分，可用 ${formatCredits(available)}`;
      const message = `积分不够了：${amounts}。去"账号与积分"里充值后再试。`;
      throw new StandInServiceError(402, "insufficient_credits", message, { required: credits, available });
    }
    this.options.spend(credits);
    this.enter(SERVICE_LEDGER_CAPABILITIES.escrow, order_id, credits, credits);
  }

  /** Pays the provider out of what is held. */
  protected settle({ view }: Order, credits: number): void {
    // Never pays more than is held: with 40 in escrow, a claim of 50 settles 40.
    const amount = roundCredits(Math.min(credits, view.escrow_credits));
    if (amount <= 0) return;
    view.escrow_credits = roundCredits(view.escrow_credits - amount);
    view.settled_credits = roundCredits(view.settled_credits + amount);
    // `credits` is 0 because the balance was already charged when the credits went into escrow;
    // only `quantity` tells what moved.
    this.enter(SERVICE_LEDGER_CAPABILITIES.complete, view.id, 0, amount);
  }

  protected refundOf({ view }: Order, credits: number): void {
    const amount = Math.min(roundCredits(credits), view.escrow_credits);
    // An empty escrow ends the call here, so a second refund gives nothing back and writes no row.
    if (amount <= 0) return;
    view.escrow_credits = roundCredits(view.escrow_credits - amount);
    view.refunded_credits = roundCredits(view.refunded_credits + amount);
    this.options.refund(amount);
    // A refund of 15 is entered as -15 credits and a quantity of 15, so summing `credits` over the
    // ledger gives the net cost.
    this.enter(SERVICE_LEDGER_CAPABILITIES.refund, view.id, -amount, amount);
  }

  protected splitMilestones({ view, service }: Order, total: number): OrderMilestone[] {
    // The quote's own milestones win over those of the service, and a single one of 100 percent
    // stands in when neither has any. An empty list is passed over like a missing one.
    const definitions = [view.quote?.milestones, service.milestones, ONE_MILESTONE].find((list) => list?.length) ?? [];
    const credits = serviceMilestoneCredits(total, definitions);
    return definitions.map((definition, place) => ({
      ...definition,
      credits: credits[place] ?? 0,
      status: "pending" as const,
    }));
  }

  protected currentMilestone({ view, segment }: Order): OrderMilestone | undefined {
    return view.milestones?.[segment];
  }

  /** An ended order holds no credits, has no deadlines, and keeps its files only for a while. */
  protected finish(order: Order): void {
    const { view } = order;
    const now = this.options.now();
    // Whatever is still in escrow goes to the customer, so the provider's part must be settled
    // before `finish` is called.
    this.refundOf(order, view.escrow_credits);
    view.finished_at = now;
    for (const extra of view.extras ?? []) {
      // An extra that nobody answered would otherwise stay pending on an order that is over.
      if (extra.status === "pending") Object.assign(extra, { status: "withdrawn", answered_at: now });
    }
    const expires_at = this.inMs(SERVICE_ORDER_DEFAULTS.deliverable_retention_days * DAY_MS);
    for (const attachment of view.attachments ?? []) attachment.expires_at = expires_at;
    view.deliverables_expire_at = expires_at;
    delete view.respond_by;
    delete view.deliver_by;
    delete view.waiting_for;
    delete view.auto_accept_at;
  }

  protected say({ messages }: Order, from: OrderMessage["from"], kind: OrderMessage["kind"], text: string) {
    const message: OrderMessage = { from, kind, text, at: this.options.now() };
    messages.push(message);
    return { ...message };
  }

  /** Stamps the change, and gives what the customer sees now. */
  protected changed({ view }: Order) {
    view.updated_at = this.options.now();
    return this.view(view.id);
  }

  protected inHours(hours: number): string {
    return this.inMs(hours * HOUR_MS);
  }

  /**
   * Counts from the clock in the options, the same one that deadlines are later compared with, and
   * not from the system's.
   */
  private inMs(ms: number): string {
    return new Date(Date.parse(this.options.now()) + ms).toISOString();
  }

  private enter(capability: string, order_id: string, credits: number, quantity: number): void {
    const row = { capability, order_id, credits, quantity, at: this.options.now() };
    this.ledger.push(row);
    // The listener gets the very object the ledger keeps, so it should copy the row and not change
    // it.
    this.options.onMovement?.(row);
  }
}

export function isOver(status: string): boolean {
  return SERVICE_ORDER_TERMINAL_STATUSES.includes(status);
}
