import type { ServiceOrderView } from "@plenvaro/api/routes/cloud/services";
import { SERVICE_ORDER_TERMINAL_STATUSES } from "@plenvaro/contracts/cloud";
import type { Store } from "@plenvaro/core";
import { z } from "zod";

export const OrderView: z.ZodType<ServiceOrderView> = z.looseObject({
  id: z.string().min(1),
  kind: z.string(),
  status: z.string(),
  label_zh: z.string(),
  updated_at: z.string(),
  deliver_by: z.string().optional(),
  waiting_for: z.string().optional(),
});

export const OrderList = z.object({ orders: z.array(OrderView) });

/** Where in the brand an order comes from. */
export interface OrderContext {
  position_id?: string | undefined;
  role_id?: string | undefined;
  assignment_id?: string | undefined;
  matter_id?: string | undefined;
}

export interface LocalOrder extends OrderContext {
  id: string;
  /** As the cloud gave it last. */
  view: ServiceOrderView;
  /** The status of which the owner has been told last. */
  told?: string;
  /** What people here did to it. */
  history: { at: string; text: string }[];
}

type Columns = { position_id: string | null; is_over: number; updated_at: string };

const LISTED = 200;

export class OrderStore {
  private readonly records;

  constructor(store: Store) {
    this.records = store.records<LocalOrder, Columns>("service_orders", ({ position_id, view, told }) => ({
      position_id: position_id ?? null,
      // One that somebody else has found to be over is looked after once more.
      is_over: isOverOrder(view) && told === view.status ? 1 : 0,
      updated_at: view.updated_at,
    }));
  }

  get(id: string): LocalOrder | undefined {
    return this.records.get(id);
  }

  /** Keeps where the order comes from, its history, and a newer view that has overtaken this one. */
  putView(view: ServiceOrderView, context: OrderContext = {}): LocalOrder {
    const before = this.get(view.id);
    if (before && before.view.updated_at > view.updated_at) return before;
    const order = { history: [], ...context, ...before, id: view.id, view };
    this.records.put(order);
    return order;
  }

  noteTold(id: string, told: string): void {
    const order = this.get(id);
    if (order) this.records.put({ ...order, told });
  }

  log(id: string, at: string, text: string): void {
    const order = this.get(id);
    if (order) this.records.put({ ...order, history: [...order.history, { at, text }] });
  }

  /** The newest first. */
  list(status: "open" | "all"): LocalOrder[] {
    if (status === "all") return this.newest("TRUE");
    return this.newest("is_over = 0").filter(({ view }) => !isOverOrder(view));
  }

  toFollow(): LocalOrder[] {
    return this.records.list({ is_over: 0 });
  }

  ofPosition(position_id: string): LocalOrder[] {
    return this.newest("position_id = ?", position_id);
  }

  private newest(condition: string, ...parameters: string[]): LocalOrder[] {
    const newest = `SELECT id FROM service_orders WHERE ${condition} ORDER BY updated_at DESC LIMIT ${LISTED}`;
    return this.records
      .select(`id IN (${newest})`, ...parameters)
      .toSorted((one, other) => other.view.updated_at.localeCompare(one.view.updated_at));
  }
}

export function isOverOrder({ status }: ServiceOrderView): boolean {
  return SERVICE_ORDER_TERMINAL_STATUSES.includes(status);
}
