/*
 * Builds the spec of an AI-made report from a recipe and a request. The request's title, position
 * and duty replace the recipe's where given, and the blocks are the recipe's metrics followed by
 * its one chart.
 */
import type { DatasetBlock, ReportRefresh, ReportSpec, TrendBlock } from "../report-spec.ts";
import { DEFAULT_REPORTS } from "./default-reports.ts";

export type RecipeRead = "orders" | "campaigns" | "gsc" | "ga4" | "mentions" | "drafts";

/** How a question that people often ask becomes a report. */
export interface ReportRecipe {
  id: string;
  title: string;
  position: string;
  duty?: string;
  /** The first is the headline. */
  metrics: readonly [string, ...string[]];
  chart: TrendBlock | DatasetBlock;
  refresh: ReportRefresh;
  reads: readonly RecipeRead[];
  /** What a request for it says, in lower case. */
  words: readonly string[];
}

export interface RecipeInput {
  id: string;
  at: string;
  prompt: string;
  title?: string | undefined;
  position?: string | undefined;
  duty?: string | undefined;
}

export function specFromRecipe(recipe: ReportRecipe, input: RecipeInput): ReportSpec {
  const { id, at, prompt, title = recipe.title, position = recipe.position, duty = recipe.duty } = input;
  const duties = duty === undefined ? [] : [duty];
  // Roles of the position's built-in reports may compute this one too. For "site" with duty
  // "dtc.seo" that gives "dtc.seo", "dtc.store" and "common.owner", the repeat being dropped. A
  // position without built-ins leaves just the duty, or no role.
  const builtIn = DEFAULT_REPORTS.filter((report) => report.position === position);
  return {
    id,
    title,
    position,
    duties,
    compute_roles: [...new Set([...duties, ...builtIn.flatMap(({ compute_roles }) => compute_roles)])],
    headline: recipe.metrics[0],
    blocks: [{ id: "kpis", kind: "kpis", metrics: recipe.metrics }, recipe.chart],
    origin: "ai",
    refresh: recipe.refresh,
    default_range: "30d",
    created: { at, prompt },
  };
}
