/*
 * Turns an approved order or payment card into one call to the cloud and stores the order that
 * comes back. Each card is first read into a Request, which holds the path, body and key of the
 * call and two ways to tell whether it worked: isDone looks at the answer, readBack asks the cloud
 * again. apply sends the request and throws when the result stays open. settleUnknown later takes
 * up the changes with status unknown and only reads back, so it never sends an order or payment a
 * second time.
 */
import type { ServiceOrderView } from "@plenvaro/api/routes/cloud/services";
import type { ChangeRecord, ExecutionResult } from "@plenvaro/contracts";
import { normalizeServiceRequirements, type PaidService } from "@plenvaro/contracts/cloud";
import { MINUTE_MS } from "@plenvaro/contracts/durations";
import { recordsOf } from "@plenvaro/contracts/lenient";
import type { Reconciliation } from "@plenvaro/txn";
import type { Brand } from "../../assembly/brand.ts";
import type { CloudPort } from "../cloud-port.ts";
import { SERVICE_ORDER_CLOUD_PATHS, serviceError } from "./cloud-orders.ts";
import { ORDER_CHANGE, ORDER_TYPE, OrderAfter, PAYMENT_CHANGE, PaymentAfter, totalOf } from "./order-cards.ts";
import { OrderList, type OrderStore, OrderView } from "./order-store.ts";

const TIMEOUT_MS = 30_000;
/** By then no request can still be on its way. */
const REQUEST_IS_OVER_MS = 5 * MINUTE_MS;
const NOTHING_TO_PAY = "服务方已经撤回了这一笔，或者订单结束了。没有扣积分。";

export interface PlacingOptions {
  brand: Brand;
  cloud: CloudPort;
  orders: OrderStore;
}

interface Request {
  path: string;
  body: object;
  action: string;
  key: string;
  /** Whether an answer shows that it was done. The cloud gives the order also when there was nothing left to pay. */
  isDone(view: ServiceOrderView): boolean;
  /** Whether the cloud has done it: the order as it is then. "unreachable" when nobody can tell. */
  readBack(): Promise<ServiceOrderView | undefined | "unreachable">;
}

/** Carries out approved orders and payments. The card's key keeps the cloud from taking one twice. */
export class ServicePlacing {
  private readonly options: PlacingOptions;

  constructor(options: PlacingOptions) {
    this.options = options;
  }

  async apply(change: ChangeRecord): Promise<ExecutionResult> {
    const request = this.requestOf(change);
    // A string is the reason why the card can't be carried out. Nothing has been sent by then.
    if (typeof request === "string") return { status: "failed", error: { message: request } };
    const { path, body, action, key } = request;
    const answer = await this.options.cloud.call(path, { body, timeout_ms: TIMEOUT_MS, idempotency_key: key });
    // Only a definite refusal ends here. With isUnknown set the cloud may have acted all the same,
    // so that answer goes on to the read-back.
    if (!answer.ok && !answer.isUnknown) {
      return { status: "failed", error: { message: serviceError(answer, action).message, retryable: true } };
    }
    // An answer without a readable order gives undefined here and is read back below, even when
    // the call itself was ok.
    const view = OrderView.safeParse(answer.data).data;
    // Accepting a quote can come back with the order still "quoted" or already "expired": the call
    // went through, yet nothing was paid, so the change must not be stored as done.
    if (view && !request.isDone(view)) return { status: "failed", error: { message: NOTHING_TO_PAY } };
    const done = view ?? (await request.readBack());
    if (done && done !== "unreachable") return this.done(change, done);
    // It may still be on its way, behind a gateway that has given up. So it is read back again later.
    throw new Error(`${action}没有等到回答，不知道成了没有。`);
  }

