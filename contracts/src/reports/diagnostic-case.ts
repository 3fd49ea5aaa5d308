import { cutText } from "../text/cut-text.ts";
import { recordOf, recordsOf, singleSpaced, textOf, textsOf } from "../text/lenient.ts";

const ROWS_MAX = 40;
const VALUE_MAX = 480;

/** The optional members of a case, each with the label of its row, in the order of the rows. */
const DETAIL_LABELS = {
  position_id: "关联岗位",
  role_id: "关联职责",
  card_id: "审批卡 ID",
  schedule_id: "定时任务 ID",
  job_id: "写队列任务 ID",
  run_id: "运行 ID",
  matter_id: "原事项 ID",
  url: "目标链接",
  failure_code: "失败原因码",
  failure_message: "失败原因",
  recheck_outcome: "发后回查结局",
  rules_text: "版规 / 平台规则",
  draft_text: "当时提交 / 失败草稿",
} as const;

export interface FactRow {
  k: string;
  v: string;
}

/** A problem that is handed to an agent for a closer look. */
export interface DiagnosticCaseBrief extends Partial<Record<keyof typeof DETAIL_LABELS, string>> {
  /** "idle_run" is a scheduled task that keeps running without a result. Any other is a failure that nobody resolved. */
  kind: string;
  title: string;
  occurred_at: string;
  /** The recovery paths that were tried already. */
  tried?: string[];
  facts?: FactRow[];
}

export function diagnosticCaseContextFacts(brief: DiagnosticCaseBrief): FactRow[] {
  const known = recordOf(brief);
  return [
    { k: "问题类型", v: known.kind === "idle_run" ? "定时任务连续空跑" : "未解决异常" },
    { k: "事由", v: textOf(known.title) },
    { k: "发生时间", v: textOf(known.occurred_at) },
    ...Object.entries(DETAIL_LABELS).flatMap(([member, label]) => rowUnlessBlank(label, known[member])),
    ...rowUnlessBlank("已尝试的恢复路径", textsOf(known.tried).join("；")),
    ...recordsOf(known.facts).flatMap(({ k, v }) => rowUnlessBlank(textOf(k), v)),
  ].slice(0, ROWS_MAX);
}

/** What the agent is asked to do, in the person's voice. */
export function diagnosticCaseInstruction(brief: DiagnosticCaseBrief): string {
  const { kind, title } = recordOf(brief);
  const name = singleSpaced(title);
  return kind === "idle_run"
    ? `请结合随附「${name}」的完整病历直接诊断连续空跑的原因，并给出 2–3 个明确可选的调优或止损方案供我确认。`
    : `请结合随附「${name}」的完整病历直接定位具体死因，并给出 2–3 个明确可选的根治动作供我确认。`;
}

function rowUnlessBlank(label: string, value: unknown): FactRow[] {
  const text = textOf(value).trim();
  return text === "" ? [] : [{ k: label, v: cutText(text, VALUE_MAX) }];
}
