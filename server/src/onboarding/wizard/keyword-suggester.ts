import { loadBundledPositions, type RouteProfile } from "@plenvaro/roles";
import { routeProfileOf, scoreRouteRoles } from "@plenvaro/roles/routing";
import type { OrgChart } from "../../organizations/chart/org-chart.ts";
import type { CatalogRole } from "./catalogue.ts";
import type { RoleSuggestion } from "./parse-suggestion.ts";
import type { SuggestionRequest } from "./suggest.ts";

/** One word of a role's subject is enough. A word that only its description or its data holds is not. */
const MIN_SCORE = 3;
const AMAZON_ROLE_ID = "amz.store";
/** Where a description says nothing that is recognised. */
const STARTER_ROLE_ID = "dtc.support";

/** Suggests by the words that route work to a role, and by what people call a position. */
export function suggestByKeywords(chart: OrgChart, request: SuggestionRequest): RoleSuggestion[] {
  const { text, attachments_brief = "", roles, brand_on_amazon } = request;
  const said = `${text}\n${attachments_brief}`;
  const profiles = roles.map(({ id }) => routeProfileOf(chart.requireRole(id)));
  const hits = scoreRouteRoles(said, profiles).filter(({ score }) => score >= MIN_SCORE);
  const homes = new Map(roles.map(({ id, category_id }) => [id, category_id]));
  const byRole = hits.filter(
    (hit) => !hits.some((other) => homes.get(other.role_id) === homes.get(hit.role_id) && saysMore(other, hit)),
  );
  const covered = new Set(byRole.map(({ role_id }) => homes.get(role_id)));
  const defaults = roles.filter((role) => role.default === true && !covered.has(role.category_id));
  const byPosition = scoreRouteRoles(said, positionNameProfiles(chart, defaults));

  const suggested: RoleSuggestion[] = [...byRole, ...byPosition].map(({ role_id, matched: [word = ""] }) => ({
    role_id,
    reason: `你提到了「${word}」`,
    quote: word,
  }));
  if (brand_on_amazon) suggested.push({ role_id: AMAZON_ROLE_ID, reason: "这个品牌在亚马逊上卖货" });
  return suggested.length > 0 ? suggested : [{ role_id: STARTER_ROLE_ID, reason: "多数品牌从回客户的信开始" }];
}

/** "Facebook ads" names one duty, though every duty of its position knows the word "ads". */
function saysMore(one: { matched: string[] }, other: { matched: string[] }): boolean {
  return one.matched.length > other.matched.length && other.matched.every((word) => one.matched.includes(word));
}

/** Each role with the names of its position as its only terms. */
function positionNameProfiles(chart: OrgChart, roles: readonly CatalogRole[]): RouteProfile[] {
  const templates = loadBundledPositions();
  return roles.map(({ id, name, category, category_id }) => {
    const template_id = chart.positionOf(category_id)?.from_template ?? category_id;
    const aliases = templates.find((template) => template.id === template_id)?.aliases ?? [];
    const terms = [category, ...aliases].map((text) => ({ text, from: "name" as const, weight: 1 }));
    return { role_id: id, role_name: name, terms, positions: [] };
  });
}
