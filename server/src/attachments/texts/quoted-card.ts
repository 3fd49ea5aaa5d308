/*
 * Turns a quoted card into the same `FileText` that a read file gives, so that it fits wherever
 * those are shown. Facts with a blank value are left out, and `chars` counts the text after the
 * cut.
 */
import { cutText } from "@plenvaro/contracts/text";
import { ASSISTANT_FILE_MAX_CHARS, type FileText, shownName } from "./file-text.ts";

/** A card that a person takes along into a conversation. */
export interface QuotedCard {
  kind: string;
  id: string;
  label: string;
  facts: readonly { k: string; v: string }[];
}

export function contextAttachment({ kind, id, label, facts }: QuotedCard): FileText {
  const lines = [
    `这是用户在Plenvaro第三栏点「问 AI」引用的一张卡（类型 ${kind}，id ${id}）：`,
    `名字：${label}`,
    ...facts.flatMap(({ k, v }) => (v.trim() === "" ? [] : `${k}：${v}`)),
  ];
  const text = cutText(lines.join("\n"), ASSISTANT_FILE_MAX_CHARS);
  return { name: shownName({ name: `引用：${label}` }).replace(/[/\\:*?"<>|]/g, "_"), chars: text.length, text };
}
