/*
 * Turns a merchant's settings for the start of a chat into a small checked object, and rows of
 * questions into chips to tap. The settings' rows are checked and cut to length first, and then go
 * through the same chip builder that takes rows directly. Whatever is unusable is left out without
 * an error, so a key that is present in the result carries a real setting.
 */
import { cutText } from "@plenvaro/contracts/cut-text";
import { hasCjk } from "@plenvaro/contracts/text";
import { isRecord } from "@quorvane-ai/kiv-util-values/guards";
import { sanitizeSceneGreetings, type SceneGreetings } from "./greetings.ts";
import { isGuideId } from "./guide-id.ts";

/** A question that a visitor asks with one tap. */
export interface QuickIntentChip {
  id: string;
  label: string;
  /** What is sent. */
  prompt: string;
  category?: string;
}

export interface ChatOpening {
  scene_greetings?: SceneGreetings;
  quick_intents?: QuickIntentChip[];
  /** Guides are shown unless this says otherwise. */
  guide_enabled?: false;
}

export const MAX_QUICK_INTENTS = 6;
export const MAX_QUICK_INTENT_LABEL_LENGTH = 40;
export const MAX_QUICK_INTENT_PROMPT_LENGTH = 400;

const MAX_CATEGORY_LENGTH = 60;
const INTENT_PROMPTS = new Map([
  ["order_tracking", { en: "Where is my order?", zh: "我的订单到哪了？" }],
  ["shipping", { en: "How long does shipping take, and what does it cost?", zh: "发货要多久，运费多少？" }],
  ["returns_refunds", { en: "How do I return an item?", zh: "怎么退货？" }],
  ["warranty", { en: "What does the warranty cover?", zh: "保修包括什么？" }],
]);

/** A row without a prompt asks what its intent or its label says. */
export function buildQuickIntentChips(rows: readonly Record<string, unknown>[]): QuickIntentChip[] {
  const chips: QuickIntentChip[] = [];
  for (const [index, row] of rows.entries()) {
    // The limit counts the chips kept, not the rows read, so a skipped row doesn't use up a place.
    if (chips.length >= MAX_QUICK_INTENTS) break;
    const label = trimmed(row.label);
    const prompt = trimmed(row.prompt) || promptOf(trimmed(row.intent), label);
    if (label === "" || prompt === "") continue;
    const category = trimmed(row.category);
    // The number in a made-up id is the row's place in the input. If the first row is skipped, a
    // second row without an id still becomes "qi_2".
    chips.push({ id: trimmed(row.id) || `qi_${index + 1}`, label, prompt, ...(category && { category }) });
  }
  return chips;
}

/** How a merchant set the chat to open. Nothing where they set nothing that counts. */
export function sanitizeChatOpening(input: unknown): ChatOpening | undefined {
  if (!isRecord(input)) return undefined;
  const scene_greetings = sanitizeSceneGreetings(input.scene_greetings);
  const written = Array.isArray(input.quick_intents) ? input.quick_intents.filter(isRecord) : [];
  // Twice the limit is read, so six of the first twelve rows may be dropped and six chips still
  // come out. The row's intent isn't passed on, so a blank prompt falls back to the label here.
  const quick_intents = buildQuickIntentChips(
    written.slice(0, 2 * MAX_QUICK_INTENTS).map(({ id, label, prompt, category }) => ({
      id: isGuideId(id) ? id : "",
      label: cutText(trimmed(label), MAX_QUICK_INTENT_LABEL_LENGTH),
      prompt: cutText(trimmed(prompt), MAX_QUICK_INTENT_PROMPT_LENGTH),
      category: cutText(trimmed(category), MAX_CATEGORY_LENGTH),
    })),
  );
  // Spreading false adds no key, which lets the count of keys below tell whether anything was set.
  // Only a literal false turns the guides off; "false" or 0 is ignored.
  const opening: ChatOpening = {
    ...(Object.keys(scene_greetings).length > 0 && { scene_greetings }),
    ...(quick_intents.length > 0 && { quick_intents }),
    ...(input.guide_enabled === false && { guide_enabled: false }),
  };
  return Object.keys(opening).length > 0 ? opening : undefined;
}

function promptOf(intent: string, label: string): string {
  // The label decides the language of the stock question: "shipping" under a Chinese label asks in
  // Chinese. An unknown intent asks the label itself.
  return INTENT_PROMPTS.get(intent)?.[hasCjk(label) ? "zh" : "en"] ?? label;
}

function trimmed(value: unknown): string {
  return typeof value === "string" ? value.trim() : "";
}
