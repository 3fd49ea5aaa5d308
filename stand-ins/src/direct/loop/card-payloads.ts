/*
 * Turns what a model wrote for a refund or an email into the payload of a card, filling gaps from
 * the request and the orders that the run has read. Both builders return either a payload or a
 * blocked refusal with its reason; they send nothing and leave the turn unchanged. Blank or
 * wrongly typed text counts as missing, which is what lets the fallbacks take over.
 */
import type { JsonObject } from "@plenvaro/contracts";
import type { DraftPayload, RunRequest, StageIntent } from "@plenvaro/contracts/runs";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import { contextItemOf } from "../orders/default-inputs.ts";
import type { OrderView } from "../orders/order-view.ts";
import { returnWindowFrom } from "../orders/return-window.ts";
import type { Turn } from "./running-turn.ts";

type Refusal = { status: "blocked"; reason: string };
type Citations = NonNullable<DraftPayload["citations"]>;

/** A refund is proposed only on an order that the run has read: the card shows what was refunded before. */
export function buildStageIntent({ request, orders }: Turn, input: JsonObject): StageIntent | Refusal {
  const { amount } = input;
  if (typeof amount !== "number" || amount <= 0) return invalid("amount 要是一个大于 0 的数。");
  const id = textOf(input.order_id);
  // An id that matches no order read so far is refused, even when exactly one order is known; the
  // fallback serves only a missing id.
  const order = id === undefined ? onlyOrder(orders) : orders.get(id);
  if (!order) return invalid("不知道退的是哪张订单。先把订单查出来，再用 order_id 写上它的 id。");
  // The after value is the new running total, not this refund alone. Rounding to six decimals
  // removes floating-point noise: 0.1 refunded before plus 0.2 now gives 0.30000000000000004,
  // stored as 0.3.
  return {
    request,
    kind: "refund",
    target: order.ref,
    field: "refunded_amount",
    before: order.refunded_amount,
    after: Number((order.refunded_amount + amount).toFixed(6)),
    money: { amount, currency: textOf(input.currency) ?? order.currency },
    notes: textsOf([input.reason, input.notes].flat()),
  };
}

/** What the model leaves out comes from the order that it read, or from the thread that it answers. */
export function buildDraftPayload({ request, orders, outputs }: Turn, input: JsonObject): DraftPayload | Refusal {
  const body = textOf(input.body);
  if (body === undefined) return invalid("body 要写回信的正文。");
  const content = contextItemOf(request, "thread")?.content;
  const thread = isRecord(content) ? content : {};
  const order = onlyOrder(orders);
  // The first list with a usable address is taken whole, and the lists are never merged. With
  // several orders read there is no single order, so a missing recipient comes from the thread; if
  // that has none either, the list stays empty.
  const recipients = [input.to, order?.email, thread.participants].map(textsOf).find((list) => list.length > 0);
  const citations = citationsOf(input, request);
  const thread_external_id = textOf(thread.external_id);
  const attachments = Array.isArray(input.attachments) ? input.attachments : [];
  const reply_to = textOf(input.reply_to);
  // Refunds staged earlier in the run are linked through child_change_ids. Optional fields are
  // left out entirely when they have no value.
  return {
    request,
    channel: "email",
    to: recipients ?? [],
    subject:
      textOf(input.subject) ?? textOf(thread.subject ?? thread.reply_subject) ?? (order ? `Re: ${order.name}` : ""),
    body,
    child_change_ids: outputs.flatMap((output) => (output.kind === "staged_change" ? [output.change_id] : [])),
    ...(citations.length > 0 && { citations }),
    ...(thread_external_id !== undefined && { thread_external_id }),
    ...(attachments.length > 0 && { attachments }),
    ...(reply_to !== undefined && { reply_to }),
  };
}

/** Of several orders none is guessed: it could be another customer's. */
function onlyOrder(orders: ReadonlyMap<string, OrderView>): OrderView | undefined {
  return orders.size === 1 ? orders.values().next().value : undefined;
}

function citationsOf({ citations }: JsonObject, request: RunRequest): Citations {
  const given = [citations].flat().flatMap((citation) => {
    if (!isRecord(citation)) return [];
    const { fact_card_id, quote } = citation;
    return typeof fact_card_id === "string" && typeof quote === "string" ? [{ fact_card_id, quote }] : [];
  });
  // The return window is cited only when the model gave no usable citation. A window of 30 days
  // yields the quote "returns within 30 days of delivery".
  const window = given.length > 0 ? undefined : returnWindowFrom(request);
  return window ? [{ fact_card_id: window.source.id, quote: `returns within ${window.days} days of delivery` }] : given;
}

function invalid(what: string): Refusal {
  return { status: "blocked", reason: `invalid_input：${what}` };
}

function textOf(value: unknown): string | undefined {
  return typeof value === "string" && value.trim() !== "" ? value : undefined;
}

/** Models give one text where a list is asked for. */
function textsOf(value: unknown): string[] {
  // A single text becomes a list of one, and blank or non-text entries drop out.
  return [value].flat().flatMap((entry) => textOf(entry) ?? []);
}
