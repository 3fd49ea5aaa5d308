import { anyOf } from "./any-of.ts";
import { listOf, textOf } from "./lenient.ts";

export interface ImageMention {
  start: number;
  /** After its last character. */
  end: number;
  /** Which of the message's attachments is meant, from 1. */
  n: number;
}

const ATTACHMENT_NOTES = [
  { note: /（附图 \d+ 张，已进品牌素材库：([^）]*)）/g, closing: "）" },
  { note: /\(Attached \d+ image\(s\), saved to the brand library: ([^)]*)\)/g, closing: ")" },
];
const EDIT_NOTE =
  /（dasset_[a-z0-9]+ 只改圈出的地方，遮罩：dasset_[a-z0-9]+）|\(dasset_[a-z0-9]+: change only the marked area, mask dasset_[a-z0-9]+\)/g;
const ASSET_ID = /^dasset_[a-z0-9]+$/;

const REFUSES_TO_SAVE = anyOf(
  /(?:不用|不要|不必|不需要?|无需|不想|(?<![特分区个类])别)(?:再|帮我|给我)?(?:把[^，,。]{1,10})?(?:保?存|收[进到]|放进|加进|入库|进素材)|不(?:保?存(?!在)|入库|进素材)/,
  /\b(?:don['’]?t|do not|no need to|never|not to|without)\s(?:\w{1,8}\s){0,2}(?:sav(?:e|ing)|stor(?:e|ing)|keep)\b/,
);
const BARE_ASSENT = /^(?:要|好的?|行|可以|嗯|对)?[，,、\s]*存(?:吧|呀|啊|的|下|一下)?[。！!～~]*$/;
const ASKS_TO_SAVE =
  /存(?:起来|进|到|下来|一下|一张|这张|上)|保存|收进|收到素材|放进素材|加进素材|入库|进素材库|save\s+(?:it|this|them|these|to)/i;

const IMAGE_MENTION = /图\s?(\d{1,2})(?!\d)|\b(catt_[a-z0-9]{4,40})\b|\[image ?(\d{1,2})\]|\bimage (\d{1,2})\b/gi;

/** Older messages name their images in a note inside the text: the text without those notes, and the assets' ids. */
export function legacyAttachedAssets(text: string): { text: string; asset_ids: string[] } {
  const original = textOf(text);
  const notes = ATTACHMENT_NOTES.flatMap(({ note, closing }) =>
    // Past the last closing bracket, every note that opens would be searched to the end of the text in vain.
    Array.from(original.slice(0, original.lastIndexOf(closing) + 1).matchAll(note)),
  ).sort((a, b) => a.index - b.index);
  const ids = notes.flatMap(([, list = ""]) => list.split(/[、,，\s]+/)).filter((piece) => ASSET_ID.test(piece));
  if (ids.length === 0) return { text: original, asset_ids: [] };

  let kept = "";
  let from = 0;
  for (const { 0: note, index } of notes) {
    kept += original.slice(from, index);
    from = Math.max(from, index + note.length);
  }
  return { text: (kept + original.slice(from)).replace(EDIT_NOTE, "").trim(), asset_ids: [...new Set(ids)] };
}

export function saysNoSave(text: string): boolean {
  return REFUSES_TO_SAVE.test(textOf(text));
}

/** Whether a person's short answer asks to keep the images in the brand's library. */
export function saysSaveToLibrary(text: string): boolean {
  const answer = textOf(text).trim();
  return !saysNoSave(answer) && (BARE_ASSENT.test(answer) || ASKS_TO_SAVE.test(answer));
}

/** Where a message refers to one of its attachments, whose ids are `ids` in order. */
export function imageMentions(text: string, ids: readonly string[]): ImageMention[] {
  const attached = listOf(ids);
  return Array.from(textOf(text).matchAll(IMAGE_MENTION), (match) => {
    const [words, chinese, id, bracketed, english] = match;
    const n = id ? attached.indexOf(id) + 1 : Number(chinese ?? bracketed ?? english);
    return { start: match.index, end: match.index + words.length, n };
  }).filter(({ n }) => n >= 1 && n <= attached.length);
}
