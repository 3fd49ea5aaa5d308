/*
 * Assembles the pack for digital products from its reply template, triage rules, boundaries and
 * draft rules. `packWithContent` adds the texts kept in row tables while the module loads, so a
 * missing required text stops the import and not a later reply. Draft rules that hold for goods as
 * well are fetched from the goods list by number, which ties the wording of the two packs
 * together.
 */
import { DIGITAL_BOUNDARIES, REFUND_WINDOW, RENEWAL_REFUND } from "./boundaries/registry.ts";
import { packWithContent } from "./fill-pack.ts";
import { GOODS_DRAFT_RULES } from "./goods-pack.ts";
import type { DraftTemplate, TriageLexicon } from "./vertical-pack.ts";
import {
  ACCESS,
  ACCOUNT_SECURITY,
  BILLING,
  DATA_DELETION,
  FAULT,
  FEATURES,
  OUTAGE,
  RENEWAL,
} from "./words/digital-topics.ts";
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
 * The words in braces are slots, and `{days}` has two meanings: in `policy` it is the length of
 * the window, in `timeline` the days that have passed since access began. `withinWithChange` says
 * that a refund has been requested, so it suits only a case with such a request; `within` makes no
 * such statement.
 */
const TEMPLATE: DraftTemplate = {
  greeting: "Hi {customer},",
  record: "I've found your purchase {order}. Payment: {financial_status}. Access: {fulfillment_status}.",
  noRecord: "I couldn't find a purchase for this email address yet.",
  policy: "You can ask for a refund within {days} days of your purchase.",
  timeline: "Your access started on {date}, {days} days ago.",
  withinWithChange:
    "You're within that time, so I've asked for a refund of {amount} {currency}. I'll write again as soon as it's confirmed.",
  within: "You're within that time. Tell me what didn't work for you, and I'll prepare the next step.",
  outside: "That time has passed, so I've asked a colleague what we can still do for you. I'll get back to you.",
  noRecordNextStep: "Could you tell me the email address of your account, or the number on your receipt?",
  signoff: "Best regards,",
  fallbackSubject: "About your message",
  orderSubject: "Your purchase {order}",
  // A window that nobody has decided is no promise to make.
  policyWhenUnknown: false,
};

/**
 * Several topics can share one intent: refund and chargeback words both give `return_refund`,
 * which the refund window lists among its cases. Only spam and marketing are marked as no customer
 * service. The fallback still counts as customer service, so an unknown message is not put aside
 * as junk, and its 0.3 lies well below the lowest rule's 0.75.
 */
const TRIAGE: TriageLexicon = {
  rules: [
    {
      terms: termsOf(ACCOUNT_SECURITY),
      intent: "account_security",
      is_customer_service: true,
      confidence: 0.9,
      reason: "账号可能被盗，或者数据可能泄露",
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
      reason: "在推销自己的服务",
    },
    {
      terms: termsOf(DATA_DELETION),
      intent: "data_deletion",
      is_customer_service: true,
      confidence: 0.9,
      reason: "要删除或导出个人数据",
    },
    {
      terms: termsOf(REFUND, CHARGEBACK),
      intent: "return_refund",
      is_customer_service: true,
      confidence: 0.9,
      reason: "要退款，或者要向银行发起争议",
    },
    {
      terms: termsOf(COMPLAINT, LEGAL_THREAT),
      intent: "complaint",
      is_customer_service: true,
      confidence: 0.85,
      reason: "在投诉，或者提到律师、法院和差评",
    },
    {
      terms: termsOf(OUTAGE),
      intent: "service_outage",
      is_customer_service: true,
      confidence: 0.85,
      reason: "说整个服务打不开，或者问可用性赔付",
    },
    {
      terms: termsOf(BILLING, RENEWAL, INVOICE),
      intent: "billing_credits",
      is_customer_service: true,
      confidence: 0.85,
      reason: "问扣款、续费、取消订阅、额度或发票",
    },
    {
      terms: termsOf(ACCESS),
      intent: "account_access",
      is_customer_service: true,
      confidence: 0.85,
      reason: "登录、激活或下载不了",
    },
    {
      terms: termsOf(FAULT),
      intent: "technical_issue",
      is_customer_service: true,
      confidence: 0.8,
      reason: "报错、闪退、打不开或数据不同步",
    },
    {
      terms: termsOf(FEATURES, PRICE),
      intent: "pre_sales",
      is_customer_service: true,
      confidence: 0.75,
      reason: "问功能、套餐、价格或怎么用",
    },
  ],
  fallback: { intent: "other", is_customer_service: true, confidence: 0.3, reason: "没有命中已知的说法" },
};

/** A rule that holds for digital products just as it does for goods. */
export function goodsRule(number: number): string {
  // Looks for the printed number, not the array position. The dot and space belong to the prefix,
  // so 1 finds "1. …" but not "11. …".
  const rule = GOODS_DRAFT_RULES.find((text) => text.startsWith(`${number}. `));
  // The pack below calls this while it is being built, so a number that goods no longer has fails
  // at import instead of leaving a gap in the rules.
  if (rule === undefined) {
    throw new Error(`digital draft rules: goods 包里找不到第 ${number} 条，同现状条目无从取材`);
  }
  return rule;
}

/**
 * Borrowed rules keep their printed number, so each must stand at its own place among the local
 * ones: 1, 4, 6 and 7 come from goods, 2, 3 and 5 are written here. `billing_credits` is a refund
 * intent in this pack only. Without a decision, a knowledge hit or a caller's fallback, the window
 * is 14 days.
 */
export const DIGITAL_PACK = packWithContent({
  key: "digital",
  labelZh: "虚拟产品与服务",
  chatRules: { boundaryRuleIndex: 4 },
  intents: {
    shadowEvalCategories: ["return_refund", "billing_credits", "account_access", "technical_issue", "pre_sales"],
    refundIntents: ["return_refund", "billing_credits"],
  },
  boundaries: DIGITAL_BOUNDARIES,
  changeGate: {
    governing: { refund: [REFUND_WINDOW] },
    mentions: [{ changeKind: "refund", terms: termsOf(RENEWAL), boundaryId: RENEWAL_REFUND }],
    window: { boundaryId: REFUND_WINDOW, valuePath: "days", defaultDays: 14 },
  },
  draft: {
    template: TEMPLATE,
    rules: [
      goodsRule(1),
      "2. 功能、套餐、账单和政策只用给出的材料，数字和步骤照抄。材料里没有的，写正在确认。",
      "3. 不许诺材料之外的退款、补偿、送额度、延期和修好的日期。",
      goodsRule(4),
      "5. 缺注册邮箱、系统版本或报错原文就请客户补，一次问齐。",
      goodsRule(6),
      goodsRule(7),
    ],
  },
  triage: TRIAGE,
});
