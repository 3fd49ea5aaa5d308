import { DAY_MS } from "@plenvaro/contracts/durations";
import { adoptionLowerBound } from "@plenvaro/roles";
import { type MemorySkillRegistry, type OverlayOp, PROMOTION_CRITERIA as SKILL_CRITERIA } from "@plenvaro/skills";
import { hitsOf, type Lesson } from "../lesson.ts";
import { quoted } from "../rule-text.ts";
import { addOnce, LEARNED_ORIGIN } from "./lesson-decision.ts";
import { clustersOf, LEARNED_HEADING, saysTheSame } from "./proposals.ts";
import { distinct } from "./story.ts";

/** Five adoptions of five pass the bound; five of six don't. */
export const PROMOTION_CRITERIA = { ...SKILL_CRITERIA, min_lower_bound: 0.55 };

const TITLE_CHARS = 30;

export type PromotionCriteria = {
  lower_bound: number;
  accepted: number;
  samples: number;
  contributors: number;
  age_days: number;
  passed: boolean;
  missing: string[];
};

/** The payload of a "skill_promotion" card. */
export type Promotion = {
  form: "skill_promotion";
  skill: string;
  /** The rule gets a section of its own, so that the memory entry which mirrors it changes no other rule. */
  section_ids: [string];
  from: { tier: "personal"; owner: string };
  /** Nobody is placed in a department, so a brand has one such layer, which all its runs read. */
  to_tier: "department";
  proposed_text: string;
  contributors: string[];
  criteria: PromotionCriteria;
  lessons: string[];
};

export interface PromotionCard {
  title: string;
  summary: string;
  promotion: Promotion;
}

interface PromotionInput {
  /** All of one brand. */
  lessons: readonly Lesson[];
  rejectedKeys: ReadonlySet<string>;
  now: string;
  from: Promotion["from"];
}

export function promotionCriteria(
  input: Pick<PromotionCriteria, "accepted" | "samples" | "contributors"> & { oldest_at?: string; now: string },
): PromotionCriteria {
  const { min_lower_bound, min_adoptions, min_contributors, min_age_days } = PROMOTION_CRITERIA;
  const { accepted, samples, contributors, oldest_at = "", now } = input;
  const lower_bound = Number(adoptionLowerBound(accepted, samples).toFixed(4));
  const age = (Date.parse(now) - Date.parse(oldest_at)) / DAY_MS;
  const age_days = age > 0 ? Number(age.toFixed(2)) : 0;
  const missing = [
    lower_bound < min_lower_bound && `采纳率下界 ${lower_bound.toFixed(2)} < ${min_lower_bound}`,
    accepted < min_adoptions && `采用次数 < ${min_adoptions}`,
    contributors < min_contributors && `贡献者 < ${min_contributors}`,
    age_days < min_age_days && `存在时间 < ${min_age_days} 天`,
  ].filter((message) => message !== false);
  return { lower_bound, accepted, samples, contributors, age_days, passed: missing.length === 0, missing };
}

/** The accepted rules that have earned a wider layer. Every sighting is a sample; those of a rejected wording count against. */
export function weeklyPromotions({ lessons, rejectedKeys, now, from }: PromotionInput): PromotionCard[] {
  const rejected = lessons.filter(({ semantic_key }) => rejectedKeys.has(semantic_key));
  return clustersOf(lessons.filter(({ status }) => status === "accepted")).flatMap((cluster) => {
    const [oldest] = cluster;
    const accepted = hitsOf(cluster);
    const contributors = distinct(cluster.flatMap(({ assignments }) => assignments));
    const samples = accepted + hitsOf(rejected.filter((lesson) => saysTheSame(oldest, lesson)));
    const oldest_at = oldest.created_at;
    const criteria = promotionCriteria({ accepted, samples, contributors: contributors.length, oldest_at, now });
    if (!criteria.passed) return [];
    return {
      title: `让大家都照这条做吗：${quoted(oldest.text, TITLE_CHARS)}`,
      summary: `${Math.floor(criteria.age_days)} 天里，${contributors.length} 处工作共 ${accepted} 次纠正出这一条。推广以后，这个品牌的每次运行都会读到它。`,
      promotion: {
        form: "skill_promotion",
        skill: oldest.applies_to.skill,
        section_ids: [`learned-${oldest.semantic_key}`],
        from,
        to_tier: "department",
        proposed_text: oldest.text,
        contributors,
        criteria,
        lessons: cluster.map(({ id }) => id),
      },
    };
  });
}

/** Takes the rule out of every layer in which a lesson had put it, or it would stand twice. It may be called again. */
export function applyPromotion(
  registry: MemorySkillRegistry,
  { workspace_id, promotion, body }: { workspace_id: string; promotion: Promotion; body: string },
): { version: number } {
  const { skill, section_ids, to_tier: tier, proposed_text } = promotion;
  const op = {
    op: "replace",
    section_id: section_ids[0],
    heading: LEARNED_HEADING,
    body,
    origin: LEARNED_ORIGIN,
  } as const;
  const { version } = addOnce(registry, { workspace_id, skill, tier, owner: workspace_id }, op);
  const isCopy = (other: OverlayOp): boolean =>
    other.op === "append" && other.origin === LEARNED_ORIGIN && other.body === proposed_text;
  for (const overlay of registry.listUpperLayers(skill, workspace_id).overlays) {
    if (overlay.ops.some(isCopy)) registry.setOverlay({ ...overlay, ops: overlay.ops.filter((kept) => !isCopy(kept)) });
  }
  return { version };
}
