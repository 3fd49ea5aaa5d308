import { randomUUID } from "node:crypto";
import { ApiError } from "@plenvaro/api";
import type { OrderCard, OrderDraft } from "@plenvaro/api/routes/cloud/services";
import { type Actor, type ApprovalItem, type ChangeInput, isOpenApproval, type JsonValue } from "@plenvaro/contracts";
import { formatCredits, type PaidService, roundCredits, serviceCardSnapshot } from "@plenvaro/contracts/cloud";
import { cutText } from "@plenvaro/contracts/text";
import { z } from "zod";
import type { Brand } from "../../assembly/brand.ts";
import { organizations } from "../../organizations/feature.ts";
import { everyOwner } from "../../organizations/index.ts";
import type { OrderContext } from "./order-store.ts";

/** The kinds of change that such cards stand for: a new order, and a payment for one that there is. */
export const ORDER_CHANGE = "plenvaro_service_order";
export const PAYMENT_CHANGE = "plenvaro_service_payment";
export const ORDER_TYPE = "plenvaro_service_order";
export const CREDITS = "credits";

const LONGEST_ANSWER = 2000;

const Context = z.object({
  position_id: z.string().optional(),
  role_id: z.string().optional(),
  assignment_id: z.string().optional(),
  matter_id: z.string().optional(),
});
const Line = z.object({ item_id: z.string(), quantity: z.number().positive() });

/** What is ordered once the card is approved, with what a person has changed on it. */
export const OrderAfter = z.looseObject({
  form: z.enum(["service_menu", "service_requirements"]),
  /** The cloud takes an order with the same key only once. */
  card_key: z.string().min(1),
  service: z.looseObject({
    id: z.string(),
    kind: z.string(),
    menu: z.array(z.looseObject({ id: z.string().optional(), credits_per_unit: z.number() })).optional(),
    questions: z.array(z.looseObject({ id: z.string() })).default([]),
  }),
  lines: z.array(Line).default([]),
  answers: z.array(z.object({ question_id: z.string(), answer: z.string() })).default([]),
  context: Context,
});
export type OrderAfter = z.infer<typeof OrderAfter>;

export const PaymentAfter = z.looseObject({
  form: z.literal("service_payment"),
  card_key: z.string().min(1),
  order_id: z.string(),
  /** For an extra charge. Else it is the quote that is paid. */
  extra_id: z.string().optional(),
});
export type PaymentAfter = z.infer<typeof PaymentAfter>;

export interface Payment {
  order_id: string;
  label: string;
  credits: number;
  /** Which quote or extra charge it is: one card each. */
  mark: string;
  extra_id?: string;
  why: string;
}

/** The sum of the lines at the prices of the menu. */
export function totalOf(service: OrderAfter["service"], lines: OrderAfter["lines"]): number {
  const prices = new Map(service.menu?.map(({ id, credits_per_unit }) => [id, credits_per_unit]));
  return roundCredits(lines.reduce((sum, { item_id, quantity }) => sum + quantity * (prices.get(item_id) ?? 0), 0));
}

