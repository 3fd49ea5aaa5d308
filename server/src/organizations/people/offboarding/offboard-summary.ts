/*
 * Turns a report into one line of Chinese text, choosing the clauses on skills and memory by what
 * was asked for.
 */
import type { OffboardReport, OffboardStep } from "@plenvaro/api";

export function offboardSummary(report: OffboardReport): string {
  // A step that is missing from the report counts as 0, so a brand without skills still gets its
  // clause.
  const n = (step: OffboardStep["step"], count: string) =>
    report.steps.find((done) => done.step === step)?.counts[count] ?? 0;
  return [
    `${report.person_name} 的权限已全部撤销（${n("revoke", "assignments")} 条分配，token 立刻失效）`,
    `在办的 ${n("handover", "matters")} 件事、${n("handover", "todos")} 条未完待办、` +
      `${n("handover", "scheduled_tasks")} 个定时任务转给了 ${report.handover_to_name}`,
    report.personal_layer === "archive"
      ? `技能个人层归档了 ${n("skills", "archived")} 条（只读，接手人可采纳进部门层）`
      : `技能个人层销毁了 ${n("skills", "erased")} 条`,
    report.memory === "migrate_work"
      ? `个人记忆：${n("memory", "to_migrate")} 条工作相关的等你批准后迁走，${n("memory", "erased")} 条已擦除`
      : `个人记忆：${n("memory", "erased")} 条已全部擦除`,
  ].join("；");
}
