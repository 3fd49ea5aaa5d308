import { baseRoleId } from "@plenvaro/contracts/team";
import { EXTERNAL_FENCE } from "@plenvaro/contracts/text";
import type { CallMeta, DecisionRequest, DecisionResult } from "@plenvaro/model-gateway";
import {
  normalizeActivePositions,
  sanitizeBrandSummary,
  type ActivePosition,
  type BrandFacts,
  type PlaybookArticle,
} from "./routing-input.ts";
import { brandTokens, overlapTokens, positionDynamicTokens } from "./tokens.ts";

const POSITION_HIT_THRESHOLD = 0.6;
/** How sure the rules are: of an author's word, of a tag, and what each shared word adds. */
const RULE_SCORES = { named: 1, tag: 0.7, positionWord: 0.3, brandWord: 0.1 };

export interface PlaybookRouting {
  brand: BrandFacts;
  active_positions: readonly ActivePosition[];
  article: PlaybookArticle;
  /** With whom the call is booked. */
  models?: { decide(request: DecisionRequest): Promise<DecisionResult>; meta: CallMeta };
  hitThreshold?: number;
}

export interface MetadataMatch {
  position: ActivePosition;
  /** "position:", "role:" or "tag:", and what matched. */
  hints: string[];
}

export interface PlaybookVerdict {
  by: "model" | "rules";
  /** The positions that the article concerns, the surest first. */
  hits: { position_id: string; score: number; hints: string[] }[];
}

/** Which positions an article concerns. The rules answer where no model does. */
export async function routePlaybookWithDecision(input: PlaybookRouting): Promise<PlaybookVerdict> {
  const { brand, article, models, hitThreshold = POSITION_HIT_THRESHOLD } = input;
  const positions = normalizeActivePositions(input.active_positions);
  const hintsOf = new Map(matchPositionsByMetadata(positions, article).map(({ position, hints }) => [position, hints]));
  const scores = models && positions.length > 0 ? await modelScores(models, brand, positions, article) : undefined;
  const hits = positions.map((position, index) => {
    const hints = hintsOf.get(position) ?? [];
    return { position_id: position.position_id, score: scores?.[index] ?? ruleScore(input, position, hints), hints };
  });
  const sure = hits.filter(({ score }) => score >= (scores ? hitThreshold : POSITION_HIT_THRESHOLD));
  return { by: scores ? "model" : "rules", hits: sure.sort((a, b) => b.score - a.score) };
}

/** Tags count only for an article that doesn't say whom it is for. */
export function matchPositionsByMetadata(
  positions: readonly ActivePosition[],
  article: PlaybookArticle,
): MetadataMatch[] {
  const [ids, roles, tags] = [cleaned(article.positions), cleaned(article.roles), cleaned(article.tags)];
  const isNamed = (role: string) => roles.has(role.toLowerCase()) || roles.has(baseRoleId(role).toLowerCase());
  const hintsOf = (position: ActivePosition): string[] => {
    if (!hasTarget(article)) return [...tags.intersection(positionDynamicTokens(position))].map((tag) => `tag:${tag}`);
    const { position_id } = position;
    const own = ids.has(position_id.toLowerCase()) ? [`position:${position_id}`] : [];
    return [...own, ...position.roles.filter(isNamed).map((role) => `role:${role}`)];
  };
  return positions.map((position) => ({ position, hints: hintsOf(position) })).filter(({ hints }) => hints.length > 0);
}

function ruleScore({ article, brand }: PlaybookRouting, position: ActivePosition, hints: string[]): number {
  if (hasTarget(article)) return hints.length > 0 ? RULE_SCORES.named : 0;
  const words = overlapTokens([article.title, article.summary ?? "", ...(article.tags ?? [])].join(" "));
  const shared = (tokens: Set<string>) => overlapTokens([...tokens].join(" ")).intersection(words).size;
  const own = hints.length > 0 ? RULE_SCORES.tag : shared(positionDynamicTokens(position)) * RULE_SCORES.positionWord;
  // That it is about the brand's trade says nothing of which position should read it.
  return own === 0 ? 0 : Math.min(1, own + shared(brandTokens(brand)) * RULE_SCORES.brandWord);
}

async function modelScores(
  models: NonNullable<PlaybookRouting["models"]>,
  brand: BrandFacts,
  positions: ActivePosition[],
  article: PlaybookArticle,
): Promise<(number | undefined)[] | undefined> {
  const text = `品牌：${JSON.stringify(sanitizeBrandSummary(brand))}\n文章：\n${EXTERNAL_FENCE.fencePayload(article)}`;
  const questions = positions.map(({ position_id: id, name, roles }) => ({
    id,
    kind: "noul" as const,
    prompt: `这篇文章对这个品牌的「${name}」岗位（职责：${roles.join("、")}）有没有能直接用上的做法或消息？`,
  }));
  try {
    const request = { purpose: "playbook_routing", input: [{ type: "text" as const, text }], questions };
    const { answers } = await models.decide({ ...request, meta: models.meta });
    return questions.map(({ id }) => answers.find((answer) => answer.id === id)?.yes);
  } catch {
    // The gateway has logged the failed call, and an article routed by rules is better than one that nobody gets.
    return undefined;
  }
}

function hasTarget({ positions, roles }: PlaybookArticle): boolean {
  return cleaned(positions).size + cleaned(roles).size > 0;
}

function cleaned(values: readonly string[] = []): Set<string> {
  return new Set(values.map((value) => value.trim().toLowerCase()).filter((value) => value !== ""));
}
