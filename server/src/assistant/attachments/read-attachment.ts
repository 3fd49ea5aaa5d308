import type { JsonObject, JsonValue } from "@plenvaro/contracts";
import { cutText, EXTERNAL_FENCE } from "@plenvaro/contracts/text";
import type { ToolSpec } from "@plenvaro/model-gateway";
import type { Message } from "../chat/records.ts";
import { parseAttachmentRef, unreadLine } from "./placeholders.ts";

const ATTACHMENT_PART_CHARS = 6_000;
const MAX_ARGUMENT_CHARS = 200;
const REPORT_WORDS = { done: "做完了", decide: "等你拍板", failed: "没做成" };

export const READ_ATTACHMENT: ToolSpec = {
  name: "read_attachment",
  description:
    "按编号取回这条对话里一个附件的正文。长的分成几段：用 part 取某一段，或者用 query 找含有某个词的那一段。",
  input_schema: {
    type: "object",
    properties: {
      ref: { type: "string", description: "占位里「编号」后面那一串" },
      part: { type: "integer", description: "第几段，从 1 数起" },
      query: { type: "string", description: "要找的词，几个词用空格隔开" },
    },
    required: ["ref"],
  },
};

/** Answers one call. `historyFrom` gives a message of this chat and those that follow it. */
export function attachmentOnce(historyFrom: (message_id: string) => Message[], input: JsonObject): string {
  const ref = argumentOf(input.ref);
  const place = parseAttachmentRef(ref);
  const [message, ...following] = place ? historyFrom(place.message_id) : [];
  const file = place && message?.attachments?.[place.index];
  if (!file) return `没有编号为「${ref}」的附件。编号照抄占位里「编号」后面那一串。`;
  const part = typeof input.part === "number" && Number.isFinite(input.part) ? Math.trunc(input.part) : undefined;
  const text = file.text
    ? excerpt(file.name, attachmentParts(file.text), part, argumentOf(input.query))
    : unreadLine(file);
  const related = relatedLines(following);
  if (related.length === 0) return text;
  return `${text}\n\n和这份附件有关的事：\n${EXTERNAL_FENCE.fencePayload(related.join("\n"))}`;
}

/** Cut between lines wherever a line fits. */
export function attachmentParts(text: string, size = ATTACHMENT_PART_CHARS): string[] {
  const parts: string[] = [];
  let current = "";
  const close = (): void => {
    if (current.trim() !== "") parts.push(current.trim());
    current = "";
  };
  for (const line of text.split(/\r\n?|\n/)) {
    if (current.length + line.length + 1 > size) close();
    if (line.length > size) parts.push(...piecesOf(line, size));
    else current = current === "" ? line : `${current}\n${line}`;
  }
  close();
  return parts.length > 0 ? parts : [""];
}

function* piecesOf(line: string, size: number): Generator<string> {
  for (let rest = line; rest !== "";) {
    const piece = cutText(rest, size);
    yield piece;
    rest = rest.slice(piece.length);
  }
}

function excerpt(name: string, parts: string[], part: number | undefined, query: string): string {
  const words = query.toLowerCase().split(/\s+/).filter(Boolean);
  const found = parts.flatMap((text, index) => {
    const lower = text.toLowerCase();
    return words.some((word) => lower.includes(word)) ? index + 1 : [];
  });
  const n = part ?? (query === "" ? 1 : found[0]);
  if (n === undefined) return `附件「${name}」里没找到「${query}」。它共 ${parts.length} 段，可以用 part 逐段读。`;
  const text = parts[n - 1];
  if (text === undefined) return `附件「${name}」只有 ${parts.length} 段，没有第 ${n} 段。`;
  const hits = found.length > 0 ? `；「${query}」在第 ${found.join("、")} 段` : "";
  return `附件「${name}」第 ${n}/${parts.length} 段${hits}：\n${EXTERNAL_FENCE.fencePayload(text)}`;
}

/** What came of the file before the person spoke again. */
function relatedLines(following: Message[]): string[] {
  const end = following.findIndex(({ role }) => role === "user");
  const related = following.slice(0, end < 0 ? undefined : end).flatMap(relatedOfMessage);
  return related.map(({ ref, gist }) => `- ${ref}：${gist}`);
}

function relatedOfMessage({ dispatches = [], report }: Message): { ref: string; gist: string }[] {
  const related = dispatches.map(({ matter_id, title }) => ({ ref: `事项 ${matter_id}`, gist: title }));
  if (!report) return related;
  const { kind, matter_id, position_name, approval_item_id } = report;
  related.push({ ref: `事项 ${matter_id}`, gist: `${position_name}${REPORT_WORDS[kind]}` });
  if (approval_item_id) related.push({ ref: `卡片 ${approval_item_id}`, gist: `${REPORT_WORDS[kind]}的那张卡` });
  return related;
}

function argumentOf(value: JsonValue | undefined): string {
  return typeof value === "string" ? cutText(value.trim(), MAX_ARGUMENT_CHARS) : "";
}
