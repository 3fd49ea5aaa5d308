import type { RouteProfile } from "@plenvaro/roles";
import { classifyEntryIntent, MIN_PICKED_SCORE, MIN_SEPARATION, scoreRouteRoles } from "@plenvaro/roles/routing";
import { visibleFields } from "../profile/profiles.ts";
import type { SecretaryContext } from "../secretary-context.ts";

export interface Holder {
  person_id: string;
  /** Their assignment. */
  position_id: string;
}

export interface RoleProfile extends RouteProfile {
  positions: readonly Holder[];
}

export interface RouteVerdict {
  kind: "question" | "task";
  /** The best role's share of all scores, from 0 to 1. */
  confidence: number;
  reason: string;
  /** Absent when none fits, or two fit alike. */
  role?: RoleProfile;
}

/** Roles that somebody holds go first: most packaged ones are unstaffed in any one brand, and would blur every pick. */
export function routeTask(text: string, profiles: readonly RoleProfile[]): RouteVerdict {
  const { why } = classifyEntryIntent(text);
  const kind = why === "question" || why === "how_to" ? "question" : "task";
  const held = profiles.filter(({ positions }) => positions.length > 0);
  const ofHeld = scoreRouteRoles(text, held);
  const scores = ofHeld.length > 0 ? ofHeld : scoreRouteRoles(text, profiles);
  const [top, next] = scores;
  if (!top) return { kind, confidence: 0, reason: "看不出这归哪个岗位" };

  const total = scores.reduce((sum, { score }) => sum + score, 0);
  const confidence = top.score / total;
  if (next && (confidence < MIN_PICKED_SCORE || confidence - next.score / total < MIN_SEPARATION)) {
    return { kind, confidence, reason: `像「${top.role_name}」也像「${next.role_name}」，拿不准` };
  }
  const role = profiles.find(({ role_id }) => role_id === top.role_id);
  const reason = `提到了${top.matched.map((term) => `「${term}」`).join("、")}，归「${top.role_name}」`;
  return { kind, confidence, reason, ...(role && { role }) };
}

/** To name somebody as a role's holder is to tell their position. */
export function holdersShownTo(secretary: SecretaryContext, viewer: string, { positions }: RoleProfile): Holder[] {
  return positions.filter(({ person_id }) => visibleFields(secretary, viewer, person_id).has("positions"));
}
