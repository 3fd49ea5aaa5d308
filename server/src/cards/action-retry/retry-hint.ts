import { anyOf, cutText, EXTERNAL_FENCE } from "@plenvaro/contracts/text";
import type { RetryTracker } from "../../runs/request/retry-tail.ts";

const ERROR_CHARS = 180;
const SECTION_ORDER = 900;
const TRY_AGAIN = anyOf(/[再重][试发来跑做]|继续|接着|还是不行|没发出/, /\b(?:retry|again|continue|resend)\b/i);

/** What a run is told about an action that has failed in its matter. */
export const retryHints: Omit<RetryTracker, "getActiveRetryForScope"> = {
  // Where send was pressed, every run has to know: it might post the same thing twice.
  shouldInjectRetryTailHint: ({ evidence, consecutive_failures }, brief) =>
    evidence.clicked === true || consecutive_failures > 1 || TRY_AGAIN.test(brief),

  rindleRetryBriefHint(facts) {
    const { tool, target, attempts, failure_code, error_message, clicked, suggested_action_zh, fail_shot_path } = facts;
    const lines = [
      `## rindle 条件自诊重试提示（连续第 ${attempts} 次同一目标：${tool}${target ? ` / ${inLine(target)}` : ""}）`,
      `- 上一次失败码：${inLine(failure_code)}${error_message ? `（${cutText(inLine(error_message), ERROR_CHARS)}）` : ""}`,
      "- 严禁用相同脚本、选择器或参数原样硬重跑：请先改定位方式、补齐表单/标签前提，或改用更稳的路径。",
      clicked && "- 高危防重发：上一轮已点击发送，重试前必先只读核对页面是否已发出，禁止直接再点一次提交！",
      "- 若遇到登录墙或风控验证码，立即 `task.handOff()` 交给用户处理，绝不绕过；目标已删除/锁定则直接停下并如实汇报。",
      suggested_action_zh && `- 推荐下一步：${inLine(suggested_action_zh)}`,
      fail_shot_path && `- 失败截图路径：${fail_shot_path}`,
    ];
    return lines.filter(Boolean).join("\n");
  },

  buildConditionalRetryTailSection: (_record, text) => ({
    id: "retry_hint",
    name: "重试提示",
    order: SECTION_ORDER,
    text,
    tail: true,
  }),
};

/** A page's words must not begin a line of the prompt. */
function inLine(text: string): string {
  return EXTERNAL_FENCE.sanitizeText(text).replace(/\s+/g, " ");
}
