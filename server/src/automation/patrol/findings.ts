/*
 * Describes what the patrol can find and turns a finding into three strings: a reference that
 * names the thing, a signature of its state, and a sentence for people. The reference and
 * signature decide whether a finding is news, and the sentence goes into reports, cards and the
 * model's prompt.
 */
import { createHash } from "node:crypto";

export interface Streak {
  kind: "failed" | "empty";
  detail: string;
}

export type Finding =
  | { kind: "stale_matter"; matter_id: string; title: string; idle_days: number }
  | { kind: "waiting_card"; card_id: string; title: string; wait_days: number }
  | { kind: "run_trouble"; run_id: string; role_id: string; soft_failures: number; say_do: number }
  | {
      kind: "automation_trouble";
      task_id: string;
      title: string;
      streak: Streak["kind"];
      count: number;
      detail: string;
      paused: boolean;
    };

/**
 * The prefix keeps ids of different kinds apart. These strings are also the stored keys of the
 * seen log, so a changed format makes known findings look new.
 */
export function refOf(finding: Finding): string {
  switch (finding.kind) {
    case "stale_matter":
      return `matter:${finding.matter_id}`;
    case "waiting_card":
      return `card:${finding.card_id}`;
    case "run_trouble":
      return `run:${finding.run_id}`;
    case "automation_trouble":
      return `task:${finding.task_id}`;
  }
}

/** A finding is reported again when its signature has changed. */
export function seenKeyOf(finding: Finding): { key: string; sig: string } {
  return { key: refOf(finding), sig: signatureOf(finding) };
}

/**
 * Holds just the parts whose change is worth another report. Day counts are left out, since they
 * grow daily and would bring the same finding back each time.
 */
function signatureOf(finding: Finding): string {
  switch (finding.kind) {
    case "stale_matter":
      // Titles are sealed at rest, and the seen log isn't.
      return createHash("sha256").update(finding.title).digest("hex");
    case "waiting_card":
      // Constant, so a waiting card isn't reported again while its entry in the seen log lasts.
      return "waiting";
    case "run_trouble":
      // Two soft failures and one empty claim give "2/1", and a further failure makes it "3/1",
      // which is reported anew.
      return `${finding.soft_failures}/${finding.say_do}`;
    case "automation_trouble":
      return `${finding.streak}/${finding.paused}`;
  }
}

export function factOf(finding: Finding): string {
  switch (finding.kind) {
    case "stale_matter":
      return `「${finding.title}」开着，已经 ${finding.idle_days} 天没有新动静`;
    case "waiting_card":
      return `卡「${finding.title}」等你拍板 ${finding.wait_days} 天了`;
    case "run_trouble": {
      const { role_id, soft_failures, say_do } = finding;
      // A count of zero leaves false in the list, which the filter below removes, so the sentence
      // names only what happened.
      const troubles = [
        soft_failures > 0 && `有 ${soft_failures} 个工具回 ok 但内容说没成`,
        say_do > 0 && `回话说做了、实际没做（${say_do} 处）`,
      ];
      return `一次运行（${role_id}）${troubles.filter(Boolean).join("，")}`;
    }
    case "automation_trouble": {
      const { title, streak, count, detail, paused } = finding;
      const trouble = streak === "failed" ? "连着失败" : "连着没做成事";
      return `定时任务「${title}」${trouble} ${count} 次（${detail}）${paused ? "，已经先停了" : ""}`;
    }
  }
}
