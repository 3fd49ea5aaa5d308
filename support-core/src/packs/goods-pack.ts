/*
 * Assembles the pack for physical goods, which `getVerticalPack` also returns when no vertical is
 * given. The reply template, triage rules and draft rules stand here as constants, and
 * `packWithContent` adds the table texts as the module loads. The draft rules are exported because
 * the digital pack takes some of them over.
 */
import { DAMAGED_GOODS, GOODS_BOUNDARIES, REFUND_WINDOW } from "./boundaries/registry.ts";
import { packWithContent } from "./fill-pack.ts";
import type { DraftTemplate, TriageLexicon } from "./vertical-pack.ts";
import { DANGER, DEFECT, ORDER_STATUS, PRODUCT, SHIPPING, WARRANTY } from "./words/goods-topics.ts";
import {
  CHARGEBACK,
  COMPLAINT,
  INVOICE,
  JUNK,
  LEGAL_THREAT,
  PRICE,
  REFUND,
  SALES_PITCH,
} from "./words/shared-topics.ts";
import { termsOf } from "./words/topic-words.ts";

/**
 * The printed numbers are used as keys: `goodsRule` finds a rule by its leading "N. ". Rules 1, 4,
 * 6 and 7 also serve the digital pack, so an edit to them changes both packs, and removing or
 * renumbering one can make the digital pack throw at import or pick another rule.
 */
export const GOODS_DRAFT_RULES: readonly string[] = [
  "1. 先回答来信里问的事，按来信的顺序；没问的不写。",
  "2. 商品、订单和政策只用给出的材料，数字和日期照抄。材料里没有的，写正在确认。",
  "3. 不许诺材料之外的退款、补发、赔偿、折扣和到货日期。",
  "4. 用客户的语言写，语气真诚、简短，一件事一段。",
  "5. 缺订单号或照片就请客户补，一次问齐。",
  "6. 不写称呼和落款，它们会另外加上。",
  "7. 不提 AI、知识库、审批和同事的名字。",
];

/**
 * Greeting and sign-off live here, which is why draft rule 6 tells the writer to leave them out.
 * `{days}` is the window's length in `policy`, but the days since delivery in `timeline`.
 * `outside` promises only that a colleague was asked, not a refund.
 */
const TEMPLATE: DraftTemplate = {
  greeting: "Hi {customer},",
  record: "I've found your order {order}. Payment: {financial_status}. Shipping: {fulfillment_status}.",
  noRecord: "I couldn't find an order for this email address yet.",
  policy: "You can return your purchase within {days} days of delivery.",
  timeline: "Your order was delivered on {date}, {days} days ago.",
  withinWithChange:
    "You're within that time, so I've asked for a refund of {amount} {currency}. I'll write again as soon as it's confirmed.",
  within: "You're within that time. Tell me what went wrong, and I'll prepare the next step for you.",
  outside: "That time has passed, so I've asked a colleague what we can still do for you. I'll get back to you.",
  noRecordNextStep:
    "Could you send me the order number, or the email address you ordered with? Then I can look into it.",
  signoff: "Best regards,",
  fallbackSubject: "About your message",
  orderSubject: "Your order {order}",
  // A window that nobody has decided is no promise to make.
  policyWhenUnknown: false,
};

/**
 * Danger and defect words lead to the same intent, `product_issue`, but stay separate rules with
 * their own confidence, 0.9 and 0.85, and their own reason. Every `reason` is a text for people,
 * so it should change along with the terms. A message without a known term remains customer
 * service with 0.3.
 */
const TRIAGE: TriageLexicon = {
  rules: [
    {
      terms: termsOf(DANGER),
      intent: "product_issue",
      is_customer_service: true,
      confidence: 0.9,
      reason: "提到受伤、过敏、起火或触电",
    },
    {
      terms: termsOf(JUNK),
      intent: "spam",
      is_customer_service: false,
      confidence: 0.85,
      reason: "中奖、投资这类垃圾信",
    },
    {
      terms: termsOf(SALES_PITCH),
      intent: "marketing",
      is_customer_service: false,
      confidence: 0.8,
      reason: "在推销自己的服务或货源",
    },
    {
      terms: termsOf(REFUND, CHARGEBACK),
      intent: "return_refund",
      is_customer_service: true,
      confidence: 0.9,
      reason: "要退货、退款，或者要向银行发起争议",
    },
    {
      terms: termsOf(COMPLAINT, LEGAL_THREAT),
      intent: "complaint",
      is_customer_service: true,
      confidence: 0.85,
      reason: "在投诉，或者提到律师、法院和差评",
    },
    {
      terms: termsOf(DEFECT),
      intent: "product_issue",
      is_customer_service: true,
      confidence: 0.85,
      reason: "收到的东西坏了、错了或少了",
    },
    {
      terms: termsOf(WARRANTY),
      intent: "warranty",
      is_customer_service: true,
      confidence: 0.8,
      reason: "问保修、维修或配件",
    },
    {
      terms: termsOf(ORDER_STATUS, INVOICE),
      intent: "order_query",
      is_customer_service: true,
      confidence: 0.85,
      reason: "问自己的订单、包裹或发票",
    },
    {
      terms: termsOf(SHIPPING),
      intent: "logistics",
      is_customer_service: true,
      confidence: 0.8,
      reason: "问运费、时效、关税或能不能寄到",
    },
    {
      terms: termsOf(PRODUCT, PRICE),
      intent: "pre_sales",
      is_customer_service: true,
      confidence: 0.75,
      reason: "问商品、尺码、库存或价格",
    },
  ],
  fallback: { intent: "other", is_customer_service: true, confidence: 0.3, reason: "没有命中已知的说法" },
};

/**
 * `window` names both the boundary and the key inside its value, so the two must fit the options
 * in the registry: `days_60` stores `{ days: 60 }`, and `valuePath` "days" yields 60. The default
 * of 30 applies only when there is no decided number, no number in the knowledge and no fallback
 * from the caller. Ids named in the gate should also be in `GOODS_BOUNDARIES`, as both are here.
 */
export const GOODS_PACK = packWithContent({
  key: "goods",
  labelZh: "实物商品",
  chatRules: { boundaryRuleIndex: 4 },
  intents: {
    shadowEvalCategories: ["logistics", "order_query", "return_refund", "product_issue", "pre_sales", "warranty"],
    refundIntents: ["return_refund"],
  },
  boundaries: GOODS_BOUNDARIES,
  changeGate: {
    governing: { refund: [REFUND_WINDOW] },
    mentions: [{ changeKind: "refund", terms: termsOf(DEFECT), boundaryId: DAMAGED_GOODS }],
    window: { boundaryId: REFUND_WINDOW, valuePath: "days", defaultDays: 30 },
  },
  draft: { template: TEMPLATE, rules: GOODS_DRAFT_RULES },
  triage: TRIAGE,
});
