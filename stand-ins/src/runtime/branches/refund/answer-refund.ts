/*
 * Takes a refund message from finding the order to drafting the reply. The rules are read once the
 * order is known, as the days since delivery depend on it, and the refund is staged before the
 * reply is written, as the reply states the staged amount. The steps share the run: order,
 * refunded amount, reply body and open boundaries are set on it, and describeRun words the result
 * from it. Several possible orders, a window told without days, or a refusal while decisions are
 * open end the run before a draft is made.
 */
import { DAY_MS } from "@plenvaro/contracts/durations";
import { timeOf } from "@plenvaro/contracts/lenient";
import { renderReplyBody, replySubject } from "@plenvaro/support-core/mail";
import { DRAFT_TOOL, STAGE_TOOL } from "../../../direct/catalogue/tool-names.ts";
import { defaultToolInput } from "../../../direct/orders/default-inputs.ts";
import type { OrderView } from "../../../direct/orders/order-view.ts";
import { CONTINUE_TAG } from "../../../direct/replies/wrap-up.ts";
import { describeRun } from "../../describe-run.ts";
import { branch } from "../../branch.ts";
import { type Answer, callTool, type StubRun, stuckAt } from "../../stub-run.ts";
import { type BoundaryGate, boundaryGate } from "./boundary-gate.ts";
import { type CustomerMessage, refundAsked } from "./customer-message.ts";
import { ordersMeant, readTool, refundable } from "./orders-meant.ts";

const SIGNATURE = "Customer care";

interface ReturnRules extends BoundaryGate {
  /** Since the delivery. */
  days: number | undefined;
  /**
   * Also true when the time of delivery is unknown.
   */
  isWithin: boolean;
}

/** A customer wants money back: reads the order and the rules, proposes the refund, and drafts the reply. */
export const answerRefund = branch(refundAsked, async (run, message) => {
  const { orders, failed } = await ordersMeant(run, message);
  if (failed !== undefined) return stuckAt(failed);
  if (orders.length > 1) return whichOrder(orders);
  // With no order found this sets undefined and the run goes on: nothing is staged, but a reply is
  // still drafted.
  [run.order] = orders;

  const rules = await returnRules(run, message);
  if (run.order && rules.unreadAnswer !== undefined) {
    return `你定的是「${rules.unreadAnswer}」。演示只会照天数判断，这一封要你来回，我没有提退款，也没有写回信。`;
  }
  const staged = await proposeRefund(run, rules);
  // Only a failure while the gate is closed stops here to ask for the missing decisions. With the
  // gate open, a failure is reported at the end and the reply is drafted all the same.
  if (staged?.failed !== undefined && !rules.allowed) {
    run.askedBoundaries = rules.missing.map(({ label }) => label);
    return `${describeRun(run)}\n定下来以后点「接着做」，我再提退款、写回信。\n${CONTINUE_TAG}`;
  }
  const drafted = await draftReply(run, message, rules);
  const failures = [staged, drafted].flatMap((answer) => answer?.failed ?? []);
  // Within the window, proposeRefund gives nothing for an order only when the amount is 0, so this
  // sentence can't be mistaken for a late request.
  const nothingLeft = run.order && !staged && rules.isWithin ? ["这张订单没有可退的钱，没有提退款。"] : [];
  return [describeRun(run), ...nothingLeft, ...failures.map(stuckAt)].join("\n");
});

function whichOrder(orders: OrderView[]): string {
  const names = orders.map(({ name }) => name);
  return `客户要退款，但没说是哪一张订单，名下有 ${names.join("、")}。告诉我退哪一张，比如「给 ${names[0]} 退款」。`;
}

async function returnRules(run: StubRun, message: CustomerMessage): Promise<ReturnRules> {
  const { clock, request, orders } = run.turn;
  const { data: found } = await readTool(run, "search_policies", defaultToolInput("search_policies", request, orders));
  const now = clock.now();
  const gate = boundaryGate(request, message, { answered: run.options.answeredBoundaries(), found, now });
  const delivered = timeOf(run.order?.delivered_at);
  // Whole days, rounded down and not below 0: 10.9 days after delivery count as 10, which is still
  // within a window of 10.
  const days = Number.isNaN(delivered) ? undefined : Math.max(0, Math.floor((timeOf(now) - delivered) / DAY_MS));
  return { ...gate, days, isWithin: days === undefined || days <= gate.windowDays };
}

/** Nothing when there is nothing to pay back. While a decision is open, the server refuses, and asks the merchant. */
async function proposeRefund(run: StubRun, { allowed, isWithin }: ReturnRules): Promise<Answer | undefined> {
  const { order } = run;
  const amount = order ? refundable(order) : 0;
  // A late refund is held back only once the gate allows refunds. While a decision is open the
  // call is made whatever the days, as its refusal is what leads to the questions.
  if (!order || amount === 0 || (allowed && !isWithin)) return undefined;
  const input = { order_id: order.id, amount, currency: order.currency, reason: "客户来信要求退款" };
  const staged = await callTool(run, STAGE_TOOL, input);
  if (staged.failed === undefined) run.refunded = amount;
  return staged;
}

async function draftReply(run: StubRun, message: CustomerMessage, rules: ReturnRules): Promise<Answer> {
  const { order, refunded } = run;
  const { vertical, subject, address } = message;
  const { windowDays, isWindowStated, fact_card_id, days, isWithin } = rules;
  const body = renderReplyBody({
    vertical,
    customer: order?.customer_name ?? "there",
    order,
    windowDays,
    windowFromFact: isWindowStated,
    ...(days !== undefined && { daysSinceDelivery: days }),
    withinWindow: isWithin,
    ...(refunded !== undefined && { refundAmount: refunded }),
    signature: SIGNATURE,
  });
  // Goes along only when the rules carry a fact card; otherwise the draft has no citations.
  const quote = `returns within ${windowDays} days of delivery`;
  const drafted = await callTool(run, DRAFT_TOOL, {
    body,
    subject: replySubject(subject, order, vertical),
    to: [address],
    ...(fact_card_id !== undefined && { citations: [{ fact_card_id, quote }] }),
  });
  if (drafted.failed === undefined) run.body = body;
  return drafted;
}
