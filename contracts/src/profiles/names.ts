import { normalizedTextOf } from "../text/lenient.ts";

const BRACKETED_ENDING = /[([]([^()[\]]+)[)\]]$/;

/** A handle as its owner spells it, without the at sign. */
export function bareHandle(handle: unknown): string {
  return normalizedTextOf(handle).trim().replace(/^@+/, "").trim();
}

/** Dots and blanks count: "Anna Lee" is a real name, also on the account anna.lee. */
export function handleKey(handle: unknown): string {
  return bareHandle(handle).toLowerCase();
}

/** The form in which two spellings of one display name are equal. */
export function profileNameKey(name: unknown): string {
  return normalizedTextOf(name)
    .replace(/\p{Cf}/gu, "")
    .replace(/\s+/g, " ")
    .trim()
    .toLowerCase();
}

/** Whether a display name is empty, only the handle, or a page's title such as "Anna (@anna.cooks)". */
export function isPlaceholderName(name: unknown, handle?: string): boolean {
  const text = normalizedTextOf(name).trim();
  if (!text) return true;
  const key = handleKey(handle);
  if (!key) return false;
  if (handleKey(text) === key) return true;
  const ending = BRACKETED_ENDING.exec(text);
  return ending !== null && /^.+$/.test(text.slice(0, ending.index).trimEnd()) && handleKey(ending[1]) === key;
}
