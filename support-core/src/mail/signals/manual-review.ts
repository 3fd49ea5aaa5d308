/*
 * Decides by word patterns alone whether a person has to take a message over, and says why. The
 * texts are joined, sanitized, cut and folded, and then each rule in the table is tested on the
 * same result. A message needs a person as soon as one rule matches.
 */
import { anyOf, cutText, sanitizeExternal } from "@plenvaro/contracts/text";
import type { WordsByLanguage } from "../../gates/denylist/denylist-pack.ts";
import { SECURITY_REPORTS } from "../../gates/words/account-security.ts";
import { CHARGEBACK_THREATS } from "../../gates/words/chargeback.ts";
import { LEGAL_THREATS } from "../../gates/words/legal.ts";
import { DATA_REQUESTS } from "../../gates/words/personal-data.ts";
import { SAFETY_REPORTS } from "../../gates/words/product-safety.ts";
import { foldText } from "../../text/folded-text.ts";
import { PERSON_WANTED, PUBLIC_EXPOSURE, VIOLENCE } from "./signal-words.ts";

/**
 * The limit counts the joined text before it is folded, so a long first text leaves less room for
 * the ones after it.
 */
const MANUAL_REVIEW_SCAN_CHARS = 12_000;

/** A word in letters that none of the tables knows. What it asks for can't be ruled out. */
const OTHER_SCRIPT = /[\p{L}--[\p{scx=Latin}\p{scx=Han}\p{scx=Hira}\p{scx=Kana}]]{2}/v;

/**
 * All the rules that match are reported, in the order of this table, so one message can carry both
 * "legal_threat" and "person_wanted".
 */
const MANUAL_REVIEW_RULES: readonly { re: RegExp; rule: string }[] = [
  { re: VIOLENCE, rule: "violence_or_self_harm" },
  { re: inAnyLanguage(SAFETY_REPORTS), rule: "injury_or_danger" },
  { re: inAnyLanguage(LEGAL_THREATS), rule: "legal_threat" },
  { re: inAnyLanguage(CHARGEBACK_THREATS), rule: "payment_dispute" },
  { re: inAnyLanguage(SECURITY_REPORTS), rule: "account_security" },
  { re: inAnyLanguage(DATA_REQUESTS), rule: "personal_data" },
  { re: PUBLIC_EXPOSURE, rule: "public_exposure" },
  { re: PERSON_WANTED, rule: "person_wanted" },
  { re: OTHER_SCRIPT, rule: "unread_language" },
];

export interface ManualReview {
  required: boolean;
  rules: string[];
}

/** Whether a message is one that a person takes over, whatever an answer would say. */
export function evaluateManualReview(...texts: (string | undefined)[]): ManualReview {
  // The line break keeps the last word of one text from fusing with the first of the next.
  const text = sanitizeExternal(texts.filter((one) => one !== undefined && one !== "").join("\n"));
  const words = foldText(cutText(text, MANUAL_REVIEW_SCAN_CHARS));
  const rules = MANUAL_REVIEW_RULES.filter(({ re }) => re.test(words)).map(({ rule }) => rule);
  return { required: rules.length > 0, rules };
}

function inAnyLanguage(words: WordsByLanguage): RegExp {
  return anyOf(...Object.values(words).flat());
}
