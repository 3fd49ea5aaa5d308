/*
 * Decides which buttons an approval offers and what they say. `actionsOf` picks the actions from
 * the item's state and kind, and its result can be passed to `labelsFor` and `formLabels`. Both go
 * through `byAction`, so a text appears only for an offered action. `labelsFor` fills gaps from
 * the defaults, while `formLabels` returns just the texts that a form replaces, to be laid over
 * the others.
 */
import { type ApprovalItem, isOpenApproval } from "@plenvaro/contracts";
import { tableOf } from "../fields.ts";

/** "instruct" covers both giving guidance and asking for more material. */
export type CardAction = "approve" | "reject" | "instruct" | "snooze" | "open";
export type ActionLabels = Partial<Record<CardAction, string>>;

/**
 * An item that is no longer open can be looked at but not decided.
 */
const READ_ONLY_ACTIONS: readonly CardAction[] = ["open"];
const FULL: readonly CardAction[] = ["approve", "reject", "instruct", "snooze", "open"];
const NO_INSTRUCT: readonly CardAction[] = ["approve", "reject", "snooze", "open"];

/** An agent made these, and can make them again. */
const REWORKABLE_KINDS = new Set(["outbound_draft", "staged_change"]);

/**
 * Typed as a full Record, so a new CardAction doesn't compile until it has a default text here.
 */
const DEFAULT_LABELS: Record<CardAction, string> = {
  approve: "批准",
  reject: "驳回",
  instruct: "修改",
  snooze: "稍后",
  open: "打开",
};

/**
 * One object shared by the report kinds below, so an edit here changes the buttons of them all.
 */
const READ: ActionLabels = { approve: "看过了", reject: "不用看" };

/**
 * Entries may be partial: an action that is left out takes its text from DEFAULT_LABELS. A kind
 * without an entry gets the defaults throughout.
 */
const LABELS = tableOf<ActionLabels>({
  outbound_draft: { approve: "发送", reject: "不发" },
  policy_change: { approve: "确认修改", reject: "不改" },
  instruction_rule: { approve: "记成规矩", reject: "只这一次" },
  autonomy_promotion: { approve: "以后自动做", reject: "继续问我" },
  skill_promotion: { approve: "推广", reject: "不推广" },
  skill_lesson: { approve: "记下", reject: "不记" },
  knowledge_update: { approve: "记进知识库", reject: "不记" },
  knowledge_mapping: { approve: "就这样导入", reject: "不导入" },
  knowledge_batch: { approve: "生效", reject: "都不要" },
  knowledge_conflict: { approve: "就按这个", reject: "新的都不要" },
  knowledge_recheck: { approve: "就这么办", reject: "先不管" },
  knowledge_question: { approve: "就这么答", reject: "不答" },
  knowledge_toggle: { approve: "同意", reject: "不同意" },
  content_update: { approve: "更新", reject: "先不更新" },
  content_conflict: { approve: "就这么办", reject: "先不管" },
  content_digest: { approve: "就这么办", reject: "这次跳过" },
  official_plugin: { approve: "同意", reject: "不同意" },
  setup: { approve: "填好了", reject: "先不填" },
  computer_use: { approve: "允许", reject: "不允许" },
  terminal_command: { approve: "允许", reject: "不允许" },
  scheduled_task: { approve: "启用", reject: "不启用" },
  workflow_step: { approve: "继续", reject: "到此为止" },
  daily_plan: { approve: "就这么排", reject: "我自己排" },
  message_rule: { approve: "就这么办", reject: "不用" },
  gmail_spam: { approve: "确认", reject: "是垃圾邮件" },
  route_choice: { approve: "就走这个", reject: "都不是" },
  claim: { approve: "同意", reject: "不同意" },
  work_handoff: { approve: "接下", reject: "不接" },
  membership_request: { approve: "同意加入", reject: "拒绝" },
  workspace_join: { approve: "同意并入", reject: "拒绝" },
  peer_offer: { approve: "接受", reject: "不接受" },
  org_duplicate: { approve: "是同一个，合并", reject: "不是同一个" },
  offboarding: { approve: "迁过去", reject: "不迁" },
  company_mode_notice: { approve: "确认", reject: "忽略" },
  outbox_unresolved: { approve: "就这么办", reject: "先不管" },
  sender_mismatch: { approve: "就这么办", reject: "先不管" },
  system_alert: { approve: "去处理", reject: "忽略" },
  digest: READ,
  daily_report: READ,
  review: READ,
  weekly_review: READ,
  seo_report: READ,
});

/** By kind and form. */
const FORM_LABELS = tableOf<ActionLabels>({
  "policy_change/local_folder_access": { approve: "确认", reject: "不允许" },
  "scheduled_task/patrol_paused": { approve: "恢复", reject: "先不恢复" },
});

export function actionsOf(item: Pick<ApprovalItem, "kind" | "state">): readonly CardAction[] {
  // The state is checked before the kind, so a closed draft doesn't get "instruct" back through
  // REWORKABLE_KINDS.
  if (!isOpenApproval(item)) return READ_ONLY_ACTIONS;
  return REWORKABLE_KINDS.has(item.kind) ? FULL : NO_INSTRUCT;
}

export function labelsFor(kind: string, actions: readonly CardAction[]): ActionLabels {
  const own = LABELS.get(kind);
  // For "outbound_draft" with the actions in FULL this gives 发送 and 不发 from the table, then 修改, 稍后
  // and 打开 from the defaults.
  return byAction(actions, (action) => own?.[action] ?? DEFAULT_LABELS[action]);
}

/** The button texts that a form has in place of its kind's. */
export function formLabels(kind: string, form: string | undefined, actions: readonly CardAction[]): ActionLabels {
  const own = form === undefined ? undefined : FORM_LABELS.get(`${kind}/${form}`);
  // No defaults here: "scheduled_task" with the form "patrol_paused" gives texts for approve and
  // reject alone. Filling in the rest would overwrite the kind's own texts when the two are
  // merged.
  return own ? byAction(actions, (action) => own[action]) : {};
}

export function byAction(
  actions: readonly CardAction[],
  textOf: (action: CardAction) => string | undefined,
): ActionLabels {
  const texts: ActionLabels = {};
  for (const action of actions) {
    const text = textOf(action);
    // The key is left out rather than set to undefined, since a spread would copy an undefined
    // over an existing text.
    if (text !== undefined) texts[action] = text;
  }
  return texts;
}
