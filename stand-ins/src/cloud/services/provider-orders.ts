/*
 * Adds the acts of the provider, the operations team and the clock to the order book. Each act
 * finds the order, lets `step` or a check of its own refuse it, and then changes the view and adds
 * any message. The usual path is quote, take and deliver, while `expire` and `resolve` end an
 * order through `finish`. `passDeadlines` and `advance` run these same acts for the clock and the
 * autopilot, and are protected so that a subclass decides when.
 */
import { roundCredits } from "@plenvaro/contracts/cloud";
import { isOver, OrderBook } from "./order-book.ts";
import { conflict, type ContactDetails, type ExtraCharge, type Order, type ServiceQuote } from "./order.ts";

const DELIVER_HOURS = 336;
const TAKES_EXTRAS = ["paid", "in_progress", "waiting_user", "delivered"];

export type Resolution = "full_refund" | "partial_refund" | "no_refund";

/** What the provider does to an order, and what the operations team and the deadlines do. */
export class ProviderOrders extends OrderBook {
  quote(id: string, { credits, deliver_hours, milestones, note }: Omit<ServiceQuote, "quoted_at">) {
    const order = this.orderOf(id);
    const { view } = order;
    this.step(order, "quote", "operator");
    view.quote = {
      credits,
      deliver_hours,
      ...(milestones && { milestones }),
      ...(note !== undefined && { note }),
      quoted_at: this.options.now(),
    };
    // The quote sets the price only; no credits move here. The deadline below goes because the
    // answer it waited for has now been given.
    view.total_credits = credits;
    delete view.respond_by;
    this.say(order, "system", "status", `报价 ${credits} 积分。`);
    return this.changed(order);
  }

  take(id: string) {
    const order = this.orderOf(id);
    const { view, service } = order;
    // Read before `step`, which overwrites the status. An order taken from another status keeps
    // its delivery deadline and its milestones as they are.
    const wasPaid = view.status === "paid";
    this.step(order, "take", "operator");
    delete view.respond_by;
    delete view.waiting_for;
    if (wasPaid) {
      const hours = view.quote?.deliver_hours ?? service.promise.deliver_hours;
      // The quote's hours come before the promise of the service, and a number that isn't positive
      // falls back to 336 hours, which is 14 days. A quote of 72 gives 72 hours from now.
      view.deliver_by = this.inHours(hours > 0 ? hours : DELIVER_HOURS);
      const [first] = view.milestones ?? [];
      if (first) first.status = "in_progress";
      this.say(order, "system", "status", "接单了。");
    }
    return this.changed(order);
  }

  /** `completed`: for a standard order, how much of each line was done. */
  deliver(id: string, completed: ReadonlyMap<string, number> = new Map()) {
    const order = this.orderOf(id);
    const { view, service } = order;
    this.step(order, "deliver", "operator");
    for (const line of view.lines ?? []) {
      const done = completed.get(line.item_id);
      // A count of 0 is stored, since only a missing one is skipped. A line left without a count
      // is taken as wholly done.
      if (done !== undefined) line.completed = done;
    }
    const auto_accept_at = this.inHours(service.auto_accept_hours);
    view.auto_accept_at = auto_accept_at;
    const milestone = this.currentMilestone(order);
    if (milestone) milestone.auto_accept_at = auto_accept_at;
    // A delivered order whose acceptance isn't due yet is still tested against `deliver_by` in
    // `passDeadlines`, so leaving it here would let the order expire while the customer is looking
    // at the work.
    delete view.deliver_by;
    delete view.waiting_for;
    this.say(order, "system", "status", "交付了，等你验收。");
    return this.changed(order);
  }

  askUser(id: string, waiting_for: string) {
    const order = this.orderOf(id);
    this.step(order, "ask_user", "operator");
    order.view.waiting_for = waiting_for;
    this.say(order, "provider", "text", waiting_for);
    return this.changed(order);
  }

  requestExtra(id: string, input: Pick<ExtraCharge, "credits" | "reason" | "deliver_hours">): ExtraCharge {
    const order = this.orderOf(id);
    const { view } = order;
    if (view.kind !== "custom") throw conflict("标准件不走追加费用。");
    if (!TAKES_EXTRAS.includes(view.status)) throw conflict("这一单现在不能追加费用。");
    // One open question at a time, so a new extra can't be asked for until the last is answered or
    // withdrawn.
    if (view.extras?.some(({ status }) => status === "pending")) throw conflict("上一条追加用户还没回。");
    const { reason, deliver_hours } = input;
    const credits = roundCredits(input.credits);
    const requested_at = this.options.now();
    const extra: ExtraCharge = {
      id: this.options.newId("x"),
      credits,
      reason,
      ...(deliver_hours !== undefined && { deliver_hours }),
      status: "pending",
      requested_at,
    };
    // Only the request is recorded. The balance and the escrow stay untouched, as the message to
    // the customer says.
    view.extras = [...(view.extras ?? []), extra];
    this.say(order, "provider", "text", `想追加 ${credits} 积分：${reason}（你点头才扣）`);
    this.changed(order);
    return { ...extra };
  }

