import { isWorkspaceBaseRole } from "../documents/role-ids.ts";
import { routeText, scoreRouteRoles, type NamedRole, type RouteProfile } from "./route-terms.ts";

export interface RouteCandidate extends NamedRole {
  /** Its share of all candidates' scores, from 0 to 1. */
  score: number;
  /** The terms that matched. */
  why: string[];
}

export interface RouteResult {
  picked?: string;
  candidates: RouteCandidate[];
  ambiguous: boolean;
  /** For the person, who can overturn the pick. */
  reason?: string;
  /** The pick is that of a settle rule. */
  settled?: boolean;
  /** What the person can switch to. */
  alternatives?: RouteCandidate[];
}

/** A role is picked when it has this share of the scores, and leads the next by the separation. */
export const MIN_PICKED_SCORE = 0.4;
export const MIN_SEPARATION = 0.15;

/** Which of a position's duties a text is for. An ambiguous result goes to the settle rules or to the person. */
export function routeWithinPosition(text: string, profiles: readonly RouteProfile[]): RouteResult {
  const scores = scoreRouteRoles(text, withSharedTermsDamped(profiles));
  const total = scores.reduce((sum, { score }) => sum + score, 0);
  const candidates = scores.map(({ matched, score, ...role }) => ({ ...role, score: score / total, why: matched }));
  const [top, next] = candidates;
  if (top && top.score >= MIN_PICKED_SCORE && top.score - (next?.score ?? 0) >= MIN_SEPARATION) {
    const reason = `提到了${top.why.map(quoted).join("、")}，按「${top.role_name}」来做的`;
    return { picked: top.role_id, candidates, ambiguous: false, reason };
  }
  const [only, another] = eligibleOf(profiles);
  if (only && !another) return { picked: only.role_id, candidates: [only], ambiguous: false };
  return { candidates, ambiguous: true };
}

/**
 * Sibling duties share their trade's words and differ in a few, such as the platform. At full weight the shared ones
 * would level the shares, so a term that n duties have counts 1/n, and that is split among them.
 */
function withSharedTermsDamped(profiles: readonly RouteProfile[]): RouteProfile[] {
  const sharers = Map.groupBy(
    profiles.flatMap(({ terms }) => terms),
    ({ text }) => routeText(text),
  );
  return profiles.map((profile) => ({
    ...profile,
    terms: profile.terms.map((term) => ({
      ...term,
      weight: term.weight / (sharers.get(routeText(term.text))?.length ?? 1) ** 2,
    })),
  }));
}

/** Two or more duties fit about equally. Of those with the best score, the first in `order` takes it. */
export function settleCloseCall(result: RouteResult, order: readonly string[] = []): RouteResult {
  const { candidates } = result;
  const [first, second] = candidates;
  if (!isOpen(result) || !first || !second || first.score < MIN_PICKED_SCORE) return result;
  const [top = first] = candidates.filter(({ score }) => score === first.score).sort(byPlaceIn(order));
  const others = candidates.filter((candidate) => candidate !== top);
  const alternatives = others.filter(({ score }) => top.score - score < MIN_SEPARATION);
  const names = namesOf(alternatives);
  const reason = `这件事像「${top.role_name}」也像${names}，按「${top.role_name}」来做的；要换成${names}点这里`;
  return settled(top, others, alternatives, reason);
}

/** No duty fits. `roles` are in the order of preference. */
export function settleNoHit(result: RouteResult, roles: readonly NamedRole[]): RouteResult {
  const [top, ...alternatives] = eligibleOf(roles);
  if (!isOpen(result) || result.candidates.length > 0 || !top) return result;
  const offer = alternatives.length > 0 ? `；要换成${namesOf(alternatives)}点这里` : "";
  return settled(top, [], alternatives, `看不出更像哪条，先按「${top.role_name}」来做的${offer}`);
}

/** For where nobody can be asked. `roles` are in the order of preference. */
export function settleAlways(result: RouteResult, roles: readonly NamedRole[]): RouteResult {
  const eligible = eligibleOf(roles);
  const byPlace = byPlaceIn(eligible.map(({ role_id }) => role_id));
  const scored = result.candidates.toSorted((a, b) => b.score - a.score || byPlace(a, b));
  const unscored = eligible.filter(({ role_id }) => !scored.some((candidate) => candidate.role_id === role_id));
  const [top, ...alternatives] = [...scored, ...unscored];
  if (!isOpen(result) || !top) return result;
  return settled(top, scored.slice(1), alternatives, `看不太出更像哪条，先按「${top.role_name}」来做的`);
}

function isOpen({ ambiguous, picked }: RouteResult): boolean {
  return ambiguous && picked === undefined;
}

function settled(top: RouteCandidate, others: RouteCandidate[], alternatives: RouteCandidate[], reason: string) {
  return { picked: top.role_id, candidates: [top, ...others], ambiguous: false, settled: true, alternatives, reason };
}

function eligibleOf(roles: readonly NamedRole[]): RouteCandidate[] {
  return roles
    .filter(({ role_id }) => !isWorkspaceBaseRole(role_id))
    .map(({ role_id, role_name }) => ({ role_id, role_name, score: 0, why: [] }));
}

function byPlaceIn(order: readonly string[]): (a: NamedRole, b: NamedRole) => number {
  const placeOf = ({ role_id }: NamedRole) => (order.includes(role_id) ? order.indexOf(role_id) : order.length);
  return (a, b) => placeOf(a) - placeOf(b);
}

function namesOf(roles: readonly NamedRole[]): string {
  return roles.map(({ role_name }) => quoted(role_name)).join("、");
}

function quoted(name: string): string {
  return `「${name}」`;
}
