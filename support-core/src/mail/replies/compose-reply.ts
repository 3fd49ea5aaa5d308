import { hasCjk } from "@plenvaro/contracts/text";
import { detectLanguage } from "../../chat/language.ts";

const LONGEST_NAME = 24;
const TITLE = /^(?:mr|mrs|ms|miss|dr|prof|herr|frau|mme|m|mlle|sr|sra|sig|dott)\.?$/i;
/** Mailboxes, devices and roles that stand where a name should. */
const NO_NAME =
  /^(?:info|sales|support|admin|office|hello|hi|contact|team|service|customer|client|user|guest|me|mail|email|noreply|no-reply|iphone|ipad|android|the|shop|store|amazon|paypal|客户|用户|客服|买家)$/i;

export interface ReplyParts {
  /** The customer's own words, whose script the reply follows. A quote in them would decide it too. */
  question: string;
  from_display?: string | undefined;
  answer: string;
  signature?: string | undefined;
}

const NO_WORDS_OF_A_NAME = /[@\d/:]|\w\.\w/;

/** An answer with its greeting and its sign-off. */
export function composeEmailReply({ question, from_display, answer, signature = "" }: ReplyParts): string {
  const name = greetingName(from_display);
  const signed = signature.trim();
  // Japanese has Chinese characters too.
  if (detectLanguage(question) === "zh") {
    return [name ? `${name}，您好：` : "您好：", answer.trim(), signed || "客服团队"].join("\n\n");
  }
  const ending = signed !== "" && !hasCjk(signed) ? signed : "Customer Support";
  return [name ? `Hi ${name},` : "Hi,", answer.trim(), `Best regards,\n${ending}`].join("\n\n");
}

/** "Ann Lee", "Lee, Ann" and "Dr. Ann Lee" are greeted as "Ann". The name comes from outside, so only letters pass. */
function greetingName(display = ""): string | undefined {
  const plain = display
    .normalize("NFKC")
    .replace(/\(.{0,80}?\)|["“”]/g, " ")
    .trim();
  const [surname = "", given = ""] = plain.split(",", 2);
  const words = (given.trim() || surname).split(/\s+/).filter((word) => !TITLE.test(word));
  const name = hasCjk(plain) ? words.join("") : (words[0] ?? "");
  const isName =
    !NO_WORDS_OF_A_NAME.test(plain) &&
    /^\p{L}[\p{L}\p{M}'’-]*$/u.test(name) &&
    name.length >= 2 &&
    name.length <= LONGEST_NAME;
  if (!isName || NO_NAME.test(name)) return undefined;
  const isShouted = name === name.toUpperCase() || name === name.toLowerCase();
  return isShouted ? name.charAt(0).toUpperCase() + name.slice(1).toLowerCase() : name;
}
