export interface AutoReplyCase {
  /** The mailbox's switch "有把握就直接回". */
  enabled: boolean;
  /** In place of the usual ones. */
  excluded_sub_channels?: readonly string[];
  sub_channel?: string | undefined;
  injection_suspected?: boolean;
  /** The mailbox's switch "只看不动". */
  shadow_mode?: boolean;
  has_recipient: boolean;
  /** What the judgment would do with the mail: "auto_reply", "boundary_question", "handoff" or "pending_review". */
  inbound_action: string;
}

export interface AutoReplyRefusal {
  kind: "off" | "excluded_channel" | "injection_suspected" | "shadow_mode" | "no_recipient" | "not_autonomous";
  /** For the people who decide the reply instead. */
  reason: string;
}

/** Marketplaces punish the seller's account for a wrong answer. */
const EMAIL_AUTO_REPLY_EXCLUDED_SUB_CHANNELS: readonly string[] = ["amazon"];

const SUB_CHANNEL_REASONS = new Map([["amazon", "Amazon 买家消息先不直接回（平台管得严，回错了伤账号）"]]);
const ACTION_REASONS = new Map([
  ["boundary_question", "有一条业务口径还没定，先问你"],
  ["handoff", "这封要人来处理"],
]);

/** Why a mail may not be answered without a person. Nothing when it may. */
export function emailAutoReplyGate(mail: AutoReplyCase): AutoReplyRefusal | undefined {
  const { excluded_sub_channels = EMAIL_AUTO_REPLY_EXCLUDED_SUB_CHANNELS, sub_channel, inbound_action } = mail;
  if (!mail.enabled) return { kind: "off", reason: "这只邮箱关了「有把握就直接回」" };
  if (sub_channel !== undefined && excluded_sub_channels.includes(sub_channel)) {
    const reason = SUB_CHANNEL_REASONS.get(sub_channel) ?? `「${sub_channel}」这一路先不直接回`;
    return { kind: "excluded_channel", reason };
  }
  if (mail.injection_suspected) {
    return { kind: "injection_suspected", reason: "这封信里像是藏了给 AI 的指令，不直接回，先给你看" };
  }
  if (mail.shadow_mode) return { kind: "shadow_mode", reason: "这只邮箱开着「只看不动」，AI 不直接发信" };
  if (!mail.has_recipient) return { kind: "no_recipient", reason: "收件人还没认出来，不替你发" };
  if (inbound_action === "auto_reply") return undefined;
  const reason = ACTION_REASONS.get(inbound_action) ?? "这封要你确认（三道自主门没放行）";
  return { kind: "not_autonomous", reason };
}
