/*
 * Sorts a contact's free-form source label into a fixed tier: the person's own entries first, then
 * a prefix test, then an exact table lookup, with "other" for the rest.
 */
import { textOf } from "../text/lenient.ts";

export type ContactSourceTier = "user" | "public_profile" | "library" | "import" | "reply" | "other";

/** Marks a contact that the person entered; a suffix after ":" may say where. */
export const USER_CONTACT_SOURCE = "user";
export const LEGACY_USER_SOURCES: readonly string[] = ["manual"];

const TIERS = new Map<string, ContactSourceTier>([
  ["channel_about", "public_profile"],
  ["channel", "public_profile"],
  ["extension", "public_profile"],
  ["public_library", "library"],
  ["cloud", "library"],
  ["plenvaro_data", "library"],
  ["import", "import"],
  ["sheet_import", "import"],
  ["reply", "reply"],
]);

export function contactSourceTier(source: string | undefined): ContactSourceTier {
  const name = textOf(source).trim();
  // "user:card" splits to "user" and matches; "manual:card" doesn't, since a legacy name must
  // match whole.
  if (name.split(":", 1)[0] === USER_CONTACT_SOURCE || LEGACY_USER_SOURCES.includes(name)) return "user";
  if (name.startsWith("public_profile")) return "public_profile";
  // Case and suffixes count here: "import:csv" ends as "other".
  return TIERS.get(name) ?? "other";
}
