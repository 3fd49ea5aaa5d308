import type { JsonObject } from "@plenvaro/contracts";
import { bareToolName, type RunRequest } from "@plenvaro/contracts/runs";
import { toolWordZh } from "../../../direct/catalogue/tool-words.ts";
import { defaultToolInput, orderIdFromText } from "../../../direct/orders/default-inputs.ts";
import type { OrderView } from "../../../direct/orders/order-view.ts";
import { type Answer, callTool, type StubRun } from "../../stub-run.ts";
import type { CustomerMessage } from "./customer-message.ts";

/** Nothing has been paid yet, or nothing is left to pay back. */
const NOT_REFUNDABLE = new Set(["pending", "authorized", "voided", "refunded"]);
const NOT_FOUND = /不存在|没有找到|not[ _]found/i;

/**
 * The order that was named, or else all that it could be. Nobody hears of an order, or gets money for it, but the
 * customer whose address it carries.
 */
export async function ordersMeant(
  run: StubRun,
  { said, address }: CustomerMessage,
): Promise<{ orders: OrderView[]; failed?: string }> {
  const { request, orders } = run.turn;
  const order_id =
    orderIdFromText(colleaguesWord(request)) ??
    defaultToolInput("get_order", request, orders).order_id ??
    orderIdFromText(said);
  const { failed } = await (order_id === undefined
    ? readTool(run, "list_orders", { email: address })
    : readTool(run, "get_order", { order_id }));
  if (failed !== undefined && !NOT_FOUND.test(failed)) return { orders: [], failed };
  const theirs = [...orders.values()].filter(({ email }) => email?.toLowerCase() === address.toLowerCase());
  if (theirs.length < 2) return { orders: theirs };
  const open = theirs.filter((order) => refundable(order) > 0);
  const delivered = open.filter(({ delivered_at }) => delivered_at !== undefined);
  return { orders: [delivered, open].find(({ length }) => length === 1) ?? theirs };
}

/** What a colleague has answered, when the customer named no order. */
function colleaguesWord({ turns }: RunRequest): string {
  const last = turns.findLast(({ by }) => by !== "system");
  return last?.by === "person" ? last.text : "";
}

/** What can still be paid back. */
export function refundable({ financial_status, total_price, refunded_amount }: OrderView): number {
  if (NOT_REFUNDABLE.has(financial_status)) return 0;
  return Math.max(0, Number((total_price - refunded_amount).toFixed(2)));
}

/** Calls a read of the shop, whose name can carry the name of a connector in front. */
export async function readTool(run: StubRun, bare: string, input: JsonObject): Promise<Answer> {
  const tool = run.turn.request.tools.allow.find((name) => bareToolName(name) === bare);
  return tool === undefined ? { failed: `这条职责没有「${toolWordZh(bare)}」` } : callTool(run, tool, input);
}
