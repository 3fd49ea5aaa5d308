import { getVerticalPack, type Vertical } from "../../packs/index.ts";

export interface RefundReply {
  vertical?: Vertical | undefined;
  customer: string;
  order?: RepliedOrder | undefined;
  windowDays: number;
  /** False for a window that is only the default. */
  windowFromFact?: boolean;
  daysSinceDelivery?: number;
  withinWindow: boolean;
  refundAmount?: number;
  signature: string;
}

export interface RepliedOrder {
  name: string;
  financial_status: string;
  fulfillment_status: string;
  delivered_at?: string;
  currency: string;
}

/** The reply to a customer who wants a refund, out of the vertical's template. */
export function renderReplyBody(reply: RefundReply): string {
  const { vertical, customer, order, windowDays, windowFromFact = true, daysSinceDelivery, signature } = reply;
  const { template } = getVerticalPack(vertical).draft;
  const record = order
    ? fillTemplate(template.record, {
        order: order.name,
        financial_status: inWords(order.financial_status),
        fulfillment_status: inWords(order.fulfillment_status),
      })
    : template.noRecord;
  const statesPolicy = windowFromFact || template.policyWhenUnknown;
  const delivered_at = order?.delivered_at;
  return [
    fillTemplate(template.greeting, { customer }),
    "",
    record,
    "",
    ...(statesPolicy ? [fillTemplate(template.policy, { days: String(windowDays) })] : []),
    ...(delivered_at && daysSinceDelivery !== undefined
      ? [fillTemplate(template.timeline, { date: delivered_at.slice(0, 10), days: String(daysSinceDelivery) })]
      : []),
    "",
    nextStep(reply),
    "",
    template.signoff,
    signature,
  ].join("\n");
}

export function replySubject(
  subject: string | undefined,
  order?: Pick<RepliedOrder, "name">,
  vertical?: Vertical,
): string {
  const answered = subject?.trim();
  if (answered) return answered.startsWith("Re:") ? answered : `Re: ${answered}`;
  const { template } = getVerticalPack(vertical).draft;
  return order ? fillTemplate(template.orderSubject, { order: order.name }) : template.fallbackSubject;
}

/** The shop says "partially_refunded". */
function inWords(status: string): string {
  return status.replaceAll("_", " ");
}

function nextStep({ vertical, order, withinWindow, windowDays, refundAmount }: RefundReply): string {
  const { template } = getVerticalPack(vertical).draft;
  const days = String(windowDays);
  if (!order) return template.noRecordNextStep;
  if (!withinWindow) return fillTemplate(template.outside, { days });
  if (refundAmount === undefined) return fillTemplate(template.within, { days });
  return fillTemplate(template.withinWithChange, { days, amount: String(refundAmount), currency: order.currency });
}

/** In one pass, so that a customer called "{amount}" is greeted as such. */
function fillTemplate(template: string, values: Readonly<Record<string, string>>): string {
  return template.replace(/\{(\w+)\}/g, (placeholder, name: string) =>
    Object.hasOwn(values, name) ? (values[name] ?? "") : placeholder,
  );
}
