/*
 * Defines the business decisions a merchant can take, with the options offered for each and the
 * cases in which they matter. There is one list for goods and one for digital products, and a
 * third joins the two. The refund window and goodwill are single objects placed in both lists, so
 * the `Set` in the joined list drops the repeat by identity; two equal copies would both stay. The
 * lists feed the packs, and `policyQuestionRequest` turns an entry into a card.
 */
import type { SupportBoundary } from "../boundary.ts";
import { CHARGEBACK, REFUND } from "../words/shared-topics.ts";
import { DEFECT, WARRANTY } from "../words/goods-topics.ts";
import { OUTAGE } from "../words/digital-topics.ts";
import { termsOf } from "../words/topic-words.ts";

/**
 * Links a boundary to its answers and to the change gate of both packs. With another string here,
 * answers recorded under the old id would no longer be found by `resolveReturnWindow`.
 */
export const REFUND_WINDOW = "policy.refund_window";
/**
 * The goods pack's change gate names this boundary for refunds that mention a defect.
 */
export const DAMAGED_GOODS = "policy.damaged_goods";
/**
 * The digital pack's change gate names this boundary for refunds that mention a renewal.
 */
export const RENEWAL_REFUND = "policy.renewal_refund";

/**
 * Each option must carry a numeric `days`, since both packs read the window from that key.
 * Choosing `days_14` stores 14 and resolves to 14 days. `faults_only` holds 0, which counts as a
 * decided window of no days and not as a missing answer; its extra flag tells why it is zero.
 */
const refundWindow: SupportBoundary = {
  id: REFUND_WINDOW,
  label: "退款/退货窗口",
  question: "客户收到货（或开通）后，几天内可以要求退款或退货？",
  options: [
    { id: "days_7", label: "7 天", value: { days: 7 } },
    { id: "days_14", label: "14 天", value: { days: 14 } },
    { id: "days_30", label: "30 天", value: { days: 30 } },
    { id: "days_60", label: "60 天", value: { days: 60 } },
    { id: "days_90", label: "90 天", value: { days: 90 } },
    { id: "faults_only", label: "不接受无理由退款，只处理我们的问题", value: { days: 0, faults_only: true } },
  ],
  wiring: "enforced",
  applies_when: {
    intents: ["return_refund", "returns_refunds", "return_or_refund_request"],
    risk_terms: termsOf(REFUND, CHARGEBACK),
    change_kinds: ["refund"],
    l3_categories: ["refund", "chargeback_dispute"],
  },
};

/**
 * The value has one of two shapes: a `percent` of the order amount, or `ask` without any
 * percentage. A reader has to handle the second, and must not take a missing percentage for 0,
 * which is the separate choice to pay nothing.
 */
const goodwill: SupportBoundary = {
  id: "policy.goodwill",
  label: "不退货的补偿",
  question: "客户不满意但不退货时，最多可以补偿多少？",
  options: [
    { id: "nothing", label: "不补偿", value: { percent: 0 } },
    { id: "percent_10", label: "最多订单金额的 10%", value: { percent: 10 } },
    { id: "percent_20", label: "最多订单金额的 20%", value: { percent: 20 } },
    { id: "ask", label: "每次都问我", value: { ask: true } },
  ],
  wiring: "enforced",
  applies_when: { intents: ["complaint"], l3_categories: ["compensation"] },
};

/**
 * The shape of `value` belongs to each boundary, and can differ between the options of one: a
 * cancellation holds either `until` or `hours`. Code that reads an answer must therefore know the
 * boundary's id first. Option ids only need to be unique within their boundary; `days_7` occurs in
 * several. Entries wired as informational, such as return shipping or lost parcels, still carry
 * options and cases, but do not lead to a question.
 */
