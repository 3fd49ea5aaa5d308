/*
 * Explains to the reader of the rules what each backquoted name in them, such as `knowledge`,
 * refers to. There is one list for each kind of text, since the same name can point to different
 * places. A caller joins one of these with the common terms and an attachment term, and `legend`
 * prints them under a title.
 */
import type { SkippedRule } from "./materials.ts";

/** A name that the rules mention, and where the reader finds it. */
export interface Term {
  field: string;
  means: string;
}

export const EMAIL_RUN_TERMS: readonly Term[] = [
  { field: "customer_message", means: "这件事里客户最近的来信" },
  { field: "knowledge", means: "给你的品牌事实，和查知识的工具返回的内容" },
];

export const EMAIL_AUTO_TERMS: readonly Term[] = [
  { field: "customer_message", means: "这次给你的来信" },
  { field: "knowledge", means: "「材料：」下面带编号的条目" },
];

export const CHAT_RUN_TERMS: readonly Term[] = [
  { field: "knowledge", means: "给你的品牌事实，和查知识的工具返回的内容" },
];

export const CHAT_TERMS: readonly Term[] = [{ field: "knowledge", means: "「材料：」下面带编号的条目" }];

export const COMMON_TERMS: readonly Term[] = [
  { field: "confirmed_boundaries", means: "「商户已确认的业务边界」那一段；没有那一段，就是一条都还没定" },
  { field: "order_context", means: "查订单的结果；没有查过就是没有" },
  { field: "lookup_status", means: "`order_context` 里写明查到没有的那一项" },
];

const ATTACHMENT_READ: Term = {
  field: "attachment_context",
  means: "给你的材料里以「附件」开头的段落；没有这样的段落，就是没附东西。写着读不出文字的，你没有看到里面的内容",
};

const NO_ATTACHMENT_READ: Term = {
  field: "attachment_context",
  means: "没有。客户附的照片和文件你看不到，不描述，也不说看过；要紧就请他用文字说明，或者交给同事看",
};

/**
 * One skipped rule that needs attachments is enough to say that none can be seen. An empty list
 * gives the other wording.
 */
export function attachmentTerm(skipped: readonly SkippedRule[]): Term {
  return skipped.some(({ needs }) => needs === "attachment_context") ? NO_ATTACHMENT_READ : ATTACHMENT_READ;
}

export function legend(title: string, terms: readonly Term[]): string {
  return [title, ...terms.map(({ field, means }) => `- \`${field}\`：${means}`)].join("\n");
}
