import { encodeFileName } from "@quorvane-ai/kiv-util-values";
import type { SkillSection } from "../documents/sections.ts";

/** From the farthest to the nearest, which has the last word. */
export const TIER_ORDER = ["package", "company", "department", "position", "role", "personal"] as const;
export type SkillTier = (typeof TIER_ORDER)[number];

/** The source of a skill that ships with the software. */
export const BUNDLED_SOURCE = "@plenvaro/skills";
/** The source of a base that an update gave to one brand. */
export const CONTENT_UPDATE_SOURCE = "content-update";

/** Whom a skill is resolved for. */
export interface SkillActor {
  workspace_id: string;
  person_id: string;
  department_id?: string;
  position_id?: string;
  role_id?: string;
}

/** Which of a tier's records is meant. `scope_id` counts for departments, positions and roles, `owner` for persons. */
export interface SkillScope {
  workspace_id?: string;
  scope_id?: string;
  owner?: string;
}

/** One layer of a skill, as whole sections. */
export interface SkillRecord extends SkillScope {
  name: string;
  tier: SkillTier;
  version: string;
  /** Ids. */
  evals: string[];
  sections: SkillSection[];
  base?: unknown;
  source?: { package: string; version: string };
}

export interface OverlayOp {
  op: "append" | "replace" | "remove";
  section_id: string;
  body?: string;
  /** For a section that no layer below has, and that the operation therefore starts. */
  heading?: string;
  origin?: string;
}

/** One owner's changes to single sections of a skill. */
export interface SkillOverlay {
  skill: string;
  tier: SkillTier;
  /** As `overlayOwnerOf` gives it. */
  owner: string;
  /** Role ids, position ids and people recur in other brands, so the owner alone names no layer. */
  workspace_id: string;
  ops: OverlayOp[];
  /** The skill's version that the operations were written against. */
  base_version: string;
  /** How often it was stored. */
  version: number;
}

/** The personal overlay of somebody who has left. */
export interface ArchivedOverlay extends Omit<SkillOverlay, "tier"> {
  from_tier: SkillTier;
  archived_at: string;
  reason?: string;
  /** Who took over their work, and may adopt it. */
  successor?: string;
}

/** Of every tier but "package". */
export interface UpperLayers {
  records: SkillRecord[];
  overlays: SkillOverlay[];
}

const SCOPE_MEMBERS = { department: "department_id", position: "position_id", role: "role_id" } as const;

function isScoped(tier: SkillTier): tier is keyof typeof SCOPE_MEMBERS {
  return Object.hasOwn(SCOPE_MEMBERS, tier);
}

export function scopeOfActor(tier: SkillTier, actor: SkillActor): SkillScope {
  const { workspace_id, person_id } = actor;
  return { workspace_id, owner: person_id, scope_id: isScoped(tier) ? actor[SCOPE_MEMBERS[tier]] : undefined };
}

export function overlayOwnerOf(tier: SkillTier, actor: SkillActor): string {
  if (tier === "package") return "package";
  if (tier === "personal") return actor.person_id;
  return scopeOfActor(tier, actor).scope_id ?? actor.workspace_id;
}

export function recordKey(name: string, tier: SkillTier, { workspace_id, scope_id, owner }: SkillScope): string {
  const within = isScoped(tier) ? scope_id : undefined;
  return JSON.stringify([name, tier, workspace_id, tier === "personal" ? owner : within]);
}

export function overlayKey(skill: string, tier: SkillTier, owner: string, workspace_id: string): string {
  return JSON.stringify([skill, tier, workspace_id, owner]);
}

export function isContentUpdate({ source }: SkillRecord): boolean {
  return source?.package === CONTENT_UPDATE_SOURCE;
}

const TIER_DIRECTORIES = { department: "departments", position: "positions", role: "roles", personal: "people" };

/** Where a scope's skill files lie, below the directory that holds them all. */
export function skillScopeDir(tier: SkillTier, scope_id = ""): string {
  if (tier === "package") return "skills";
  if (tier === "company") return "skills/company";
  return `skills/${TIER_DIRECTORIES[tier]}/${scope_id && encodeFileName(scope_id)}`;
}
