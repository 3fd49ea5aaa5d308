/*
 * Writes the text of a reminder about an unanswered mail, in the language of the recipient where a
 * template exists and in English otherwise. The subject loses its reply prefix, the display name
 * is reduced to something fit for a greeting, and the template turns both into paragraphs that are
 * joined by blank lines. When no usable name is left, each template greets without one.
 */
import { hasCjk } from "@plenvaro/contracts/text";
import type { MessageAddress } from "../message.ts";

export interface NudgeInput {
  /** Such as "de" or "zh-CN". */
  lang: string;
  subject: string;
  waiting_on?: Partial<MessageAddress>;
  /** The number of this reminder, from 1. */
  reminder: number;
}

type Template = (fill: { name: string | undefined; subject: string; again: boolean }) => string[];

/**
 * Takes off a single prefix, with an ASCII or a full-width colon: "Re: AW: Offer" becomes "AW:
 * Offer".
 */
const REPLY_PREFIX = /^\s*(?:re|aw|sv|回复|答复)\s*[:：]\s*/i;
const TITLE = /^(?:mr|mrs|ms|miss|dr|prof|herr|frau|mme|sr|sra)\.?$/i;
/**
 * The Chinese words stand outside the \b group, since \b sees no word boundary between Chinese
 * characters.
 */
const NO_PERSON =
  /\b(?:team|support|sales|service|info|admin|office|shop|store|inc|ltd|llc|gmbh)\b|公司|客服|团队|旗舰店/i;

const english: Template = ({ name, subject, again }) => [
  `Hi${blankBefore(name)},`,
  again
    ? `I wanted to check in once more about "${subject}". If now isn't a good time, just let me know.`
    : `I'm following up on my earlier message about "${subject}". Have you had a chance to look at it?`,
  "Thank you!",
];

/** By language, as paragraphs. They promise nothing, so that they fit whatever was asked. */
const TEMPLATES = new Map<string, Template>([
  ["en", english],
  [
    "zh",
    ({ name = "", subject, again }) => [
      `${name}您好，`,
      again
        ? `关于「${subject}」，想再跟您确认一次。如果眼下不方便，告诉我一声就好。`
        : `想跟进一下之前关于「${subject}」的邮件，不知您是否有空看过？`,
      "谢谢！",
    ],
  ],
  [
    "ja",
    ({ name, subject, again }) => [
      name ? `${name}様` : "ご担当者様",
      `${again ? "たびたび失礼いたします。" : ""}先日お送りした「${subject}」の件、ご確認いただけましたでしょうか。`,
      "よろしくお願いいたします。",
    ],
  ],
  [
    "de",
    ({ name, subject, again }) => [
      `Hallo${blankBefore(name)},`,
      `ich möchte ${again ? "noch einmal" : "kurz"} wegen „${subject}“ nachfragen. Hatten Sie schon Gelegenheit, sich das anzusehen?`,
      "Vielen Dank!",
    ],
  ],
  [
    "fr",
    ({ name, subject, again }) => [
      `Bonjour${blankBefore(name)},`,
      `Je reviens ${again ? "une nouvelle fois " : ""}vers vous au sujet de « ${subject} ». Avez-vous pu en prendre connaissance ?`,
      "Merci !",
    ],
  ],
  [
    "es",
    ({ name, subject, again }) => [
      `Hola${name ? `, ${name}` : ""}:`,
      `Le escribo ${again ? "de nuevo " : ""}en relación con «${subject}». ¿Ha tenido ocasión de revisarlo?`,
      "¡Gracias!",
    ],
  ],
]);

export function nudgeTemplate({ lang, subject, waiting_on, reminder }: NudgeInput): string {
  // "zh-CN" and "zh_TW" both give "zh". The name rules get this language even if the text falls
  // back to English.
  const language = lang.toLowerCase().split(/[-_]/)[0] ?? "";
  const template = TEMPLATES.get(language) ?? english;
  return template({
    name: givenName(waiting_on?.name ?? "", language),
    subject: subject.replace(REPLY_PREFIX, "").trim() || "—",
    again: reminder >= 2,
  }).join("\n\n");
}

/** What to call somebody, from the display name of their address. No name is better than a wrong one. */
export function givenName(displayName: string, language: string): string | undefined {
  const name = displayName.replaceAll('"', "").trim();
  if (name.includes("@") || NO_PERSON.test(name)) return undefined;
  // A CJK name is used whole, and only in a Chinese or Japanese mail. More than five characters
  // are taken for something other than a person's name.
  if (hasCjk(name)) return (language === "zh" || language === "ja") && name.length <= 5 ? name : undefined;
  // "Weber, Anna" is read from after the comma, giving "Anna". Without a comma indexOf gives -1,
  // so the slice starts at 0 and keeps everything.
  const words = name
    .slice(name.indexOf(",") + 1)
    .trim()
    .split(/\s+/);
  // After a title a single word is the family name.
  const given = TITLE.test(words[0] ?? "") ? (words.length > 2 ? words[1] : undefined) : words[0];
  // Needs at least two characters, the first a letter, so the initial "J." and an empty name both
  // give undefined.
  return given && /^\p{L}[\p{L}'’-]+$/u.test(given) ? given : undefined;
}

function blankBefore(name: string | undefined): string {
  return name ? ` ${name}` : "";
}