  requestContact(id: string, reason: string, provider: ContactDetails) {
    const order = this.orderOf(id);
    if (order.view.kind !== "custom") throw conflict("标准件不出联系方式。");
    // Kept on the order and not in the view, so `view` doesn't show the provider's details while
    // the request is pending. A new request replaces the exchange before it.
    order.provider_contact = provider;
    const requested_at = this.options.now();
    order.view.contact = { id: this.options.newId("ctx"), reason, status: "pending", requested_at };
    this.changed(order);
    return { ...order.view.contact };
  }

  /** Nobody took it, nobody quoted, or the delivery is overdue. */
  expire(id: string) {
    const order = this.orderOf(id);
    this.step(order, "expire", "system");
    this.refundOf(order, order.view.escrow_credits);
    for (const milestone of order.view.milestones ?? []) {
      // Milestones already accepted keep their status; the refund above covers only what is still
      // in escrow.
      if (milestone.status !== "accepted") milestone.status = "refunded";
    }
    this.finish(order);
    return this.changed(order);
  }

  /**
   * Decides over the current milestone and gives back the later ones. With milestones of 30 and
   * 10, the first in dispute, 40 in escrow and a partial refund of 12: `inReview` is 30, 12 go
   * back, 18 are settled, the later 10 are refunded, and escrow ends at 0.
   */
  resolve(id: string, resolution: Resolution, note: string, refund_credits = 0) {
    const order = this.orderOf(id);
    const { view } = order;
    this.step(order, "resolve", "operator");
    const current = this.currentMilestone(order);
    // An order without milestones has its whole escrow in review.
    const inReview = current?.credits ?? view.escrow_credits;
    const returned = { full_refund: inReview, partial_refund: Math.min(refund_credits, inReview), no_refund: 0 }[
      resolution
    ];
    this.refundOf(order, returned);
    this.settle(order, roundCredits(inReview - returned));
    // Only a full return counts as refunded. A milestone of 0 credits ends as accepted, which is
    // what the test for more than 0 is for.
    if (current) current.status = returned > 0 && returned === inReview ? "refunded" : "accepted";
    for (const later of view.milestones?.slice(order.segment + 1) ?? []) {
      this.refundOf(order, later.credits);
      later.status = "refunded";
    }
    const now = this.options.now();
    view.dispute = {
      ...(view.dispute ?? { reason: "", opened_at: now }),
      resolution,
      refund_credits: returned,
      note,
      resolved_at: now,
    };
    // Replaces the status that `step` chose. A partial refund also ends as `refunded`, even though
    // the provider was paid a part.
    view.status = resolution === "no_refund" ? "completed" : "refunded";
    this.finish(order);
    return this.changed(order);
  }

  /** What the deadlines of all orders have brought about by now. */
  protected passDeadlines(accept: (id: string) => unknown): void {
    const now = this.options.now();
    for (const { view } of this.orders.values()) {
      if (isOver(view.status)) continue;
      // For a delivered order, acceptance that is due comes before expiry, so the work is accepted
      // and not refunded when both deadlines have passed.
      if (view.status === "delivered" && isPast(view.auto_accept_at, now)) accept(view.id);
      else if (isPast(view.respond_by, now) || isPast(view.deliver_by, now)) this.expire(view.id);
    }
  }

  /** One step towards the end. It leaves alone what only the customer can do. */
  protected advance({ view }: Order): void {
    // The `else` branches keep this to one step a call: a submitted order is quoted now and does
    // not go further until a later call.
    if (view.status === "submitted") this.quote(view.id, { credits: 40, deliver_hours: 72 });
    else if (view.status === "paid") this.take(view.id);
    else if (view.status === "in_progress") this.deliver(view.id);
  }
}

function isPast(deadline: string | undefined, now: string): boolean {
  // A deadline counts as past from its very instant on, and a missing one never does.
  return deadline !== undefined && Date.parse(deadline) <= Date.parse(now);
}
