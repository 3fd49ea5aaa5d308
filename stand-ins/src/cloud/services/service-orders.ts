/*
 * Carries out what a customer can do with a service order: place it, accept its price, talk,
 * accept or send back work, dispute and cancel. Each order is one record in the inherited `orders`
 * map, and the methods look it up with `orderOf`, change it in place and mostly end with
 * `changed`. Status moves go largely through `step`, which is given an action and who took it.
 * Credits are taken with `charge`, shown as escrow on the view, and settled when work is accepted.
 * Input and prices are checked ahead of the charge, so a refused request costs nothing.
 */
import {
  normalizeServiceRequirements,
  type PaidService,
  roundCredits,
  serviceAttachmentName,
  serviceOrderTransition,
} from "@plenvaro/contracts/cloud";
import { cutText } from "@plenvaro/contracts/text";
import { isOver } from "./order-book.ts";
import {
  conflict,
  type ContactDetails,
  invalid,
  type Order,
  type OrderAttachment,
  type OrderLine,
  type OrderView,
  StandInServiceError,
} from "./order.ts";
import { ProviderOrders } from "./provider-orders.ts";

/**
 * Used for the delivery time of a following milestone when the quote gives no `deliver_hours`.
 */
const NEXT_MILESTONE_HOURS = 240;
/**
 * A longer reason is cut to fit, while a message or a contact over its limit is refused.
 */
const LONGEST_REASON = 2000;
const LONGEST_MESSAGE = 4000;
const LONGEST_CONTACT = 120;
const LONGEST_PHRASE = 200;
/**
 * Limits the "all" listing only. Open orders are listed without a limit.
 */
const LISTED = 100;
const CONTACT_KINDS = ["wechat", "phone", "email"];

/**
 * `lines` counts for a standard order only, and `requirements` for the other kinds only. Whichever
 * doesn't apply is ignored.
 */
export interface NewOrder {
  service: PaidService;
  lines: readonly { item_id: string; quantity: number }[];
  requirements: unknown;
  /** What the customer has agreed to pay at once. */
  expected_credits: number;
}

/** Paid work done by people. Its price is held when the customer agrees, and paid out as work is accepted. */
export class ServiceOrdersStandIn extends ProviderOrders {
  /** What people asked for that no service covers. */
  readonly intents: { phrase: string; position_id?: string }[] = [];

  /** A standard order is paid at once. Custom work waits for its quote. */
  place({ service, lines, requirements, expected_credits }: NewOrder) {
    // Decides everything below: a standard order has lines, a price and the status "paid", while
    // other work has requirements, a price of 0 and the status "submitted".
    const isStandard = service.kind === "standard";
    const ordered = isStandard ? linesOf(service, lines) : undefined;
    // Three units at 10 credits and two at 5 make 40. Without lines the sum is 0, so custom work
    // must be placed with `expected_credits` of 0.
    const credits = roundCredits((ordered ?? []).reduce((sum, line) => sum + line.quantity * line.credits_per_unit, 0));
    assertPrice(credits, expected_credits);
    // Done before anything is charged or stored, so requirements that fail leave no order behind.
    const answers = isStandard ? undefined : normalizeServiceRequirements(service, requirements);
    if (answers?.ok === false) throw invalid(answers.message);

    const now = this.options.now();
    // The whole price starts in escrow, with nothing settled or refunded. For custom work it stays
    // 0 until `acceptQuote` fills it in.
    const view: OrderView = {
      id: this.options.newId("so"),
      service_id: service.id,
      kind: service.kind,
      status: isStandard ? "paid" : "submitted",
      label_zh: service.label_zh,
      label_en: service.label_en,
      total_credits: credits,
      escrow_credits: credits,
      settled_credits: 0,
      refunded_credits: 0,
      revisions_left: service.revisions,
      respond_by: this.inHours(service.promise.accept_hours),
      ...(ordered && { lines: ordered }),
      ...(answers && { requirements: answers.requirements }),
      acceptances: [],
      created_at: now,
      updated_at: now,
    };
    // Charging comes before storing. If it throws, there is no order in the map that looks paid.
    if (isStandard) this.charge(view.id, credits);
    this.orders.set(view.id, { view, service, messages: [], files: new Map(), segment: 0 });
    return this.view(view.id);
  }

