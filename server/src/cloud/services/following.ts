import { ApiError } from "@plenvaro/api";
import { formatCredits } from "@plenvaro/contracts/cloud";
import { numberOf, recordOf, recordsOf, textOf } from "@plenvaro/contracts/lenient";
import { cutText } from "@plenvaro/contracts/text";
import type { Brand } from "../../assembly/brand.ts";
import { notifications } from "../../notifications/feature.ts";
import type { CloudPort } from "../cloud-port.ts";
import { SERVICE_ORDER_CLOUD_PATHS } from "./cloud-orders.ts";
import { openPaymentsOf, type Payment, paymentCardsOf, stagePayment } from "./order-cards.ts";
import { isOverOrder, type LocalOrder, OrderList, type OrderStore } from "./order-store.ts";

const NEEDS_A_PERSON: ReadonlyMap<string, string> = new Map([
  ["delivered", "交付了，等你验收"],
  ["waiting_user", "在等你回话"],
]);
const LONGEST_REASON = 300;

export interface Following {
  brand: Brand;
  cloud: CloudPort;
  orders: OrderStore;
  refresh: (id: string) => Promise<LocalOrder>;
}

/** Gives the number of orders that have changed. One that can't be read waits for the next time. */
export async function followOrders({ brand, cloud, orders, refresh }: Following): Promise<number> {
  const followed = cloud.linked() ? orders.toFollow() : [];
  if (followed.length === 0) return 0;
  const answer = await cloud.call(`${SERVICE_ORDER_CLOUD_PATHS.orders}?status=all`);
  if (!answer.ok) return 0;
  const listed = new Map(OrderList.safeParse(answer.data).data?.orders.map((view) => [view.id, view]));
  let changed = 0;
  for (const { id } of followed) {
    try {
      const view = listed.get(id);
      // The list holds only the newest.
      const order = view ? orders.putView(view) : await refresh(id);
      await settlePayments(brand, cloud, order);
      if (order.view.status === order.told) continue;
      changed += 1;
      tellOwner(brand, order);
      orders.noteTold(order.id, order.view.status);
    } catch (error) {
      // What the cloud can't say now, it is asked again.
      if (!(error instanceof ApiError)) brand.server.report(`following the service order ${id}`, error);
    }
  }
  return changed;
}

/** Takes in what this server doesn't know of, as after the restoring of a backup that is older than the order. */
export async function adoptOrders({ cloud, orders }: Pick<Following, "cloud" | "orders">): Promise<void> {
  const answer = await cloud.call(`${SERVICE_ORDER_CLOUD_PATHS.orders}?status=all`);
  const listed = (answer.ok && OrderList.safeParse(answer.data).data?.orders) || [];
  for (const view of listed) if (!isOverOrder(view) && !orders.get(view.id)) orders.putView(view);
}

/** A card for each payment that the provider asks for, and none for one that is no longer asked for. */
async function settlePayments(brand: Brand, cloud: CloudPort, order: LocalOrder): Promise<void> {
  const asked = isOverOrder(order.view) ? [] : paymentsAskedFor(order);
  for (const { mark, card_id } of openPaymentsOf(brand, order.id)) {
    if (!asked.some((payment) => payment.mark === mark)) await brand.cards.withdraw(card_id, "system");
  }
  for (const payment of asked) {
    const { mark, extra_id } = payment;
    const states = paymentCardsOf(brand, order.id).flatMap((one) => (one.mark === mark ? one.card.state : []));
    // One that nobody has decided in time comes again, as long as the provider waits.
    if (states.every((state) => state === "expired")) await stagePayment(brand, payment, order);
    if (extra_id === undefined || !states.includes("rejected") || brand.halt.isHalted("outbound")) continue;
    // Until it has an answer, the provider can't ask for anything else.
    await cloud.call(`${SERVICE_ORDER_CLOUD_PATHS.order(order.id)}/extras`, { body: { extra_id, accept: false } });
  }
}

function paymentsAskedFor({ id: order_id, view }: LocalOrder): Payment[] {
  const label = view.label_zh;
  const quote = recordOf(view.quote);
  const price = numberOf(quote.credits);
  const note = cutText(textOf(quote.note), LONGEST_REASON);
  const payments: Payment[] = [];
  if (view.status === "quoted" && price !== undefined) {
    const why = `服务方报价 ${formatCredits(price)} 积分。${note}`;
    payments.push({ order_id, label, credits: price, mark: `quote:${textOf(quote.quoted_at)}`, why });
  }
  for (const extra of recordsOf(view.extras)) {
    const credits = numberOf(extra.credits);
    const extra_id = textOf(extra.id);
    if (extra.status !== "pending" || credits === undefined || extra_id === "") continue;
    const why = `服务方想追加 ${formatCredits(credits)} 积分：${cutText(textOf(extra.reason), LONGEST_REASON)}`;
    payments.push({ order_id, label, credits, mark: `extra:${extra_id}`, extra_id, why });
  }
  return payments;
}

function tellOwner(brand: Brand, { id, view }: LocalOrder): void {
  const words = NEEDS_A_PERSON.get(view.status);
  const person_id = brand.anchor()?.person_id;
  if (words === undefined || person_id === undefined) return;
  brand.server.shared(notifications).notify({
    workspace_id: brand.id,
    person_id,
    category: "task",
    text: `「${view.label_zh}」${words}`,
    href: `/services/orders/${id}`,
    key: `service-order:${id}`,
  });
}
