import type { AutonomyTagLedger } from "../ledger/ledger.ts";
import type { TagDecision, TagStats } from "../ledger/records.ts";

export type TroubledTag = {
  role_id: string;
  tag_key: string;
  /** At some time, whatever its state is now. */
  demoted: boolean;
  heavy_edit_count: number;
  total_decisions: number;
  avg_edit_ratio_pct: number;
};

export type PromotableTag = Pick<TroubledTag, "role_id" | "tag_key"> & Omit<TagStats, "external_negatives">;

const HEAVY_EDIT_RATIO = 0.3;
const FEWEST_HEAVY_EDITS = 2;
/** For a tag whose heavy decisions are all rejections, which have no ratio. */
const ASSUMED_RATIO = 0.35;
const FEWEST_SAMPLES = 5;
const LOWEST_PASS_RATE = 0.85;

/** The tags that were taken back, then those that people keep rewriting. With `since`, only the cards from then on count. */
export function findDemotedOrHighEditTags(
  ledger: AutonomyTagLedger,
  workspace_id: string,
  since?: string,
): TroubledTag[] {
  return ledger
    .listPolicies(workspace_id)
    .map(({ role_id, tag_key, demoted_at }): TroubledTag => {
      const decisions = ledger.listDecisions({ workspace_id, role_id, tag_key, since });
      const heavy_edit_count = decisions.filter(isHeavy).length;
      const ratio = meanRatioOf(decisions) ?? (heavy_edit_count > 0 ? ASSUMED_RATIO : 0);
      return {
        role_id,
        tag_key,
        demoted: demoted_at !== undefined,
        heavy_edit_count,
        total_decisions: decisions.length,
        avg_edit_ratio_pct: Math.round(ratio * 100),
      };
    })
    .filter(({ demoted, heavy_edit_count }) => demoted || heavy_edit_count >= FEWEST_HEAVY_EDITS)
    .sort((a, b) => Number(b.demoted) - Number(a.demoted) || b.heavy_edit_count - a.heavy_edit_count);
}

/** The tags whose record would carry a promotion, the one with the most clean passes first. */
export function findPromotableTags(ledger: AutonomyTagLedger, workspace_id: string): PromotableTag[] {
  return ledger
    .listPolicies(workspace_id)
    .filter(({ hard_ceiling, state }) => !hard_ceiling && (state === "manual" || state === "demoted"))
    .flatMap(({ role_id, tag_key }) => {
      const { external_negatives, ...record } = ledger.getTagStats(workspace_id, role_id, tag_key).stats;
      const isClean = external_negatives === 0 && record.pass_rate >= LOWEST_PASS_RATE;
      return isClean && record.total_samples >= FEWEST_SAMPLES ? [{ role_id, tag_key, ...record }] : [];
    })
    .sort((a, b) => b.clean_passes - a.clean_passes);
}

function isHeavy({ edit_ratio = 0, human_outcome }: TagDecision): boolean {
  return edit_ratio > HEAVY_EDIT_RATIO || human_outcome === "edited_major" || human_outcome === "rejected";
}

function meanRatioOf(decisions: readonly TagDecision[]): number | undefined {
  const ratios = decisions.flatMap(({ edit_ratio }) => edit_ratio ?? []);
  return ratios.length === 0 ? undefined : ratios.reduce((sum, ratio) => sum + ratio, 0) / ratios.length;
}
