import { type ClassifierRule, getVerticalPack, type Vertical, type VerticalPack } from "../../packs/index.ts";

/** What the site chat needs of a vertical. */
export interface ChatPack {
  key: Vertical;
  /** In order. The last one is the fallback. */
  classifier_rules: readonly ClassifierRule[];
  /** Said when a person is asked to help. */
  assist_reply: string;
  /** Said when money is involved and a person takes over. */
  money_handoff_reply: string;
  /** Said when the chat goes on by mail. */
  email_follow_up_reply: string;
  /** Said to a visitor who still waits for a person. */
  assist_reminder_reply: string;
  /** "{items}" stands for what is still missing. */
  collect_info_template: string;
  missing_info: readonly { label: string; label_en: string }[];
}

export function chatPackOf({ key, intents, chatPlan }: VerticalPack): ChatPack {
  return {
    key,
    classifier_rules: intents.classifierRules,
    assist_reply: "这个问题我请同事来看一下，稍等一会儿，别关窗口。",
    money_handoff_reply: "涉及退款和费用的事由同事来处理，我已经把情况转过去了。",
    email_follow_up_reply: "同事这会儿还没空下来。留个邮箱吧，确认好了发信告诉您。",
    assist_reminder_reply: "还在等同事回话，您的问题没有漏掉。",
    collect_info_template: "可以的。我还需要{items}，方便在这里告诉我吗？",
    missing_info: chatPlan.missingInfo,
  };
}

export const DEFAULT_CHAT_PACK: ChatPack = chatPackOf(getVerticalPack());
