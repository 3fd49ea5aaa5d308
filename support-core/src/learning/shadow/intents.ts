/**
 * Two lookups to be used in turn, from a mail's intent to a category and from there to the heading
 * for knowledge. "logistics" becomes "shipping", then "order_tracking"; an unlisted intent becomes
 * "general", which the second table lacks, and so ends as "other".
 */
const CATEGORY_OF_INTENT: ReadonlyMap<string, string> = new Map([
  ["logistics", "shipping"],
  ["order_query", "order_tracking"],
  ["return_refund", "returns_refunds"],
  ["product_issue", "product_question"],
  ["pre_sales", "product_question"],
  ["warranty", "warranty"],
]);

const KNOWLEDGE_INTENT: ReadonlyMap<string, string> = new Map([
  ["shipping", "order_tracking"],
  ["order_tracking", "order_tracking"],
  ["returns_refunds", "returns_refunds"],
  ["product_question", "product_question"],
  ["warranty", "warranty"],
]);

/** What a mail's intent is about. */
export function mapIntentToCategory(intent: string): string {
  return CATEGORY_OF_INTENT.get(intent) ?? "general";
}

/** What knowledge about it is filed under. */
export function knowledgeIntentOf(category: string): string {
  return KNOWLEDGE_INTENT.get(category) ?? "other";
}
