import { recordOf, recordsOf, textOf, textsOf } from "../text/lenient.ts";

export const MAX_DUTIES_PER_POSITION = 6;

const NAME_MAX = 64;

export interface SuggestedPosition {
  name: string;
  role_ids: string[];
}

export type PositionsVerdict = { ok: true } | { ok: false; reason: string };

/** Whether a model's grouping places each allowed duty exactly once. The reason names the first problem. */
export function checkSuggestedPositions(
  positions: readonly SuggestedPosition[],
  allowed: readonly string[],
  options: { max?: number } = {},
): PositionsVerdict {
  const limit = dutyLimit(recordOf(options).max);
  const recommended = new Set(textsOf(allowed));
  const unplaced = new Set(recommended);
  for (const position of recordsOf(positions)) {
    const name = textOf(position.name).trim();
    const duties = textsOf(position.role_ids);
    if (name === "" || name.length > NAME_MAX) return refused("岗位名为空或太长");
    if (duties.length === 0) return refused(`「${name}」里一条职责都没有`);
    if (duties.length > limit) return refused(`「${name}」超过 ${limit} 条`);
    for (const id of duties) {
      if (!recommended.has(id)) return refused(`「${id}」不在推荐里`);
      if (!unplaced.delete(id)) return refused(`「${id}」出现了两次`);
    }
  }
  return unplaced.size === 0 ? { ok: true } : refused(`漏了 ${[...unplaced].join("、")}`);
}

/** Splits a position with more than `max` duties into as few numbered ones as will hold them. */
export function chunk(position: SuggestedPosition, max: number): SuggestedPosition[] {
  const duties = textsOf(recordOf(position).role_ids);
  const parts = Math.ceil(duties.length / dutyLimit(max));
  if (parts <= 1) return [position];
  const size = Math.ceil(duties.length / parts);
  return Array.from({ length: parts }, (_, index) => ({
    name: `${textOf(position.name)} · ${index + 1}`,
    role_ids: duties.slice(index * size, (index + 1) * size),
  }));
}

function dutyLimit(max: unknown): number {
  return typeof max === "number" && !Number.isNaN(max) ? Math.max(1, Math.floor(max)) : MAX_DUTIES_PER_POSITION;
}

function refused(reason: string): PositionsVerdict {
  return { ok: false, reason };
}