  /**
   * Listing also moves time on: orders on autopilot advance first, then deadlines are passed, and
   * the views are built last so that they show the outcome.
   */
  list(status: string) {
    if (this.options.autopilot) {
      for (const order of this.orders.values()) {
        try {
          this.advance(order);
        } catch {
          // One that can't go on by itself waits for the customer.
        }
      }
    }
    // Work accepted here is accepted by "system", which `accept` turns into the action
    // "auto_accept".
    this.passDeadlines((id) => this.accept(id, "system"));
    const views = [...this.orders.keys()].map((id) => this.view(id));
    // The map keeps the order of placing, so the slice takes the newest 100 and the reversal below
    // puts the newest first. Any status other than "all" gives the orders that aren't over.
    const listed = status === "all" ? views.slice(-LISTED) : views.filter((view) => !isOver(view.status));
    return { orders: listed.toReversed(), at: this.options.now() };
  }

  intent(body: { phrase?: unknown; position_id?: unknown }): void {
    // Anything but a string counts as empty and is refused below. A long phrase is shortened
    // instead.
    const phrase = cutText(typeof body.phrase === "string" ? body.phrase.trim() : "", LONGEST_PHRASE);
    if (phrase === "") throw invalid("意向说法不能空");
    this.intents.push({ phrase, ...(typeof body.position_id === "string" && { position_id: body.position_id }) });
  }

  /** An accepted quote can be accepted again, and is paid once. */
  acceptQuote(id: string, expected_credits?: number) {
    const order = this.orderOf(id);
    const { view, service } = order;
    // A repeat is known by its quote and the credits already in escrow. It returns the order as it
    // stands, before the transition check could refuse it and before a second charge.
    if (view.status !== "quoted" && view.quote && view.escrow_credits > 0) return this.view(id);
    // The transition is tested before charging, so an order that can't take this action costs
    // nothing.
    if (!view.quote || !serviceOrderTransition(view.status, "accept_quote", "user")) {
      throw conflict("这一单现在不能这样做。", { status: view.status, action: "accept_quote" });
    }
    const { credits } = view.quote;
    // Without `expected_credits` the quote is compared with itself and passes.
    assertPrice(credits, expected_credits ?? credits);
    this.charge(id, credits);
    this.step(order, "accept_quote", "user");
    view.total_credits = credits;
    view.escrow_credits = credits;
    view.respond_by = this.inHours(service.promise.accept_hours);
    // `accept` later settles custom work milestone by milestone, so the quoted price has to be
    // divided among them here.
    view.milestones = this.splitMilestones(order, credits);
    return this.changed(order);
  }

  /** What is agreed to joins the current milestone. */
  answerExtra(id: string, body: { extra_id: string; accept: boolean; expected_credits?: number | undefined }) {
    const order = this.orderOf(id);
    const { view } = order;
    const extra = view.extras?.find((each) => each.id === body.extra_id);
    if (!extra) throw new StandInServiceError(404, "not_found", "没有这条追加费用", { reason: "not_found" });
    // An extra is answered once. A repeated answer returns the order unchanged and charges
    // nothing.
    if (extra.status !== "pending") return this.view(id);
    if (body.accept) {
      assertPrice(extra.credits, body.expected_credits ?? extra.credits);
      this.charge(id, extra.credits);
      view.total_credits = roundCredits(view.total_credits + extra.credits);
      view.escrow_credits = roundCredits(view.escrow_credits + extra.credits);
      const milestone = this.currentMilestone(order);
      // `accept` settles the milestone's own credits, so the extra must be added there as well as
      // to the totals. With a milestone of 300 and an extra of 50, accepting it settles 350.
      if (milestone) milestone.credits = roundCredits(milestone.credits + extra.credits);
    }
    Object.assign(extra, { status: body.accept ? "accepted" : "declined", answered_at: this.options.now() });
    return this.changed(order);
  }

  /**
   * Only custom orders that aren't over take messages. Text is measured after trimming, and one
   * that is too long is refused, not cut.
   */
  postMessage(id: string, body: { text?: unknown }) {
    const order = this.orderOf(id);
    const { view } = order;
    if (view.kind !== "custom") throw conflict("标准件没有消息串（不用沟通）。");
    if (isOver(view.status)) throw conflict("这一单已经结束了。");
    const text = typeof body.text === "string" ? body.text.trim() : "";
    if (text === "" || text.length > LONGEST_MESSAGE) throw invalid("消息要 1–4000 个字");
    const message = this.say(order, "user", "text", text);
    // A message answers whatever the order was waiting for, so it moves on and the question is
    // dropped. In other statuses the message changes no status.
    if (view.status === "waiting_user") {
      this.step(order, "user_reply", "user");
      delete view.waiting_for;
    }
    this.changed(order);
    return message;
  }

  messages(id: string) {
    // A deep copy, so that a caller can't alter the stored thread.
    return { messages: structuredClone(this.orderOf(id).messages) };
  }

