import type { PromptSection } from "@plenvaro/contracts/runs";
import { storefrontPlatformOf } from "@plenvaro/contracts/team";
import { ASSISTANT_POSITION_ID, isWorkspaceBaseRole, type BrandContext } from "@plenvaro/roles";
import { houseRulesText, personaSections } from "@plenvaro/roles/personas";
import type { Brand } from "../../assembly/brand.ts";
import { profile } from "../../onboarding/profile/feature.ts";
import type { Position } from "../../organizations/chart/position.ts";
import type { RunOpening } from "../../runs/run-part.ts";
import { resolveBrandPlatform } from "../brand-platform.ts";
import { positionOf } from "../position-of.ts";
import type { PositionsContext } from "../positions-context.ts";
import type { Personas } from "./personas.ts";

/** After the brand and before the position: they are the same for every run of a brand. */
const HOUSE_RULES_ORDER = 6;

/** Who the agent of a run is: its brand, its position and its role, and the rules that hold for all agents. */
export function personaOfRun(context: PositionsContext, personas: Personas, run: RunOpening): PromptSection[] {
  const { id, name, description } = run.role;
  const position = positionOfRun(context, run);
  const sections = personaSections({
    brand: brandContextOf(context.brand),
    position: position && {
      ...position,
      persona: personas.ofPosition(position) ?? `你在「${position.name.zh}」岗位上。`,
    },
    role: {
      id,
      name,
      persona: personas.view({ kind: "role", id }).effective ?? `你的职责是「${name.zh}」：${description}`,
    },
  });
  const text = houseRulesText("zh", context.brand.id);
  return [...sections, { id: "house", name: "规矩", order: HOUSE_RULES_ORDER, text }];
}

function positionOfRun(
  { brand, chart }: PositionsContext,
  { run_id, actor, matter }: RunOpening,
): Position | undefined {
  const { role_id, assignment_id } = actor;
  // Every position lists the member's role, so only the matter can say that this is the general one.
  if (isWorkspaceBaseRole(role_id)) {
    const general = chart.positionFor(ASSISTANT_POSITION_ID);
    return general?.id === matter.position_template_id ? general : undefined;
  }
  const { position_id, note } = positionOf(chart, role_id, assignment_id);
  if (position_id !== undefined) return chart.positionOf(position_id);
  const subject = { type: "run", id: run_id };
  brand.events.append({
    type: "position.skipped",
    actor: { kind: "system", id: "positions" },
    subject,
    payload: { note },
  });
  return undefined;
}

function brandContextOf({ id, server }: Brand): BrandContext {
  const { brand: label, base_currency } = server.identity.requireWorkspace(id);
  const profiles = server.shared(profile);
  const own = profiles.of(id);
  const { sells, unconfirmed = [], ...view } = own.profileView();
  const facts = { ...view, ...own.companyFacts() };
  // A model read these off web pages. Until a person confirms them they are outside text, and no part of who an agent is.
  for (const name of unconfirmed) Reflect.deleteProperty(facts, name);
  const { one_liner, category, positioning, currency = base_currency, legal_name, website } = facts;
  const { markets, storefront_platform } = own.brandProfile();
  const platform_id = resolveBrandPlatform(
    {
      profile: () => storefront_platform,
      connectedServices: () => profiles.connectedServices?.(id) ?? [],
      writeBack: (_workspace_id, found) => void own.setStorefrontPlatform(found, "inferred"),
    },
    id,
  );
  const platform = storefrontPlatformOf(platform_id);
  const shop = platform?.connector_service && `网店用 ${platform.label}`;
  const description = [one_liner, sells?.zh, category, positioning, shop].filter(Boolean).join("；");
  return { name: label.name, company: legal_name, description, website, markets, currency };
}
