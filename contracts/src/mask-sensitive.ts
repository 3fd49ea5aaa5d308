import { SECRET_PATTERNS } from "./secret-patterns.ts";

/** What `maskSensitive` finds, in the order in which it reports. */
export const SENSITIVE_KINDS = ["card", "cvv", "otp", "password"] as const;

export type SensitiveKind = (typeof SENSITIVE_KINDS)[number];

export interface MaskResult<Rule extends string = SensitiveKind> {
  text: string;
  rules: Rule[];
}

// The longest form stands first: the last group of some cards would otherwise stay, and read as a code.
// No card begins with 20, but a year before a card does, and would hide it.
const CARD_CANDIDATES = [
  /(?<!\d|\d\.)[46]\d{3}(?:[ \xa0-]?\d{4}){3}[ \xa0-]?\d{1,3}(?!\d)/g,
  /(?<!\d|\d\.)(?!20)[2-6]\d{3}(?:[ \xa0-]?\d{4}){3}(?!\d)/g,
  /(?<!\d|\d\.)3[47]\d{2}[ \xa0-]?\d{6}[ \xa0-]?\d{5}(?!\d)/g,
  /(?<!\d|\d\.)3[0689]\d{2}[ \xa0-]?\d{6}[ \xa0-]?\d{4}(?!\d)/g,
];
const LABEL_LENGTH = 24;
const NUMBER_LABEL = String.raw`(?:\s*(?:no|nr|number|id|编号|号码|号))?\s*(?:is|是|为)?[\s.:#：]*$`;
const ORDER_LABEL = new RegExp(`(?:order|invoice|tracking|shipment|订单|运单|快递|物流|流水|发票)${NUMBER_LABEL}`, "i");
const PHONE_LABEL = new RegExp(`(?:phone|\\btel|mobile|cell|fax|whatsapp|电话|手机|传真)${NUMBER_LABEL}`, "i");

// Each blank can be matched in one way only: a long run of them would otherwise take minutes.
const IS = String.raw`\s*(?:(?:is|是|为)\s*)?(?:[:：=]\s*)?`;
// A mark that an earlier pass left is no value.
const PASSWORD = String.raw`(?!["']?\[redacted:)[\x21-\x7e]+`;
const QUOTED_PASSWORD = String.raw`(?!\[redacted:)(?:\\.|(?!\2)[^\\\n]){1,256}(?=\2)`;
// It can end a longer name, as in DB_PASSWORD.
const PASSWORD_LABEL = String.raw`(?:password|passwd|(?<![a-z])pwd|密码|口令)`;
const LABELLED: [kind: SensitiveKind, pattern: RegExp][] = [
  [
    "cvv",
    new RegExp(String.raw`((?:\b(?:(?:cvv2?|cvc2?|csc)(?:[ -]code)?|security code)|安全码)${IS})\d{3,4}(?!\d)`, "gi"),
  ],
  [
    "otp",
    new RegExp(
      String.raw`((?:\b(?:otp|(?:verification|one[- ]time|login|security) (?:code|password|passcode))|验证码|校验码|动态码)${IS})(?:[A-Z]-)?\d{4,8}(?!\d)`,
      "gi",
    ),
  ],
  ["password", new RegExp(String.raw`(${PASSWORD_LABEL}["']?\s*[:：=]\s*(["']))${QUOTED_PASSWORD}`, "gi")],
  ["password", new RegExp(String.raw`(${PASSWORD_LABEL}\s*[:：=]\s*)${PASSWORD}`, "gi")],
  [
    "password",
    new RegExp(
      String.raw`((?:\b(?:password|passwd)\s+is(?:\s*[:：]\s*|\s+)(?!(?:not|wrong|incorrect|invalid|required|missing|expired|too)\b)|(?:密码|口令)\s*[是为]\s*))${PASSWORD}`,
      "gi",
    ),
  ],
];

/** Whether the digits carry a card number's checksum. */
export function luhnValid(digits: string): boolean {
  if (!/^\d{13,19}$/.test(digits)) return false;
  let sum = 0;
  for (let place = 1; place <= digits.length; place += 1) {
    const value = Number(digits.at(-place)) * (place % 2 === 0 ? 2 : 1);
    sum += value > 9 ? value - 9 : value;
  }
  return sum % 10 === 0;
}

/** Masks payment cards, their codes, one-time codes and passwords. Order and phone numbers stay. */
export function maskSensitive(text: string): MaskResult {
  const found = new Set<SensitiveKind>();
  const mark = (kind: SensitiveKind): string => {
    found.add(kind);
    return `[redacted:${kind}]`;
  };
  let masked = text;
  for (const candidate of CARD_CANDIDATES) {
    masked = masked.replace(candidate, (match: string, offset: number, input: string) => {
      const before = input.slice(Math.max(0, offset - LABEL_LENGTH), offset);
      const isCard = luhnValid(match.replace(/\D/g, "")) && !ORDER_LABEL.test(before) && !PHONE_LABEL.test(before);
      return isCard ? mark("card") : match;
    });
  }
  for (const [kind, pattern] of LABELLED) {
    masked = masked.replace(pattern, (_match, label: string) => label + mark(kind));
  }
  return { text: masked, rules: SENSITIVE_KINDS.filter((kind) => found.has(kind)) };
}

/** Replaces what is a secret by its own form with a marker that names its rule. */
export function scrubSecrets(text: string): MaskResult<string> {
  const rules: string[] = [];
  let scrubbed = text;
  for (const { rule, pattern } of SECRET_PATTERNS) {
    const next = scrubbed.replace(pattern, `[redacted:${rule}]`);
    if (next !== scrubbed) rules.push(rule);
    scrubbed = next;
  }
  return { text: scrubbed, rules };
}

/** Takes secrets and sensitive values out of outside text before a model sees it. */
export function scrubInbound(text: string): MaskResult<string> {
  const scrubbed = scrubSecrets(text);
  const masked = maskSensitive(scrubbed.text);
  return { text: masked.text, rules: [...scrubbed.rules, ...masked.rules] };
}
