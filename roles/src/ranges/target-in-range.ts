/*
 * Decides whether a product lies in an assignment's ranges, and gives back the range that let it
 * in or a refusal with its reason in Chinese. Places are tried before product lines, so a place is
 * the one reported when both fit.
 */
import { productLineMatches, type ProductTarget } from "./product-rule.ts";
import type { ProductLine } from "./range-records.ts";
import { rangeCoversRef, type RangeRef } from "./range.ts";

export type RangeVerdict =
  | { ok: true; matched: RangeRef }
  | { ok: false; code: "unassigned_range" | "target_out_of_range"; reason: string };

export interface RangeQuestion {
  ranges: readonly RangeRef[];
  target: ProductTarget;
  productLine: (id: string) => Pick<ProductLine, "name" | "parent" | "rule"> | undefined;
}

/** Whether a product lies within what an assignment looks after. */
export function targetInRange({ ranges, target, productLine }: RangeQuestion): RangeVerdict {
  if (ranges.length === 0) {
    const reason = "这个岗位还没分配店铺 / 品牌 / 产品线，看不到也动不了店铺里的东西";
    return { ok: false, code: "unassigned_range", reason };
  }
  // A target without a parent passes this check for any range, so a product line then depends on
  // its rule alone.
  const covers = (range: RangeRef) => !target.parent || rangeCoversRef(range, target.parent);
  const places = ranges.filter(({ kind }) => kind !== "product_line");
  const lines = ranges
    .filter(({ kind }) => kind === "product_line")
    .map((range) => ({ range, line: productLine(range.id) }));
  // A line that `productLine` can't find matches nothing, though its id still appears in the
  // refusal.
  const matched =
    places.find(covers) ??
    lines.find(({ line }) => line && covers(line.parent) && productLineMatches(line.rule, target))?.range;
  if (matched) return { ok: true, matched };
  const names = [...lines.map(({ range, line }) => line?.name ?? range.id), ...places.map(({ id }) => id)];
  const reason = `${inWords(target)}不在这个岗位管的范围里（这个岗位管的是：${names.join("、")}）`;
  return { ok: false, code: "target_out_of_range", reason };
}

function inWords({ asins, product_ids }: ProductTarget): string {
  // An empty `asins` list falls through to the product ids.
  return asins?.length ? `ASIN ${asins.join("、")} ` : `商品 ${product_ids.join("、")} `;
}