  /**
   * Answers a pending exchange of contact details. The request id must match the one on the order,
   * and a request that was already answered is left as it is.
   */
  contact(id: string, body: { request_id?: unknown; accept?: unknown; contact?: Partial<ContactDetails> | undefined }) {
    const order = this.orderOf(id);
    const { contact } = order.view;
    if (!contact || contact.id !== body.request_id) {
      throw new StandInServiceError(404, "not_found", "没有这个交换联系方式的请求", { reason: "not_found" });
    }
    if (contact.status !== "pending") return this.view(id);
    const answered_at = this.options.now();
    // Only a literal `true` agrees. A missing or different value declines, and then no contact
    // details are stored.
    if (body.accept === true) {
      // This throws on bad details before the request is touched, so it stays pending and can be
      // answered again.
      const user_contact = contactOf(body.contact);
      const provider_contact = order.provider_contact;
      Object.assign(contact, {
        status: "accepted",
        answered_at,
        user_contact,
        ...(provider_contact && { provider_contact }),
      });
      this.say(order, "system", "status", "双方交换了联系方式。");
    } else {
      Object.assign(contact, { status: "declined", answered_at });
      this.say(order, "system", "status", "你没同意交换联系方式，接着在订单里沟通。");
    }
    return this.changed(order);
  }

  /**
   * Serves the customer and the deadlines of `list` alike. Any `by` other than "user" is treated
   * as an automatic acceptance.
   */
  accept(id: string, by = "user") {
    const order = this.orderOf(id);
    const { view } = order;
    this.step(order, by === "user" ? "accept" : "auto_accept", by);
    const at = this.options.now();
    // Taken before `beginNextMilestone` moves `segment` on, so the acceptance recorded below names
    // the milestone that was accepted and not the one that follows.
    const milestone = this.currentMilestone(order);
    if (view.kind === "standard") {
      // A standard order is accepted as a whole, and pays only for the units that were completed.
      this.settle(order, doneCredits(view.lines ?? []));
      view.status = "completed";
    } else {
      if (milestone) {
        Object.assign(milestone, { status: "accepted", accepted_at: at });
        delete milestone.auto_accept_at;
        this.settle(order, milestone.credits);
      }
      // Either opens the next milestone or marks the order completed, which the check for `finish`
      // below relies on.
      this.beginNextMilestone(order);
    }
    delete view.auto_accept_at;
    view.acceptances.push({ decision: "accept", by, at, ...(milestone && { milestone_id: milestone.id }) });
    if (view.status === "completed") this.finish(order);
    return this.changed(order);
  }

  revise(id: string, body: { reason?: unknown }) {
    const order = this.orderOf(id);
    const { view } = order;
    // With one revision left, the first request brings the count to 0 and the next on delivered
    // work is refused here, before the status moves.
    if (view.status === "delivered" && view.revisions_left <= 0) {
      throw conflict("返工次数用完了，可以通过或者申请退款。");
    }
    this.step(order, "revise", "user");
    view.revisions_left -= 1;
    // A reason is optional here, unlike in `dispute`. An empty one is left out of the decision and
    // posts no message.
    const reason = reasonOf(body.reason);
    const milestone = this.currentMilestone(order);
    if (milestone) {
      // The same milestone is opened again. `segment` stays put, and the deadline for automatic
      // acceptance goes, since the work is no longer waiting for a decision.
      milestone.status = "in_progress";
      delete milestone.auto_accept_at;
    }
    delete view.auto_accept_at;
    this.enterDecision(order, "revise", reason);
    if (view.kind === "custom" && reason !== "") this.say(order, "user", "text", `要改：${reason}`);
    return this.changed(order);
  }

  dispute(id: string, body: { reason?: unknown }) {
    const order = this.orderOf(id);
    const reason = reasonOf(body.reason);
    // Checked before the step, so a dispute without a reason leaves the status alone.
    if (reason === "") throw invalid("申请退款要写一句为什么");
    this.step(order, "dispute", "user");
    order.view.dispute = { reason, opened_at: this.options.now() };
    this.enterDecision(order, "dispute", reason);
    delete order.view.auto_accept_at;
    return this.changed(order);
  }

  cancel(id: string) {
    const order = this.orderOf(id);
    // The step comes first, so that an order whose step throws isn't finished.
    this.step(order, "cancel", "user");
    this.finish(order);
    return this.changed(order);
  }

  /**
   * Takes files for either kind of order until it is over. The view gets the name, size and type,
   * while the bytes are kept apart in `files` under the same id.
   */
  attach(id: string, file: { name: string; content_type?: string | undefined; bytes: Uint8Array }): OrderAttachment {
    const order = this.orderOf(id);
    if (isOver(order.view.status)) throw conflict("这一单已经结束了。");
    const { content_type, bytes } = file;
    const attachment: OrderAttachment = {
      id: this.options.newId("att"),
      name: serviceAttachmentName(file.name) ?? "file",
      size: bytes.byteLength,
      ...(content_type && { content_type }),
    };
    order.files.set(attachment.id, bytes);
    order.view.attachments = [...(order.view.attachments ?? []), attachment];
    this.changed(order);
    return { ...attachment };
  }

