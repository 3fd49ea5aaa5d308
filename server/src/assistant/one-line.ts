import { cutCharacters } from "@plenvaro/contracts/text";

/** Every run of white space becomes one blank, and at most `most` characters stay. */
export function oneLine(text: string, most = Infinity): string {
  return cutCharacters(text.replace(/\s+/g, " ").trim(), most).trimEnd();
}