  /** Finds out what became of those that got no answer, or that a crash cut off. Gives their number. */
  async settleUnknown(): Promise<number> {
    const { cards, clock, server } = this.options.brand;
    const unknown = [ORDER_CHANGE, PAYMENT_CHANGE].flatMap((kind) => cards.listChanges({ kind, status: ["unknown"] }));
    let settled = 0;
    for (const change of unknown) {
      const request = this.requestOf(change);
      const found = typeof request === "string" ? undefined : await request.readBack();
      // While the cloud can't be asked, neither outcome is certain, so the change stays unknown
      // for a later call.
      if (found === "unreachable") continue;
      // An order that isn't found 4 minutes after apply.at is left open; after 6 minutes it counts
      // as not received. Without apply.at the difference is NaN and the comparison false, so such
      // a change settles only when its order is found.
      const isOver = Date.parse(clock.now()) - Date.parse(change.apply?.at ?? "") > REQUEST_IS_OVER_MS;
      if (!found && !isOver) continue;
      const outcome: Reconciliation = found
        ? { ...this.done(change, found), status: "applied" }
        : { status: "not_applied", message: "云上没有收到，没有扣积分。" };
      try {
        await cards.reconcile(change.id, outcome);
        settled += 1;
      } catch (error) {
        // A person may have settled it meanwhile.
        server.report(`reading back the order of ${change.id}`, error);
      }
    }
    return settled;
  }

  /**
   * Both apply and settleUnknown end here, so the local copy of the order is stored whichever way
   * it was learned. The context is undefined when the card's content doesn't parse as an order.
   */
  private done(change: ChangeRecord, view: ServiceOrderView) {
    const { data } = OrderAfter.safeParse(change.after);
    this.options.orders.putView(view, data?.context);
    const outcome_ref = { type: ORDER_TYPE, id: view.id };
    return { status: "ok" as const, execution_id: view.id, outcome_ref };
  }

  /** Or why it can't be carried out. */
  private requestOf(change: ChangeRecord): Request | string {
    return change.kind === ORDER_CHANGE ? this.orderRequest(change) : this.paymentRequest(change);
  }

  private orderRequest({ after, money }: ChangeRecord): Request | string {
    const read = OrderAfter.safeParse(after);
    if (!read.success) return "这张下单卡的内容读不懂，重新出一张。";
    const { service, lines, answers, card_key: key } = read.data;
    const expected_credits = money?.amount ?? 0;
    if (service.kind === "standard") {
      if (lines.length === 0) return "还没选要买什么。";
      // Keeps the amount that was approved equal to the lines that are sent. Lines that add up to
      // 300 are refused against an amount of 280, and also against a card without money, which
      // counts as 0.
      if (totalOf(service, lines) !== expected_credits) return "卡上的金额和明细对不上，没有下单。";
    } else {
      const checked = normalizeServiceRequirements(service as unknown as PaidService, answers);
      if (!checked.ok) return checked.message;
    }
    return {
      path: SERVICE_ORDER_CLOUD_PATHS.orders,
      body: { service_id: service.id, lines, requirements: answers, expected_credits },
      action: "下单",
      key,
      isDone: () => true,
      readBack: async () => {
        const answer = await this.options.cloud.call(SERVICE_ORDER_CLOUD_PATHS.byKey(key));
        const { data } = OrderList.safeParse(answer.data);
        // An empty list means that the cloud has no order under this key. That gives undefined and
        // not "unreachable", which lets settleUnknown close the change once its time is over.
        return answer.ok && data ? data.orders[0] : "unreachable";
      },
    };
  }

  private paymentRequest({ after, money }: ChangeRecord): Request | string {
    const read = PaymentAfter.safeParse(after);
    if (!read.success || !money) return "这张付款卡的内容读不懂。";
    const { order_id, extra_id, card_key: key } = read.data;
    const path = SERVICE_ORDER_CLOUD_PATHS.order(order_id);
    const expected_credits = money.amount;
    return {
      path: `${path}/${extra_id === undefined ? "accept-quote" : "extras"}`,
      body: extra_id === undefined ? { expected_credits } : { extra_id, accept: true, expected_credits },
      action: "付款",
      key,
      isDone: (view) => isPaid(view, extra_id),
      readBack: async () => {
        const answer = await this.options.cloud.call(path);
        const { data } = OrderView.safeParse(answer.data);
        if (!answer.ok || !data) return "unreachable";
        // An order that was reached but isn't paid gives undefined, so the payment may later be
        // settled as not applied.
        return isPaid(data, extra_id) ? data : undefined;
      },
    };
  }
}

function isPaid(view: ServiceOrderView, extra_id: string | undefined): boolean {
  // Payment is told by exclusion: a status that is added later counts as paid unless it is listed
  // here.
  if (extra_id === undefined) return !["submitted", "quoted", "cancelled", "expired"].includes(view.status);
  return recordsOf(view.extras).some(({ id, status }) => id === extra_id && status === "accepted");
}
