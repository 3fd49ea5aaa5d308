/*
 * Sets a campaign's ROAS beside the break-even line and the fixed stop-loss line, as cells for its
 * row and as a footer for the table. Both functions read only `ads.break_even` and stay empty
 * without it.
 */
import type { Cell, Footer } from "../payloads.ts";
import type { QueryContext } from "../query-context.ts";

/** Points out a campaign that loses money although the stop-loss lets it run. The hint stops nothing. */
export function breakEvenCells(
  roas: number | undefined,
  { ads }: QueryContext,
): { break_even: Cell; below_break_even: string } {
  // Both keys are present even when there is no line, as empty text.
  if (ads?.break_even?.break_even_roas === undefined) return { break_even: "", below_break_even: "" };
  const { break_even_roas: line, fixed_line } = ads.break_even;
  // The band includes its lower end only. With a fixed line of 1.5 and a break-even line of 2.5, a
  // ROAS of 1.5 or 2.4 gets the hint; 1.4 and 2.5 don't.
  const losesMoney = roas !== undefined && roas >= fixed_line && roas < line;
  return {
    break_even: line,
    below_break_even: losesMoney
      ? `ROAS ${roas} 高于止损线 ${fixed_line}、低于盈亏线 ${line}：按毛利算在亏（只提示，不自动停）`
      : "",
  };
}

export function breakEvenFooter({ ads }: QueryContext): { footer?: Footer } {
  if (!ads?.break_even) return {};
  const { break_even_roas, fixed_line, note, fill_url } = ads.break_even;
  // The record exists but has no line yet, so the footer asks for the margin, with a link only
  // where there is an address.
  if (break_even_roas === undefined) {
    return {
      footer: {
        text: "没填毛利率，算不出盈亏线",
        ...(fill_url !== undefined && { href: fill_url }),
        link_label: "去填",
      },
    };
  }
  return { footer: { text: `${note}；只并排显示，自动止损仍按 ROAS < ${fixed_line}` } };
}
