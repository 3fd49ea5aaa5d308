import type { AutoMemoryOutcome, SkipReason } from "@plenvaro/knowledge";

const WHY_NOT: Partial<Record<SkipReason, string>> = {
  too_short: "太短了，看不出要记什么",
  too_long: "太长了，请精简成一两句，或者到记忆里手写",
  sandbox_leak: "像是演练里的内容",
  secret: "里面像是有密码或密钥",
  sensitive: "里面有敏感的个人信息",
  quoted: "像是贴进来的文字里的话；是你要记的，请单独说一句",
  too_many: "一次说得太多，请分几次说",
  layer_byte_limit: "这一层的记忆满了，请先清理旧条目",
};

/**
 * What a person is told after a run. The agent says "记住了" before anything is stored, so an ask that wasn't kept has
 * to be said; without its text, which may be the secret that kept it out.
 */
export function outcomeLines({ written, skipped }: AutoMemoryOutcome): string[] {
  const refusals = skipped.flatMap(({ asked, reason }) => (asked && WHY_NOT[reason]) || []);
  return [
    ...written.map(({ status, body }) => `${status === "pending" ? "想改一条记忆，等你确认" : "记下了"}：${body}`),
    ...[...new Set(refusals)].map((why) => `有没记下的：${why}`),
  ];
}
