/*
 * Tells whether approving a card merely acknowledges it and leaves a to-do, or is a real decision
 * with a stated reason. The lookup goes from the card's kind to a table entry and, where that
 * entry has forms, on to the payload's `form`. A kind that the table doesn't list counts as a
 * decision.
 */
import { isRecord } from "@quorvane-ai/kiv-util-values/guards";

/** Approving a notice leaves the person something to do. Any other card asks for a real decision, and says why. */
export type NoticeRow = { notice: true; todo: string } | { notice: false; reason: string };

export interface NoticeForms {
  forms: Readonly<Record<string, NoticeRow | ((payload: Record<string, unknown>) => NoticeRow)>>;
  other: NoticeRow;
}

export type NoticeTable = Readonly<Record<string, NoticeRow | NoticeForms>>;

const decision = (reason: string): NoticeRow => ({ notice: false, reason });

/** By card kind. A feature that brings a kind, or a form of one, adds its row. */
export const CARD_NOTICES: NoticeTable = {
  outbound_draft: decision("批准之后这份稿子会发出去"),
  staged_change: decision("批准之后这项改动会施行"),
  autonomy_promotion: decision("批准之后这一类卡不再问人"),
  computer_use: decision("批准之后 AI 会操作这台电脑"),
  terminal_command: decision("批准之后这条命令会在这台电脑上执行"),
  daily_plan: decision("批准之后计划会写进今天的待办"),
  instruction_rule: decision("批准之后这条规矩会写进职责"),
  message_rule: decision("批准之后这条消息规则会生效"),
  gmail_spam: decision("批准之后这封信会挪回收件箱"),
  official_plugin: decision("批准之后插件的安装状态会改变"),
  policy_change: decision("批准之后规则会改变"),
  scheduled_task: decision("批准之后任务会按时自己运行"),
  workflow_step: decision("批准之后流程会走到下一步"),
  setup: decision("批准之后填的设置会生效，等着的事接着做"),
  skill_promotion: decision("批准之后这项技能会给更多人用"),
  system_alert: { notice: true, todo: "按卡上说的查明原因并处理" },
  daily_report: decision("只是给人看的日报，没有要做的事"),
  digest: decision("只是给人看的汇总，没有要做的事"),
  seo_report: decision("只是给人看的报告，要做的事各有自己的卡"),
  review: decision("只是给人看的复盘，没有要做的事"),
  weekly_review: decision("只是给人看的周报，要做的事各有自己的卡"),
};

export function noticeRowOf(item: { kind: string; payload: unknown }, table = CARD_NOTICES): NoticeRow {
  // Own keys only: a kind such as "constructor" would otherwise find an inherited member of the
  // table object and pass for an entry.
  const entry = Object.hasOwn(table, item.kind) ? table[item.kind] : undefined;
  if (!entry) return decision("认不出的卡种");
  if (!("forms" in entry)) return entry;
  const payload = isRecord(item.payload) ? item.payload : {};
  const { form } = payload;
  // A `form` that is missing, no string or not listed gives no row, so `other` answers. A payload
  // that is no record ends there too.
  const row = typeof form === "string" && Object.hasOwn(entry.forms, form) ? entry.forms[form] : undefined;
  return typeof row === "function" ? row(payload) : (row ?? entry.other);
}
