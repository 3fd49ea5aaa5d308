/*
 * Picks a title and an opening out of the beginning of a text. The first paragraph that isn't
 * blank decides: its first line may be the title, and the rest of it, or else the next paragraph,
 * gives the opening.
 */
import { singleSpaced } from "@plenvaro/contracts/lenient";
import { cutText } from "@plenvaro/contracts/text";

export const ATTACHMENT_OPENING_CHARS = 200;

const MAX_TITLE_CHARS = 60;
/** The title and the opening stand at the start, however long the file is. */
const GIST_SOURCE_CHARS = 4_000;

export function attachmentGist(text: string): { title?: string; opening: string } {
  const [first = "", ...others] = cutText(text, GIST_SOURCE_CHARS)
    .replace(/\r\n?/g, "\n")
    .split(/\n\s*\n|\n(?=#)/)
    .flatMap((paragraph) => paragraph.trim() || []);
  const [line = "", ...rest] = first.split("\n");
  // "季度计划" is a title, "我们开会了。" is not, but "# 我们开会了。" is.
  const isTitle =
    line.length <= MAX_TITLE_CHARS && (line.startsWith("#") || !/[。.!?！？；;：:]$/.test(line.trimEnd()));
  const title = isTitle ? singleSpaced(line.replace(/^#+/, "")) : "";
  // A title is taken out here, so the opening doesn't repeat it.
  const candidates = [isTitle ? rest.join("\n") : first, ...others];
  const body = singleSpaced(candidates.find((paragraph) => paragraph.trim()) ?? "");
  const opening = body.length > ATTACHMENT_OPENING_CHARS ? `${cutText(body, ATTACHMENT_OPENING_CHARS)}…` : body;
  return title ? { title, opening } : { opening };
}
