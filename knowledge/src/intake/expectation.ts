import { AMOUNT, anyOf } from "@plenvaro/contracts/text";
import { isRecord } from "@quorvane-ai/kiv-util-values";

// What a customer is told while a colleague is asked for the answer.

const MOST_REPLY_CHARS = 400;

const BOUNDS = `硬性边界：
1. 用客户的语言（无法判断时用英文）。
2. 1-2 句，像人说话。
3. 只说接下来会怎么处理，不承诺退款、赔偿、换货或任何具体金额，也不写具体的几小时 / 几天（只说「随后」「确认完就」）。
4. 不要编造订单、物流、库存事实，也不要编造链接。
5. task 是给你的内部指令，绝不能出现在回复里。

只输出 JSON：{"reply": "对客回复"}`;

/** A promise, an amount, a deadline, a link, or the model's own instructions. */
const FORBIDDEN = anyOf(
  /退款|赔偿|补偿|换货|补发|\b(?:refund|compensat|reimburs|replacement)/,
  AMOUNT,
  /[\d一二两三四五六七八九十半]\s?个?(?:分钟|小时|工作日|天|周)|明天/,
  /\b(?:\d{1,4}|an|one|two|three|five|ten)[\s-]?(?:business\s|working\s)?(?:minutes?|hours?|days?|weeks?)\b|\btomorrow\b/,
  /https?:\/\/|\bwww\./,
  /\btask\b|内部指令/,
);

export function expectationSystemPrompt(waitingNote: string): string {
  return `${waitingNote}\n\n${BOUNDS}`;
}

/** Nothing for an answer that can't be read, or that must not go to a customer. */
export function parseExpectationReply(raw: string): string | undefined {
  const json = raw.trim().replace(/^```(?:json)?|```$/gi, "");
  const reply = replyIn(json)?.replace(/\s+/g, " ").trim();
  if (!reply || reply.length > MOST_REPLY_CHARS) return undefined;
  return FORBIDDEN.test(reply.normalize("NFKC")) ? undefined : reply;
}

function replyIn(json: string): string | undefined {
  const answer =
    parsedOrNothing(json) ?? parsedOrNothing(`{${/"reply"\s*:\s*"(?:[^"\\]|\\.)*"/.exec(json)?.[0] ?? ""}}`);
  return isRecord(answer) && typeof answer.reply === "string" ? answer.reply : undefined;
}

function parsedOrNothing(json: string): unknown {
  try {
    return JSON.parse(json);
  } catch {
    // Models break their JSON, and the caller has a fixed sentence to fall back on.
    return undefined;
  }
}
