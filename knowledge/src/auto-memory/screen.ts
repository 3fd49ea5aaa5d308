import { looksLikeSecretValue, maskSensitive } from "@plenvaro/contracts";
import { cutCharacters } from "@plenvaro/contracts/text";
import { AUTO_MEMORY_MAX_CHARS, AUTO_MEMORY_MIN_CHARS, characterCount, cleanText } from "./wording.ts";

export type ScreenReason = "too_short" | "too_long" | "sandbox_leak" | "secret" | "sensitive" | "one_off";

export type ScreenResult = { ok: true; text: string } | { ok: false; reason: ScreenReason };

/** The made-up customers of a practice run, and the marks of the fence around outside text. */
const SANDBOX_MEMORY_LEAK =
  /沙盒|沙箱|演练|模拟(?:客户|红人|订单|数据)|\bsandbox\b|\bsbx[_-]|<\/?external_data|<\/?remember\b/i;
const SENSITIVE =
  /(?<!\d)\d{17}[\dX](?!\d)|\b\d{3}-\d{2}-\d{4}\b|(?:身份证|护照|银行卡|信用卡|社保)号?码?\s?[:：是为]?\s?[A-Z]?\d{6}|病历|确诊|怀孕|性取向|宗教信仰|\b(?:diagnosed with|passport (?:no|number))\b/i;
const ONE_OFF =
  /这一?次|本次|这回|这一?[封单]|今天|今晚|明天|昨天|刚才|暂时|临时|\b(?:this time|this once|just once|today|tonight|tomorrow|yesterday|for now)\b/i;

/** Whether a text may be stored, and in which form. */
export function screenMemoryText(candidate: string, { asked = false }: { asked?: boolean } = {}): ScreenResult {
  const text = cleanText(candidate);
  const reason = objectionTo(text, asked);
  return reason === undefined ? { ok: true, text } : { ok: false, reason };
}

/** Words something that was seen once, so that a later run doesn't take it for a rule. */
export function datedObservation(text: string, day: string): string {
  const monthAndDay = /^\d{4}-(\d{2}-\d{2})/.exec(day)?.[1];
  const head = `${monthAndDay === undefined ? "有一次" : `${monthAndDay} 那次`}出现过：`;
  const tail = "（只见过这一次，不当规律）";
  const room = AUTO_MEMORY_MAX_CHARS - characterCount(head + tail);
  return head + (characterCount(text) > room ? `${cutCharacters(text, room - 1)}…` : text) + tail;
}

function objectionTo(text: string, asked: boolean): ScreenReason | undefined {
  const length = characterCount(text);
  if (length < AUTO_MEMORY_MIN_CHARS) return "too_short";
  if (length > AUTO_MEMORY_MAX_CHARS) return "too_long";
  if (SANDBOX_MEMORY_LEAK.test(text)) return "sandbox_leak";
  if (looksLikeSecretValue(text)) return "secret";
  if (SENSITIVE.test(text) || maskSensitive(text).rules.length > 0) return "sensitive";
  return !asked && ONE_OFF.test(text) ? "one_off" : undefined;
}
