/*
 * Cleans the greetings written for certain kinds of page and picks the one that the chat opens
 * with. Input of unknown shape is reduced to scenes with at least one usable text, and the choice
 * then goes from the page's own greeting through more general ones to a fixed default. The product
 * name placeholder passes the cleaning for the product scene only, and is filled in when the
 * greeting is chosen.
 */
import { cutText } from "@plenvaro/contracts/cut-text";
import { sanitizeLabel } from "@plenvaro/contracts/label";
import { isRecord } from "@quorvane-ai/kiv-util-values/guards";
import type { PageType } from "./page-types.ts";

/** The kinds of page that can have a greeting of their own. */
export const SCENE_GREETING_SCENES = ["home", "product", "collection", "cart", "help"] as const satisfies PageType[];

export type GreetingScene = (typeof SCENE_GREETING_SCENES)[number];

/** Either text may be empty, but not both. */
export type SceneGreetings = Partial<Record<GreetingScene, { en: string; zh: string }>>;

export interface GreetingProfile {
  scene_greetings?: SceneGreetings;
  greeting?: string;
  greeting_zh?: string;
}

export interface GreetingChoice {
  text: string;
  origin: "scene" | "home_scene" | "generated_greeting" | "default";
}

export const MAX_SCENE_GREETING_LENGTH = 200;
export const PRODUCT_NAME_PLACEHOLDER = "{product_name}";
export const DEFAULT_CHAT_GREETING = { en: "Hi! How can we help you today?", zh: "您好，有什么可以帮您？" };

const PLACEHOLDER_TOKEN = /\{[^{}]*\}/g;
const MAX_PRODUCT_NAME_LENGTH = 80;

/** Cuts a greeting that is too long, and no placeholder in half. */
export function truncateGreeting(value: string): string {
  if (value.length <= MAX_SCENE_GREETING_LENGTH) return value;
  const cut = cutText(value, MAX_SCENE_GREETING_LENGTH);
  const opened = cut.lastIndexOf("{");
  // A last "{" that comes after the last "}" was opened but not closed before the cut, so "Ask
  // about {produ" goes back to "Ask about". With no brace at all both positions are -1 and the cut
  // stands.
  return opened > cut.lastIndexOf("}") ? cut.slice(0, opened).trimEnd() : cut;
}

export function cleanSceneSentence(value: unknown, scene: GreetingScene): string | undefined {
  if (typeof value !== "string") return undefined;
  const sentence = truncateGreeting(value.replace(/\s+/g, " ").trim());
  // One token that doesn't belong drops the whole sentence: "{name}" anywhere, or "{product_name}"
  // outside the product scene. A sentence without tokens passes, since every() is true for an
  // empty list.
  const fits = (sentence.match(PLACEHOLDER_TOKEN) ?? []).every(
    (token) => token === PRODUCT_NAME_PLACEHOLDER && scene === "product",
  );
  return fits && sentence !== "" ? sentence : undefined;
}

export function sanitizeSceneGreetings(input: unknown): SceneGreetings {
  const greetings: SceneGreetings = {};
  for (const scene of SCENE_GREETING_SCENES) {
    const written = isRecord(input) ? input[scene] : undefined;
    if (!isRecord(written)) continue;
    const [en = "", zh = ""] = [cleanSceneSentence(written.en, scene), cleanSceneSentence(written.zh, scene)];
    // One language is enough to keep the scene. The other is stored as "", which the choice of a
    // greeting later skips.
    if (en !== "" || zh !== "") greetings[scene] = { en, zh };
  }
  return greetings;
}

/** How the chat opens on a page: with the most particular greeting that can be said there. */
export function resolveSceneGreetingDetail(
  { scene_greetings = {}, greeting = "", greeting_zh = "" }: GreetingProfile,
  pageType?: PageType,
  options: { locale?: string; productTitle?: string; keepPlaceholder?: boolean } = {},
): GreetingChoice {
  const locale = options.locale === "zh" ? "zh" : "en";
  const product = sanitizeLabel(options.productTitle ?? "", MAX_PRODUCT_NAME_LENGTH);
  const scene = SCENE_GREETING_SCENES.find((one) => one === pageType);
  // The order is the ranking. If a cart scene has only English text, a Chinese visitor gets the
  // Chinese home greeting before the generated one. Without a page type both scene candidates are
  // empty.
  const candidates: GreetingChoice[] = [
    { origin: "scene", text: (scene && scene_greetings[scene]?.[locale]) ?? "" },
    { origin: "home_scene", text: (pageType && scene_greetings.home?.[locale]) ?? "" },
    { origin: "generated_greeting", text: (locale === "zh" && greeting_zh) || greeting },
  ];
  for (const { text, origin } of candidates) {
    if (text.trim() === "") continue;
    // A text that needs a product name is usable as it stands only if the caller wants the
    // placeholder kept. Otherwise, with no product title, the loop goes on to the next candidate.
    if (options.keepPlaceholder || !text.includes(PRODUCT_NAME_PLACEHOLDER)) return { text, origin };
    if (product !== "") return { text: text.replaceAll(PRODUCT_NAME_PLACEHOLDER, () => product), origin };
  }
  return { text: DEFAULT_CHAT_GREETING[locale], origin: "default" };
}
