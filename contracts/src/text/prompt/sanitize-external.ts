import { textOf } from "../lenient.ts";
import { defuse } from "./defusing.ts";

/** Filters are dodged with these, and they can stand inside any word. Joiners stay, since scripts and emoji need them. */
const UNSEEN_IN_WORDS = /\u034f|[\u00ad\u180e\u200b\u2060-\u2064\ufeff]/g;

/**
 * Outside text at its full length, as rules match it and prompts may quote it: nothing hidden in it, and nothing that
 * could pose as a turn or end the fence. Its lines stay lines.
 */
export function sanitizeExternal(text: string | null | undefined): string {
  const seen = textOf(text).replace(/\r\n?/g, "\n").replaceAll("\u00a0", " ").replace(UNSEEN_IN_WORDS, "");
  return defuse(seen).text.trim();
}
