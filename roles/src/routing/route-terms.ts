import type { RoleDefinition } from "../documents/role-definition.ts";
import { isWorkspaceBaseRole } from "../documents/role-ids.ts";

export interface RouteTerm {
  text: string;
  from: "name" | "description" | "grounding" | "action" | "domain";
  weight: number;
}

export interface NamedRole {
  role_id: string;
  role_name: string;
}

export interface RouteProfile extends NamedRole {
  terms: readonly RouteTerm[];
  /** The positions that hold the role. */
  positions: readonly unknown[];
}

export interface RouteScore extends NamedRole {
  score: number;
  matched: string[];
}

/** Many roles read the same data, so a domain says least about whose question it is. */
const WEIGHTS: Record<RouteTerm["from"], number> = { name: 4, grounding: 3, action: 2, description: 1, domain: 0.5 };
const SHORT_TERM_PENALTY = 0.25;

const ACTION_TERMS = new Map([
  ["reply_customer", ["回信", "回复客户"]],
  ["stage_refund", ["退款", "refund"]],
]);

const DOMAIN_TERMS = new Map([
  ["order", ["订单", "order"]],
  ["product", ["商品", "product"]],
  ["customer", ["客户", "customer"]],
  ["ads", ["广告", "投放"]],
  ["analytics", ["流量", "转化"]],
  ["search", ["搜索", "排名"]],
  ["social", ["社媒"]],
  ["creator", ["红人"]],
  ["pr", ["公关"]],
  ["site", ["网站"]],
  ["design", ["素材"]],
  // Every role has these.
  ["approval", []],
  ["event_log", []],
  ["company", []],
  ["knowledge", []],
]);

/** The words by which a text is recognised as a role's business. */
export function roleRouteTerms(role: RoleDefinition): RouteTerm[] {
  const sources: [RouteTerm["from"], string[]][] = [
    ["name", [role.name.zh, role.name.en]],
    ["description", role.description.split(/[，。、；：,.;:（）()/]/)],
    ["grounding", role.grounding.flatMap(({ intent_terms, cue_terms }) => [...intent_terms, ...cue_terms])],
    ["action", role.actions.flatMap(({ id }) => ACTION_TERMS.get(id) ?? id.split("_"))],
    ["domain", role.scopes.flatMap(({ domain }) => DOMAIN_TERMS.get(domain) ?? domain)],
  ];
  const byKey = new Map<string, RouteTerm>();
  for (const [from, texts] of sources) {
    for (const text of texts.map((written) => written.trim())) {
      const key = routeText(text);
      const weight = WEIGHTS[from] * (Array.from(text).length === 1 ? SHORT_TERM_PENALTY : 1);
      if (key !== "" && weight > (byKey.get(key)?.weight ?? 0)) byKey.set(key, { text, from, weight });
    }
  }
  return [...byKey.values()];
}

export function routeProfileOf(role: RoleDefinition, positions: readonly unknown[] = []): RouteProfile {
  return { role_id: role.id, role_name: role.name.zh, terms: roleRouteTerms(role), positions };
}

/** Best first. Roles that the text doesn't touch are left out. */
export function scoreRouteRoles(text: string, profiles: readonly RouteProfile[]): RouteScore[] {
  const normalised = routeText(text);
  return profiles
    .filter(({ role_id }) => !isWorkspaceBaseRole(role_id))
    .map(({ role_id, role_name, terms, positions }) => {
      const hits = terms.filter((term) => containsTerm(normalised, routeText(term.text)));
      const score = hits.reduce((sum, { weight }) => sum + weight, 0);
      return { role_id, role_name, score, matched: hits.map((term) => term.text), held: Math.sign(positions.length) };
    })
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score || b.held - a.held || (a.role_id < b.role_id ? -1 : 1))
    .map(({ held: _held, ...score }) => score);
}

/** Lower-case words with one space between them. Latin words are set off from Chinese, however they were typed. */
export function routeText(text: string): string {
  const runs = text
    .normalize("NFKC")
    .toLowerCase()
    .match(/\p{Script=Han}+|(?:(?!\p{Script=Han})[\p{L}\p{N}])+/gu);
  return runs?.join(" ") ?? "";
}

/** A Latin term counts as a whole word or its plural only: "x" is not in "box", nor "ads" in "threads". */
function containsTerm(text: string, term: string): boolean {
  if (term === "") return false;
  const start = /^\p{Script=Han}/u.test(term) ? "" : " ";
  const endings = /\p{Script=Han}$/u.test(term) ? [""] : term.length > 2 ? [" ", "s "] : [" "];
  return endings.some((ending) => ` ${text} `.includes(start + term + ending));
}

/** The role whose name the text holds. The longest name wins. */
export function namedRole(text: string, roles: readonly { role_id: string; names: readonly string[] }[]) {
  const compact = (words: string) => words.toLowerCase().replace(/\s+/g, "");
  const said = compact(text);
  return roles
    .flatMap(({ role_id, names }) => names.map((name) => ({ role_id, name: compact(name) })))
    .filter(({ name }) => name.length >= 2 && said.includes(name))
    .sort((a, b) => b.name.length - a.name.length)[0]?.role_id;
}