/** Drafts the card. Nothing is ordered or paid until somebody approves it. */
export async function stageOrder(
  brand: Brand,
  service: PaidService,
  input: OrderDraft & { run_id?: string },
  actor: Actor & { position_id?: string | undefined },
): Promise<OrderCard> {
  const isStandard = service.kind === "standard";
  const menu = new Set(service.menu?.map(({ id }) => id));
  const questions = new Set(service.questions.map(({ id }) => id));
  const lines = isStandard ? (input.lines ?? []).filter(({ item_id }) => menu.has(item_id)) : [];
  const answers = (isStandard ? [] : (input.answers ?? [])).flatMap(({ question_id, answer }) => {
    const said = cutText(answer.trim(), LONGEST_ANSWER);
    return questions.has(question_id) && said !== "" ? { question_id, answer: said } : [];
  });
  const { position_id, role_id, assignment_id } = actor;
  const form = isStandard ? "service_menu" : "service_requirements";
  const after = {
    form,
    card_key: randomUUID(),
    service: serviceCardSnapshot(service),
    lines,
    answers,
    context: { position_id, role_id, assignment_id, matter_id: input.matter_id },
  };
  const credits = isStandard ? totalOf(OrderAfter.parse(after).service, lines) : undefined;
  const price = credits === undefined ? "先报价，再由你决定" : `${formatCredits(credits)} 积分`;
  const staged = await brand.cards.stage({
    ...cardTerms(actor, input.run_id),
    kind: ORDER_CHANGE,
    target: { type: "plenvaro_service", id: service.id },
    // A second draft in the same matter takes the place of the first, and no other's.
    field: input.matter_id ?? actor.assignment_id ?? actor.person_id,
    before: null,
    after: jsonOf(after),
    ...(credits !== undefined && { money: { amount: credits, currency: CREDITS } }),
    ...(role_id !== undefined && { role_id }),
    ...(assignment_id !== undefined && { assignment_id }),
    approval: {
      ...approvalTerms(brand, actor),
      title: `下单：${service.label_zh}（${price}）`,
      summary: service.summary_zh || service.label_zh,
      ...(input.matter_id !== undefined && { matter_id: input.matter_id }),
    },
  });
  if (!staged.ok) throw new ApiError("conflict", `下单卡没有出成：${staged.message}`);
  const { change, approval } = staged;
  return { form, change_id: change.id, approval_item_id: approval.id, state: approval.state };
}

export async function stagePayment(brand: Brand, payment: Payment, context: OrderContext): Promise<void> {
  const { order_id, label, credits, mark, extra_id, why } = payment;
  const { matter_id, role_id, assignment_id } = context;
  const actor = { workspace_id: brand.id, person_id: "", assignment_id };
  await brand.cards.stage({
    ...cardTerms(actor),
    kind: PAYMENT_CHANGE,
    target: { type: ORDER_TYPE, id: order_id },
    field: mark,
    before: null,
    after: jsonOf({ form: "service_payment", card_key: `${order_id}:${mark}`, order_id, extra_id }),
    money: { amount: credits, currency: CREDITS },
    ...(role_id !== undefined && { role_id }),
    approval: {
      ...approvalTerms(brand, actor),
      title: `付款：${label}（${formatCredits(credits)} 积分）`,
      summary: why,
      ...(matter_id !== undefined && { matter_id }),
    },
  });
}

/** The cards on which the payments for an order are decided, or were. */
export function paymentCardsOf({ cards }: Brand, order_id: string): { mark: string; card: ApprovalItem }[] {
  const changes = cards.listChanges({ kind: PAYMENT_CHANGE, target: { type: ORDER_TYPE, id: order_id } });
  return changes.flatMap(({ field: mark = "", approval_item_id }) => {
    const card = approval_item_id === undefined ? undefined : cards.get(approval_item_id);
    return card ? { mark, card } : [];
  });
}

/** The payments for an order that a person has yet to decide. */
export function openPaymentsOf(brand: Brand, order_id: string): { mark: string; card_id: string }[] {
  return paymentCardsOf(brand, order_id).flatMap(({ mark, card }) =>
    isOpenApproval(card) ? { mark, card_id: card.id } : [],
  );
}

/** The credits are the account's, so its owners decide. */
function approvalTerms(
  { id, server }: Brand,
  { person_id, assignment_id }: Actor,
): Pick<ChangeInput["approval"], "rule" | "recipients" | "proposer"> {
  const proposer = assignment_id
    ? ({ kind: "agent", id: assignment_id, assignment_id } as const)
    : ({ kind: "system", id: person_id || "paid-services" } as const);
  return { rule: "role_holder", recipients: everyOwner(server.shared(organizations).chartOf(id)), proposer };
}

function cardTerms(
  { assignment_id }: Actor,
  run_id?: string,
): Pick<ChangeInput, "mandate" | "level" | "risk_class" | "provenance" | "created_by" | "run_id"> {
  return {
    mandate: { caps: {} },
    level: "L1",
    risk_class: "high",
    provenance: { seen: [] },
    created_by: { kind: "agent", id: assignment_id ?? "paid-services" },
    ...(run_id !== undefined && { run_id }),
  };
}

/** Without members that hold nothing. */
function jsonOf(value: object): JsonValue {
  return JSON.parse(JSON.stringify(value)) as JsonValue;
}
