/*
 * Turns raw form nodes into questions with cleaned texts, and decides which of them ask for a
 * secret. Both builders first need a valid id and give undefined without one. Text inputs then
 * pass the secret check, which can change their type, while choices need at least one usable
 * option.
 */
import { anyOf } from "../text/any-of.ts";
import { isFiniteNumber, listOf, normalizedTextOf, recordOf } from "../text/lenient.ts";
import { type ChoiceNode, GENUI_LIMITS, type InputNode, type Question, type SecretNode } from "./spec.ts";
import { definedOf, fieldId, flag, present, type RawNode, shownText, shownTitle } from "./values.ts";

export const QUESTION_TYPES: ReadonlySet<string> = new Set([
  "input",
  "textarea",
  "select",
  "radio",
  "checkbox",
  "ws-secret",
]);

/**
 * Tested on the output of wordsOf: "sortKey" arrives as "sort key" and matches, "monkey" doesn't.
 */
const SECRET_WORDS = anyOf(
  /pass ?(?:word|wd|code|phrase)|\b(?:pass|pwd|secrets?|token|credentials?|cookies?|otp|totp|2fa|cvv|cvc)\d?\b/,
  /\b(?:api|app|access|secret|private|signing|license|client|auth|bot|refresh) ?(?:key|secret|token)s?\b|\bkey$/,
  /\b(?:verification|security|auth|authorization|recovery|one time|sms|pin) code\b|^pin$|\bcard number\b/,
  /密码|密碼|口令|[密秘私]钥|密鑰|令牌|验证码|授权码|安全码|卡号/,
);

/** Whether a node is a secret field, or a text field whose id or label asks for a secret. */
export function asksForSecret({ type, id, label, inputType }: RawNode): boolean {
  if (type !== "input" && type !== "textarea") return type === "ws-secret";
  return inputType === "password" || [id, label].some((name) => SECRET_WORDS.test(wordsOf(name)));
}

export function inputOf(type: (InputNode | SecretNode)["type"], raw: RawNode): InputNode | SecretNode | undefined {
  const question = questionOf(raw);
  if (!question) return undefined;
  // The cleaned id and label override the raw ones, so the words tested are those shown. A secret
  // field drops any prefilled value.
  if (type === "ws-secret" || asksForSecret({ ...raw, ...question })) return { type: "ws-secret", ...question };
  return { type, ...question, ...present({ value: shownText(raw.value) }) };
}

export function choiceOf(type: ChoiceNode["type"], raw: RawNode): ChoiceNode | undefined {
  const question = questionOf(raw);
  // The cut comes before blanks and repeats go, so later options don't fill their places.
  const options = [...new Set(definedOf(listOf(raw.options).slice(0, GENUI_LIMITS.options).map(optionOf)))];
  return question && options.length > 0 ? { type, ...question, options } : undefined;
}

function questionOf(raw: RawNode): Question | undefined {
  const id = fieldId(raw.id);
  if (id === undefined) return undefined;
  const label = shownTitle(raw.label) ?? id;
  return { id, label, ...present({ placeholder: shownTitle(raw.placeholder), required: flag(raw.required) }) };
}

function optionOf(option: unknown): string | undefined {
  const { label, value } = recordOf(option);
  // An empty label still wins over the value, and the option is then dropped.
  const text = label ?? value ?? option;
  return isFiniteNumber(text) ? String(text) : shownTitle(text);
}

/** "apiKey", "api_key" and "API-Key" are the same words. */
function wordsOf(name: unknown): string {
  // Splitting camel case needs the capitals, so lowercasing comes last.
  return normalizedTextOf(name)
    .replace(/([a-z])([A-Z])/g, "$1 $2")
    .replace(/[_.\s-]+/g, " ")
    .toLowerCase();
}
