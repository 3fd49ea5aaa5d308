import { isOpenApproval, type ApprovalItem, type OutwardHit } from "@plenvaro/contracts";
import { outwardProblems } from "@plenvaro/contracts/text";

type CheckedCard = Pick<ApprovalItem, "id" | "state" | "outward_check">;

/** The fresh cards that go back to their agent for one more attempt, and what it is told. */
export function outwardRetryOf(cards: readonly CheckedCard[]): { ids: string[]; message: string } | undefined {
  const faulty = cards.filter((card) => mendableHits(card).length > 0);
  if (faulty.length === 0) return undefined;
  const lines = [
    "对外文字检查没过，刚出的卡已经收回（没发出去）：",
    ...outwardProblems({ hits: faulty.flatMap(mendableHits) }).map((problem) => `- ${problem}`),
    "改掉这几处，再调一次同一个工具出卡（只给这一次机会；还不过就出卡标警告，等人看）。我们内部的标签、备注、打分、理由、活动内部名、「测试」这类标记一律不写，也不换个说法暗示。",
  ];
  return { ids: faulty.map(({ id }) => id), message: lines.join("\n") };
}

/** Whether a promise may stand is for a person to say. */
function mendableHits(card: CheckedCard): OutwardHit[] {
  const check = card.outward_check;
  if (check?.status !== "flagged" || check.regenerated || !isOpenApproval(card)) return [];
  return check.hits.filter(({ kind }) => kind !== "commitment");
}
