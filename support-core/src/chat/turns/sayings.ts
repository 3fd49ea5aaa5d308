/*
 * Gathers the sentences that the chat sends by itself into one object for the visitor's language.
 * The Chinese ones come mostly from the chat pack, while in English a single handoff reply from
 * the vertical's chat plan serves for three different occasions. Sentences that need an address or
 * a list of details are functions, to be called once those are known.
 */
import { getVerticalPack, type Vertical } from "../../packs/index.ts";
import type { Language } from "../language.ts";
import type { ChatPack } from "./chat-pack.ts";

/** What the chat says by itself. */
export interface ChatSayings {
  lang: Language;
  assist: string;
  money_handoff: string;
  held: string;
  email_follow_up: string;
  assist_reminder: string;
  email_received: (address: string) => string;
  /** Takes the labels of a plan's missing details. */
  collect_info: (missing: readonly string[]) => string;
}

export const CHAT_COLLECT_EMAIL_EN =
  "My colleague is still tied up. Could you leave your email address? We'll send you the answer there.";
export const CHAT_REMINDER_EN = "I'm still waiting for my colleague. Your question hasn't been forgotten.";

/** In Chinese for a Chinese visitor, and in English for any other. */
export function chatSayings({
  pack,
  lang,
  held_zh,
  vertical,
}: {
  pack: ChatPack;
  lang: Language;
  /** What a Chinese visitor hears when an answer is held back. */
  held_zh: string;
  /**
   * Read only for English, where the handoff reply is looked up by this and not by pack.key.
   */
  vertical?: Vertical;
}): ChatSayings {
  if (lang === "zh") {
    return {
      lang,
      assist: pack.assist_reply,
      money_handoff: pack.money_handoff_reply,
      held: held_zh,
      email_follow_up: pack.email_follow_up_reply,
      assist_reminder: pack.assist_reminder_reply,
      email_received: (address) => `收到，确认好了会发到 ${address}。`,
      // The replacement is a function so that "$&" in a label is put in as written and not read as
      // a pattern.
      collect_info: (missing) => pack.collect_info_template.replace("{items}", () => missing.join("、")),
    };
  }
  const handoff = getVerticalPack(vertical).chatPlan.handoffReplyEn;
  // The label itself is the key to its English form. One that the pack doesn't list is said
  // unchanged.
  const inEnglish = (label: string) => pack.missing_info.find((row) => row.label === label)?.label_en ?? label;
  return {
    lang,
    assist: handoff,
    money_handoff: handoff,
    held: handoff,
    email_follow_up: CHAT_COLLECT_EMAIL_EN,
    assist_reminder: CHAT_REMINDER_EN,
    email_received: (address) => `Got it — I'll send the answer to ${address} as soon as it's confirmed.`,
    collect_info(missing) {
      // Two items become "a, and b". An empty list joins to "", and the stock words then keep the
      // sentence whole.
      const items = missing.map(inEnglish).join(", and ") || "a few more details";
      return `Happy to help! To look into this I just need ${items}. Could you share that here?`;
    },
  };
}