  attachment(id: string, attachment_id: string) {
    const { view, files } = this.orderOf(id);
    const attachment = view.attachments?.find((each) => each.id === attachment_id);
    const bytes = files.get(attachment_id);
    // An attachment without `expires_at` gets a date far in the future and so counts as kept. One
    // that expires at this very moment is gone.
    const isKept = attachment && Date.parse(attachment.expires_at ?? "9999-01-01") > Date.parse(this.options.now());
    if (!isKept || !bytes) {
      throw new StandInServiceError(404, "not_found", "没有这份附件（可能已经过了保留期）。", { reason: "not_found" });
    }
    // Both the record and the bytes are copied, so changes by the caller don't reach the order.
    return { attachment: { ...attachment }, bytes: Uint8Array.from(bytes) };
  }

  /**
   * `segment` is the index of the current milestone. With two milestones, the first acceptance
   * moves it from 0 to 1, and the second finds nothing at 2 and completes the order. An order
   * without milestones is completed at once.
   */
  private beginNextMilestone(order: Order): void {
    const { view } = order;
    const next = view.milestones?.[order.segment + 1];
    if (!next) {
      view.status = "completed";
      return;
    }
    order.segment += 1;
    next.status = "in_progress";
    view.status = "in_progress";
    view.deliver_by = this.inHours(view.quote?.deliver_hours ?? NEXT_MILESTONE_HOURS);
  }

  /**
   * Records a decision against acceptance. `accept` writes its own entry, because its decision may
   * come from the system.
   */
  private enterDecision(order: Order, decision: "revise" | "dispute", reason: string): void {
    const milestone = this.currentMilestone(order);
    order.view.acceptances.push({
      decision,
      by: "user",
      at: this.options.now(),
      ...(milestone && { milestone_id: milestone.id }),
      ...(reason !== "" && { reason }),
    });
  }
}

/** Nobody pays another price than the one they agreed to. */
function assertPrice(credits: number, expected: number): void {
  // The match is exact, so a lower price is refused just like a higher one.
  if (credits === expected) return;
  throw conflict(`价格变了：现在是 ${credits} 积分，不是 ${expected}。没有扣积分。`, {
    reason: "price_changed",
    credits,
  });
}

/**
 * Turns the customer's choice into order lines with the menu's price copied in. An item named
 * twice gives two lines, each of which must reach the minimum by itself.
 */
function linesOf(service: PaidService, asked: NewOrder["lines"]): OrderLine[] {
  if (asked.length === 0) throw invalid("至少选一项");
  return asked.map(({ item_id, quantity }) => {
    const item = service.menu?.find(({ id }) => id === item_id);
    if (!item) throw invalid(`菜单上没有「${item_id}」`);
    // At least one unit is needed even if the menu's minimum is 0. With a minimum of 3, a quantity
    // of 2 is refused, as are fractions and NaN.
    if (!Number.isInteger(quantity) || quantity < Math.max(1, item.min_quantity)) {
      throw invalid(`「${item.label_zh ?? item_id}」至少要 ${Math.max(1, item.min_quantity)} 份`);
    }
    return { item_id, quantity, credits_per_unit: item.credits_per_unit };
  });
}

/**
 * A line without `completed` counts as fully done, and more than was ordered isn't paid. For 10
 * units at 2 credits, 7 completed give 14 and 12 completed give 20.
 */
function doneCredits(lines: readonly OrderLine[]): number {
  return lines.reduce(
    (sum, { quantity, completed = quantity, credits_per_unit }) =>
      roundCredits(sum + Math.min(completed, quantity) * credits_per_unit),
    0,
  );
}

/**
 * The default lets a missing contact fail with the same message as an incomplete one.
 */
function contactOf({ kind, value }: Partial<ContactDetails> = {}): ContactDetails {
  if (!kind || !CONTACT_KINDS.includes(kind) || typeof value !== "string") throw invalid("选一种联系方式并填上");
  const given = value.trim();
  if (given === "" || given.length > LONGEST_CONTACT) throw invalid("联系方式要 1–120 个字");
  return { kind, value: given };
}

/**
 * Doesn't throw: anything but a string becomes an empty reason, and the caller decides whether
 * that will do.
 */
function reasonOf(value: unknown): string {
  return typeof value === "string" ? cutText(value.trim(), LONGEST_REASON) : "";
}