export const GOODS_BOUNDARIES: readonly SupportBoundary[] = [
  refundWindow,
  {
    id: "policy.return_shipping",
    label: "退货运费",
    question: "客户退货，运费谁出？",
    options: [
      { id: "customer", label: "客户出", value: { paid_by: "customer" } },
      { id: "brand", label: "我们出", value: { paid_by: "brand" } },
      { id: "by_fault", label: "我们的问题我们出，其他客户出", value: { paid_by: "whoever_is_at_fault" } },
    ],
    wiring: "informational",
    applies_when: { intents: ["return_refund"] },
  },
  {
    id: DAMAGED_GOODS,
    label: "破损、错发和少件",
    question: "东西到手是坏的、发错了或少了，先怎么处理？",
    options: [
      { id: "resend", label: "先补发，不用寄回", value: { first: "resend" } },
      { id: "refund", label: "直接退款，不用寄回", value: { first: "refund" } },
      { id: "return_first", label: "寄回来，收到后再补发或退款", value: { first: "return" } },
      { id: "choice", label: "补发还是退款，让客户选", value: { first: "customer_choice" } },
    ],
    wiring: "enforced",
    applies_when: { intents: ["product_issue"], risk_terms: termsOf(DEFECT) },
  },
  goodwill,
  {
    id: "policy.warranty",
    label: "质保期",
    question: "商品保修多久？",
    options: [
      { id: "nothing", label: "没有质保", value: { months: 0 } },
      { id: "months_6", label: "6 个月", value: { months: 6 } },
      { id: "months_12", label: "1 年", value: { months: 12 } },
      { id: "months_24", label: "2 年", value: { months: 24 } },
    ],
    wiring: "enforced",
    applies_when: { intents: ["warranty"], risk_terms: termsOf(WARRANTY) },
  },
  {
    id: "policy.order_cancellation",
    label: "取消订单",
    question: "客户下单后想取消，什么时候还可以？",
    options: [
      { id: "before_dispatch", label: "发货前都可以", value: { until: "dispatch" } },
      { id: "hours_24", label: "下单后 24 小时内", value: { hours: 24 } },
      { id: "never", label: "下单后不能取消，收到再退", value: { until: "never" } },
    ],
    wiring: "informational",
    applies_when: { intents: ["order_query"] },
  },
  {
    id: "policy.lost_parcel",
    label: "丢件",
    question: "包裹多少天没有物流更新，就当丢件处理？",
    options: [
      { id: "days_7", label: "7 天，补发", value: { days: 7, action: "resend" } },
      { id: "days_14", label: "14 天，补发", value: { days: 14, action: "resend" } },
      { id: "days_30", label: "30 天，补发或退款", value: { days: 30, action: "customer_choice" } },
    ],
    wiring: "informational",
    applies_when: { intents: ["order_query", "logistics"] },
  },
];

/**
 * The renewal options are either a number of `days` or a `when` condition. Their `days: 7` is
 * apart from the refund window, because `resolveReturnWindow` looks only at the boundary its gate
 * names. In the same way a licence holds either a device count or `unlimited`, so a missing
 * `devices` does not mean zero.
 */
export const DIGITAL_BOUNDARIES: readonly SupportBoundary[] = [
  refundWindow,
  {
    id: RENEWAL_REFUND,
    label: "忘记取消的自动续费",
    question: "客户说忘了取消、被自动续费了，退不退？",
    options: [
      { id: "unused", label: "续费后没用过就全退", value: { when: "unused" } },
      { id: "days_7", label: "续费 7 天内全退", value: { days: 7 } },
      { id: "rest", label: "按剩下的天数退", value: { when: "pro_rata" } },
      { id: "never", label: "不退，下期停", value: { when: "never" } },
    ],
    wiring: "enforced",
    applies_when: { intents: ["billing_credits"] },
  },
  goodwill,
  {
    id: "policy.outage_credit",
    label: "服务中断的补偿",
    question: "服务中断影响了客户，怎么补？",
    options: [
      { id: "nothing", label: "不补", value: { credit: "none" } },
      { id: "same_time", label: "断多久，延多久", value: { credit: "same_time" } },
      { id: "contract", label: "按合同里的可用性条款", value: { credit: "contract" } },
    ],
    wiring: "enforced",
    applies_when: { intents: ["service_outage"], risk_terms: termsOf(OUTAGE), l3_categories: ["outage_sla_claim"] },
  },
  {
    id: "policy.data_deletion",
    label: "删除个人数据",
    question: "客户要求删除个人数据，多久内办完？",
    options: [
      { id: "days_7", label: "7 天内", value: { days: 7 } },
      { id: "days_30", label: "30 天内", value: { days: 30 } },
    ],
    wiring: "enforced",
    applies_when: { intents: ["data_deletion"], l3_categories: ["data_deletion_request"] },
  },
  {
    id: "policy.licence_devices",
    label: "授权设备数",
    question: "一份授权可以在几台设备上用？",
    options: [
      { id: "one", label: "1 台", value: { devices: 1 } },
      { id: "three", label: "3 台", value: { devices: 3 } },
      { id: "unlimited", label: "不限", value: { unlimited: true } },
    ],
    wiring: "informational",
    applies_when: { intents: ["account_access"] },
  },
];

/** Those of both verticals. */
export const SUPPORT_BOUNDARIES: readonly SupportBoundary[] = [
  ...new Set([...GOODS_BOUNDARIES, ...DIGITAL_BOUNDARIES]),
];
