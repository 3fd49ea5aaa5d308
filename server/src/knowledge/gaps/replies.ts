import { ApiError } from "@plenvaro/api";
import type { AnswerGap } from "./answering.ts";
import { sheetOf } from "./dispatch.ts";
import type { GapAsk } from "./gap-asks.ts";
import type { GapContext } from "./gap-context.ts";
import { channelLabel } from "./routes/ask-rules.ts";

export interface FeishuMessage {
  text: string;
  parent_id?: string;
  root_id?: string;
  chat_type?: string;
  /** The sender's. */
  open_id?: string;
}

/** An acknowledgement, a promise to look, a command or a question back. */
const NO_ANSWER =
  /^(?:好的?|收到|嗯+|在的?|你好|谢谢|稍等.{0,8}|我(?:去|先)?(?:问|查|看|确认).{0,8}|ok(?:ay)?|thanks|hi|hello)[。.!！~]?$|^\/|[?？]$/i;

/** Nothing for a message that answers no question of ours. */
export async function captureReply(
  asks: readonly GapAsk[],
  answer: AnswerGap,
  { text: written, parent_id, root_id, chat_type, open_id }: FeishuMessage,
): Promise<{ gap_id: string; question: string } | undefined> {
  const text = written.trim();
  if (text === "") return undefined;
  const sent = sentAttempts(asks);
  const isPlainAnswer = chat_type === "p2p" && open_id !== undefined && !NO_ANSWER.test(text);
  const toSender = sent.filter(({ channel }) => channel.kind === "feishu_dm" && channel.open_id === open_id);
  const found =
    sent.find(({ message_id }) => message_id !== undefined && [parent_id, root_id].includes(message_id)) ??
    (isPlainAnswer && toSender.length === 1 ? toSender[0] : undefined);
  if (!found) return undefined;
  const {
    ask: { gap_id, question },
    channel,
  } = found;
  const origin = { label: channelLabel(channel), by: channel.kind === "feishu_dm" ? channel.name : undefined };
  try {
    await answer(gap_id, text, origin);
    return { gap_id, question };
  } catch (error) {
    // Somebody was quicker, or the text can't be kept: then it is a message like any other.
    if (error instanceof ApiError) return undefined;
    throw error;
  }
}

/** Reads each sheet once. Gives the number of answers that it found. */
export async function collectSheetAnswers(
  context: GapContext,
  asks: readonly GapAsk[],
  answer: AnswerGap,
): Promise<number> {
  const registered = sentAttempts(asks).flatMap(({ ask, channel }) =>
    channel.kind === "sheet" ? { ask, channel } : [],
  );
  let count = 0;
  for (const [url, entries] of Map.groupBy(registered, ({ channel }) => channel.url)) {
    const sheet = await sheetOf(context, url);
    // The next pass reads it again.
    if (!sheet.ok) continue;
    for (const { ask, channel } of entries) {
      const given = sheet.answerTo(ask.question);
      if (!given || context.knowledge.intake.getGap(ask.gap_id)?.status !== "open") continue;
      try {
        await answer(ask.gap_id, given.answer, { label: given.by || channelLabel(channel) });
        count += 1;
      } catch (error) {
        context.brand.server.report("taking an answer from a sheet", error);
      }
    }
  }
  return count;
}

function sentAttempts(asks: readonly GapAsk[]) {
  return asks
    .filter(({ state }) => state === "asking")
    .flatMap((ask) => ask.attempts.flatMap((attempt) => (attempt.state === "sent" ? { ...attempt, ask } : [])));
}
