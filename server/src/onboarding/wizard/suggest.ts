import type { SuggestInput } from "@plenvaro/api";
import { isWorkspaceBaseRole, OWNER_ROLE_ID } from "@plenvaro/roles";
import type { OrgChart } from "../../organizations/chart/org-chart.ts";
import type { Profile } from "../profile/records.ts";
import { catalogOf, catalogRoles, type CatalogPosition, type CatalogRole, type DescribeRole } from "./catalogue.ts";
import { suggestByKeywords } from "./keyword-suggester.ts";
import type { ParsedSuggestion, RoleSuggestion, SuggestedPosition } from "./parse-suggestion.ts";
import { takesDuties } from "./staffing.ts";

export interface SuggestionRequest extends SuggestInput {
  catalog: CatalogPosition[];
  roles: CatalogRole[];
  brand_on_amazon: boolean;
}

export type Suggester = (request: SuggestionRequest) => Promise<ParsedSuggestion | undefined>;

export interface Suggestion {
  /** "keywords" also when the model failed or named no role of the catalogue. */
  source: "model" | "keywords";
  roles: RoleSuggestion[];
  /** Every suggested role is in exactly one. */
  positions: SuggestedPosition[];
}

export function suggestionRequest(chart: OrgChart, profile: Profile, input: SuggestInput): SuggestionRequest {
  const describe: DescribeRole = (role_id) => {
    const role = chart.roleOf(role_id);
    // Whoever is asking holds the owner's role and the base roles already.
    if (!role || role.status === "planned" || role.id === OWNER_ROLE_ID || isWorkspaceBaseRole(role.id))
      return undefined;
    return { name: role.name.zh, name_en: role.name.en, what_it_does: role.description, home: chart.homeOf(role.id) };
  };
  const catalog = catalogOf(chart);
  const brand_on_amazon = profile.markets_source?.from === "amazon" || /amazon|亚马逊/i.test(profile.one_liner ?? "");
  return { ...input, catalog, roles: catalogRoles(catalog, describe), brand_on_amazon };
}

export async function suggest(
  chart: OrgChart,
  request: SuggestionRequest,
  suggester: Suggester | undefined,
): Promise<Suggestion> {
  // The wizard has to go on without a model that answers. The gateway has logged the failure.
  const reply = await suggester?.(request).catch(() => undefined);
  const byModel = vetted(reply?.roles ?? [], request);
  if (byModel.length > 0) {
    return { source: "model", roles: byModel, positions: positionsOf(byModel, reply?.positions ?? [], request) };
  }
  const roles = vetted(suggestByKeywords(chart, request), request);
  return { source: "keywords", roles, positions: positionsOf(roles, [], request) };
}

/** Roles of the catalogue, each once, with a quote only where the owner did write it. */
function vetted(suggested: readonly RoleSuggestion[], { roles, text }: SuggestionRequest): RoleSuggestion[] {
  const open = new Set(roles.map(({ id }) => id));
  const written = text.toLowerCase();
  return suggested
    .filter(({ role_id }) => open.delete(role_id))
    .map(({ quote, ...role }) => ({ ...role, ...(quote && written.includes(quote.toLowerCase()) && { quote }) }));
}

/** The proposed grouping as far as it is of suggested roles. Those that it leaves out go to their home positions. */
function positionsOf(
  suggested: readonly RoleSuggestion[],
  proposed: readonly SuggestedPosition[],
  { catalog, roles }: SuggestionRequest,
): SuggestedPosition[] {
  const unplaced = new Set(suggested.map(({ role_id }) => role_id));
  const positions: SuggestedPosition[] = [];
  function place({ name, role_ids: wanted, template_id }: SuggestedPosition): void {
    const role_ids = wanted.filter((id) => unplaced.delete(id));
    if (role_ids.length === 0) return;
    const template = catalog.find(({ id }) => id === template_id && takesDuties(id));
    const same = template && positions.find((position) => position.template_id === template.id);
    if (same) same.role_ids.push(...role_ids);
    else positions.push(template ? { name: template.name, role_ids, template_id } : { name, role_ids });
  }
  for (const position of proposed) place(position);
  for (const { id, category, category_id } of roles)
    place({ name: category, role_ids: [id], template_id: category_id });
  return positions;
}
