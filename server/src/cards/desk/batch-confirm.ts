/*
 * Compares the picks sent along with an approval to the rows and options on the card itself, and
 * gives the refusal to show, or undefined when nothing stands against them.
 */
import type { JsonValue } from "@plenvaro/contracts";
import { membersOf } from "@plenvaro/contracts/cards";
import { isRecord } from "@quorvane-ai/kiv-util-values";

/** Why a card with a choice in each row can't be approved with these picks. A row may stay without one. */
export function batchConfirmPicksProblem(
  payload: JsonValue,
  edited: JsonValue | undefined,
  via: string,
): string | undefined {
  const { form, rows } = membersOf(payload);
  if (form !== "kol_batch_confirm" || !Array.isArray(rows)) return undefined;
  const { picks } = membersOf(edited);
  if (picks === undefined) {
    return via === "workstation" ? "这张卡要带着你在每一行选的一起批（没收到选择）：刷新卡片再点「记下」。" : undefined;
  }
  if (!isRecord(picks)) return "收到的选择不对（picks 不是「行 → 选项」）：刷新卡片再点「记下」。";
  const optionsByRow = new Map(rows.map(membersOf).map(({ id, options }) => [id, options]));
  // If row r1 offers a and b, both { r1: "c" } and { r9: "a" } are stray. An empty record passes,
  // since only the rows named in the picks are looked at.
  const stray = Object.entries(picks).find(([row, pick]) => {
    const options = optionsByRow.get(row);
    return (
      typeof pick !== "string" || !Array.isArray(options) || !options.some((option) => membersOf(option).id === pick)
    );
  });
  return stray && `收到的选择里有这张卡上没有的一行或一项（${stray[0]}）：刷新卡片再点「记下」。`;
}
