/*
 * Collects the texts that a card puts in front: amount, deadline, order, telling words in title or
 * summary, caps that were hit, then the highlights of its trade. `add` drops missing and empty
 * texts, so any of its sources may have nothing to give. The sequence of the calls is the order of
 * the result.
 */
import { type ApprovalItem, HARD_CEILING_RULE } from "@plenvaro/contracts";
import { recordOf } from "@plenvaro/contracts/lenient";
import type { Highlight, LabelOf } from "../deck-card.ts";
import { amountOf, moneyText } from "../money.ts";
import { familyHighlights } from "./family-highlights.ts";
import { deadlineOf, isOrderRef, targetOf } from "./item-facts.ts";

/** In lower case, the weightiest first: a card shows one of each list. */
const COMMITMENT_TERMS = [
  "全额退款",
  "退款",
  "赔偿",
  "补发",
  "换货",
  "包邮",
  "免费",
  "折扣",
  "保证",
  "full refund",
  "refund",
  "replacement",
  "free shipping",
  "discount",
  "guarantee",
];
const RISK_TERMS = [
  "起诉",
  "律师",
  "拒付",
  "受伤",
  "召回",
  "侵权",
  "欺诈",
  "投诉",
  "差评",
  "lawsuit",
  "lawyer",
  "chargeback",
  "injury",
  "fraud",
  "dispute",
  "complaint",
];

export function highlightsOf(item: ApprovalItem, label: LabelOf): Highlight[] {
  const highlights: Highlight[] = [];
  const add = (type: string, text: string | undefined): void => {
    if (text) highlights.push({ type, text });
  };
  const payload = recordOf(item.payload);
  const money = amountOf(payload);
  const target = targetOf(item);
  // The line break keeps a term from forming across the join: a title ending in 退 and a summary
  // starting with 款 don't count as 退款.
  const words = `${item.title}\n${item.summary}`.toLowerCase();
  const isSaid = (term: string): boolean => words.includes(term);

  add("amount", money && moneyText(money));
  add("deadline", deadlineOf(item));
  // A null or empty label gives way to the record's id.
  if (isOrderRef(target)) add("order_ref", label(target) || target.id);
  add("commitment", COMMITMENT_TERMS.find(isSaid));
  add("risk_term", RISK_TERMS.find(isSaid));
  for (const cap of item.automation.mandate_check.caps_hit) {
    // Each other cap adds a risk_term of its own, beside the one found in the words.
    if (cap !== HARD_CEILING_RULE) add("risk_term", cap);
  }
  highlights.push(...familyHighlights(payload));
  return highlights;
}
