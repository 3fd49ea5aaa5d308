/*
 * Reads the badge that a model's row may carry for this product under `client_metadata`. The path
 * is walked one level at a time: a missing level means no badge and gives undefined, while a level
 * of the wrong form gives an invalid badge with the reason. A caller can thus report a broken
 * badge without troubling models that have none.
 */
import { isJsonObject, type JsonObject, type JsonValue } from "@quorvane-ai/kiv-util-values";
import { APP_IDENTITY } from "./app-identity.ts";

const BADGE_TONES = ["neutral", "info", "success", "warning"] as const;

export type BadgeTone = (typeof BADGE_TONES)[number];

/** One text for everybody, or texts by language with the English one among them. */
export type BadgeText = string | Readonly<Record<string, string>>;

/** A few words that pickers show beside a model. */
export type Badge =
  | { readonly valid: true; readonly text: BadgeText; readonly tone: BadgeTone }
  | { readonly valid: false; readonly reason: string };

const PLACE = `client_metadata.${APP_IDENTITY.product}`;
/**
 * Matches "en" and "pt-br", but not "EN" or "pt_br".
 */
const LANGUAGE_ID = /^[a-z]{2,3}(?:-[a-z0-9]+)*$/;

export function badgeOf({ client_metadata: metadata }: JsonObject): Badge | undefined {
  if (metadata === undefined) return undefined;
  if (!isJsonObject(metadata)) return invalid("client_metadata is not an object");
  const own = metadata[APP_IDENTITY.product];
  if (own === undefined) return undefined;
  if (!isJsonObject(own)) return invalid(`${PLACE} is not an object`);
  if (own.badge === undefined) return undefined;
  if (!isJsonObject(own.badge)) return invalid(`${PLACE}.badge is not an object`);
  const text = localizedBadgeText(own.badge.text);
  if (text === undefined) {
    return invalid(
      `${PLACE}.badge.text is not a string or an object of lowercase language ids including "en", each text 1 to 12 characters on one line`,
    );
  }
  const { tone } = own.badge;
  // A missing or unknown tone falls back to "neutral" and doesn't make the badge invalid.
  return { valid: true, text, tone: BADGE_TONES.find((known) => known === tone) ?? "neutral" };
}

/** The text when it has the right form. */
export function localizedBadgeText(value: JsonValue | undefined): BadgeText | undefined {
  if (isBadgeText(value)) return value;
  // English is required even when other languages are present.
  if (!isJsonObject(value) || !Object.hasOwn(value, "en")) return undefined;
  // One bad language id or text rejects the whole object, so no partly valid set gets through.
  const isValid = Object.entries(value).every(([language, text]) => LANGUAGE_ID.test(language) && isBadgeText(text));
  return isValid ? (value as Record<string, string>) : undefined;
}

function isBadgeText(value: JsonValue | undefined): value is string {
  // The class Cc covers tabs and line feeds. U+2028 and U+2029 also break lines but lie outside
  // it, so they are named separately.
  if (typeof value !== "string" || /[\p{Cc}\u2028\u2029]/u.test(value)) return false;
  // Counts code points, not UTF-16 units: twelve emoji of two units each have a `length` of 24 and
  // still fit.
  const length = Array.from(value).length;
  return length >= 1 && length <= 12;
}

function invalid(reason: string): Badge {
  return { valid: false, reason };
}
