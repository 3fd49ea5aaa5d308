/*
 * Words the fixed answers from facts already filtered for one asker. When the fact that a kind
 * rests on is absent, the reply is a refusal with no fields; when it is present but empty, an
 * ordinary answer says so. Each reply also reports which profile fields it drew on.
 */
import { BUSY_HORIZON_DAYS } from "../agenda/agenda.ts";
import { slotLabel } from "../agenda/free-time.ts";
import type { ProfileField } from "../profile/profile.ts";
import type { QuestionKind } from "./classify.ts";
import type { Facts } from "./facts.ts";

export interface Reply {
  answer: string;
  /** What it drew on. */
  fields: ProfileField[];
  refused: boolean;
}

const MOST_NAMED = 5;

/** The answers that leave without the person's look. No model words them, so no question can talk one into more. */
export const REPLIES: Record<Exclude<QuestionKind, "professional">, (facts: Facts, offset: number) => Reply> = {
  private: ({ name }) => ({ answer: `这是${name}的私事，秘书不答，请直接问本人。`, fields: [], refused: true }),

  unknown: ({ name }) => told(`没听懂。可以问我${name}负责什么、在忙什么、什么时候有空、擅长什么。`, []),

  doing({ name, in_progress }) {
    if (!in_progress) return withheld(name, "手上的事");
    const { titles, count } = in_progress;
    if (count === 0) return told(`${name}手上现在没有在做的事。`, ["in_progress"]);
    const quoted = titles.map((title) => `「${title}」`);
    // `count` may exceed the titles, since withheld ones are counted too. With a count of 3 and
    // two titles, both are named and 等 follows; with no titles only the number is told.
    const named = titles.length > 0 ? `：${listed(quoted, count)}` : "";
    return told(`${name}手上有 ${count} 件事${named}。`, ["in_progress"]);
  },

  busy({ name, busy }, offset) {
    if (!busy) return withheld(name, "忙闲");
    const labels = busy.slots.map((slot) => slotLabel(slot, offset));
    const taken = labels.length > 0 ? `这些时间有安排：${listed(labels)}` : "还没有安排";
    const free = busy.next_free ? `最近能约 ${slotLabel(busy.next_free, offset)}` : "这几天约不上";
    return told(`${name}接下来 ${BUSY_HORIZON_DAYS} 天${taken}。${free}。`, ["availability"]);
  },

  scope({ name, positions, ranges = [] }) {
    if (!positions) return withheld(name, "岗位");
    if (positions.length === 0) return told(`${name}现在没有担任岗位。`, ["positions"]);
    // Two positions with the same role name are named once.
    const duties = new Set(positions.map(({ role_name }) => `「${role_name}」`));
    const holds = `${name}负责${[...duties].join("、")}`;
    // Ranges left out of the facts became an empty list above, so they read the same as having
    // none, and the answer does not show that something was withheld.
    if (ranges.length === 0) return told(`${holds}。`, ["positions"]);
    const labels = ranges.map(({ kind, id }) => (kind === "brand" ? "整个品牌" : id));
    return told(`${holds}，范围是${listed(labels)}。`, ["positions", "ranges"]);
  },

  skills({ name, skills }) {
    if (!skills) return withheld(name, "擅长的事");
    const names = skills.map((skill) => skill.name);
    return told(names.length > 0 ? `${name}擅长${names.join("、")}。` : `${name}还没写擅长什么。`, ["skills"]);
  },
};

export function told(answer: string, fields: ProfileField[]): Reply {
  return { answer, fields, refused: false };
}

function withheld(name: string, what: string): Reply {
  return { answer: `${name}没有公开${what}，请直接问本人。`, fields: [], refused: true };
}

/**
 * Seven labels give the first five and 等. `total` lets a caller count items that have no label
 * here.
 */
function listed(labels: readonly string[], total = labels.length): string {
  const shown = labels.slice(0, MOST_NAMED);
  return shown.join("、") + (total > shown.length ? "等" : "");
}
