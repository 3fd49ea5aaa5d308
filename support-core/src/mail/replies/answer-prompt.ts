import { maskSensitive } from "@plenvaro/contracts";
import { EXTERNAL_FENCE, volatileTail } from "@plenvaro/contracts/text";
import { type ChatSource, formatChatSources } from "../../chat/chat-source.ts";

const EMAIL_QUESTION_MARK = "客户来信：";

const SUBJECT_CHARS = 200;
/** What lies beyond is in no prompt. */
export const QUESTION_CHARS = 4000;

export interface MailQuestion {
  subject?: string | undefined;
  question: string;
  now_line: string;
  sources: readonly ChatSource[];
  /** What the mail's files hold. */
  attachments?: string | undefined;
}

/** The end of the prompt that asks a model to answer one mail. */
export function emailAnswerPrompt({ subject = "", question, now_line, sources, attachments }: MailQuestion): string {
  const asked = `${EMAIL_QUESTION_MARK}\n${fenceForPrompt(question, QUESTION_CHARS)}`;
  return volatileTail({
    time: now_line,
    retrieved: sources.length > 0 ? `材料：\n${formatChatSources(sources)}` : undefined,
    attachments,
    turn: subject.trim() === "" ? asked : `主题：${fenceForPrompt(subject, SUBJECT_CHARS)}\n\n${asked}`,
  });
}

/** Masked before it is cut: half a card number would no longer be recognised. */
function fenceForPrompt(text: string, limit: number): string {
  return EXTERNAL_FENCE.fencePayload(maskSensitive(text).text.trim(), limit);
}
