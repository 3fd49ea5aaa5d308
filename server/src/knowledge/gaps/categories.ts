/*
 * Settles which category a gap's question belongs to. Three sources are tried in order: a person's
 * stored example of the identical question, the model, then the question's own words. The word
 * match is worked out before the model is called, because it is both a hint in the prompt and the
 * result when the model fails or names no listed category.
 */
import { cutText, normalizeAskCategory } from "@plenvaro/contracts/text";
import type { KnowledgeGap } from "@plenvaro/knowledge";
import { MAX_CHOICE_OPTIONS } from "@plenvaro/model-gateway";
import type { GapAsk } from "./gap-asks.ts";
import { callMeta, type GapContext, hasModel } from "./gap-context.ts";

const MOST_NAME_CHARS = 20;

/** A question that a person has sorted before gets their category. Without a model its words decide. */
export async function categorise(
  context: GapContext,
  gap: KnowledgeGap,
): Promise<Pick<GapAsk, "category" | "category_by">> {
  const { asks, brand } = context;
  // New examples are appended, so the last match is the person's latest choice. The comparison is
  // exact: a reworded question doesn't count as taught.
  const taught = asks.examples().findLast(({ question }) => question === gap.question);
  if (taught) return { category: taught.category, category_by: "person" };
  const categories = asks.categories();
  const hint = normalizeAskCategory(gap.question, categories);
  // While no rule names a category, it only labels the question, and the words are good enough for that.
  if (hasModel(context) && asks.rules().some(({ category }) => category)) {
    try {
      // The `await` has to stay inside the `try`, so that a failed call is reported and the word
      // match still gives a category.
      const category = pickCategory(await classifyByModel(context, gap, categories, hint), categories);
      if (category) return { category, category_by: "model" };
    } catch (error) {
      brand.server.report("sorting a gap's question", error);
    }
  }
  return { category: hint ?? "其他", category_by: "words" };
}

/** The category that a person's text means: a known one, or else a new one of that name. */
export function categoryNamed(text: string, categories: readonly string[]): string {
  return normalizeAskCategory(text, categories) ?? cutText(text.trim(), MOST_NAME_CHARS);
}

export function pickCategory(said: string, categories: readonly string[]): string | undefined {
  // Quotes, spaces and stops around the name go first, so a reply of 「物流」。 is compared as 物流.
  const answer = said.replace(/[「」『』"'“”‘’。.，,：:\s]/g, "");
  const plain = (category: string): string => category.replace(/\s/g, "");
  // An exact match wins. Otherwise the longest name contained in the reply does: with 退款 and 退款进度
  // both listed, a reply of "应该是退款进度" contains both and must give 退款进度.
  return (
    categories.find((category) => plain(category) === answer) ??
    categories.toSorted((a, b) => plain(b).length - plain(a).length).find((one) => answer.includes(plain(one)))
  );
}

/**
 * Gives the raw reply, which `pickCategory` has to map onto the list. A native decision call is
 * preferred, since it offers the categories as options; otherwise a plain prompt asks for the name
 * alone.
 */
async function classifyByModel(context: GapContext, gap: KnowledgeGap, categories: string[], hint?: string) {
  const gateway = context.models.gateway();
  const call = { meta: callMeta(context, gap.id, "classify"), signal: context.brand.disposal };
  const text = `问题：${cutText(gap.question, 300)}${hint ? `\n原来标的：${cutText(hint, 40)}` : ""}`;
  const { decisions } = gateway;
  if (decisions?.available && decisions.native) {
    const question = {
      id: "category",
      kind: "choice" as const,
      prompt: "把上述问题归入最匹配的类别。",
      options: categories.slice(0, MAX_CHOICE_OPTIONS),
      instructions: "只选最匹配的一个类别；都不像就选「其他」。",
    };
    const input = [{ type: "text" as const, text }];
    const { answers } = await decisions.decide({ ...call, purpose: "classify", input, questions: [question] });
    // Without any answer this is an empty string rather than an error.
    return (answers.find(({ id }) => id === question.id) ?? answers[0])?.choice ?? "";
  }
  const system = `把一个要去问同事的问题归到下面某一类，只回类别名（原样照抄其中一个），不解释。类别：${categories.join("、")}。都不像就回「其他」。`;
  const messages = [
    { role: "system" as const, content: system },
    { role: "user" as const, content: text },
  ];
  return (await gateway.complete({ ...call, messages, max_output_tokens: 32, thinking: "off" })).text;
}
