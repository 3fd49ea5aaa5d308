export type ReadKind = "read" | "partial" | "walled" | "unreadable" | "missing" | "failed";

/** "try_other_way": another tool may get what this one didn't. */
export type ReadStep = "done" | "try_other_way" | "wait_for_human" | "stop";

/** Stands before a verdict's sentence, so that an agent can't take a failure for content. */
export const READ_KIND_WORDS: Record<ReadKind, string> = {
  read: "读到了",
  partial: "没读全",
  walled: "被拦住了",
  unreadable: "没读到内容",
  missing: "没有这一页",
  failed: "没读成",
};

interface ReasonRow {
  kind: ReadKind;
  step: ReadStep;
  /** Without its full stop: the hit or the count may follow. */
  says: string;
}

/** A wall is for a person to pass. An agent never tries another way around one. */
const wall = (says: string): ReasonRow => ({ kind: "walled", step: "wait_for_human", says });
const unreadable = (says: string): ReasonRow => ({ kind: "unreadable", step: "try_other_way", says });

export const READ_REASONS = {
  content: { kind: "read", step: "done", says: "拿到了正文" },
  items: { kind: "read", step: "done", says: "拿到了列表里的条目" },
  rows: { kind: "read", step: "done", says: "拿到了表里的行" },
  empty_list: { kind: "read", step: "done", says: "这一块是空的（0 条）：照实说没有，不要编" },
  some_parts: { kind: "partial", step: "try_other_way", says: "只读到一部分，不要说读全了" },
  captcha: wall("网站要求过验证码"),
  robot_check: wall("网站在做人机检查"),
  login_wall: wall("这一页要登录才能看"),
  login_page: wall("打开的是登录页，不是要读的内容"),
  no_access: { kind: "walled", step: "stop", says: "现在的账号没有权限看这一页" },
  network_block: { kind: "walled", step: "stop", says: "网站拦下了这个网络的访问" },
  rate_limited: { kind: "walled", step: "stop", says: "读得太频繁，被网站限流了" },
  canvas_table: unreadable("这是画在画布上的在线表格，页面文字里没有单元格的内容"),
  canvas_doc: unreadable("这是画在画布上的在线文档，页面文字里没有正文"),
  loading: unreadable("页面还没加载完"),
  no_text: unreadable("页面上没有文字"),
  too_short: unreadable("页面上的字太少，不像正文"),
  not_found_page: { kind: "missing", step: "stop", says: "这一页不存在，或者已经删了" },
  unavailable: { kind: "failed", step: "try_other_way", says: "这条读取的路现在用不了" },
  failed: { kind: "failed", step: "try_other_way", says: "读的时候出错了" },
} as const satisfies Record<string, ReasonRow>;

export type ReadReason = keyof typeof READ_REASONS;

/** A reason that isn't known counts as "failed": nothing becomes a success by mistake. */
export function knownReason(reason: unknown): ReadReason {
  return typeof reason === "string" && Object.hasOwn(READ_REASONS, reason) ? (reason as ReadReason) : "failed";
}
