import type { MemorySkillRegistry, OverlayOp, SkillOverlay } from "@plenvaro/skills";
import type { Lesson } from "../lesson.ts";
import type { LearningPool } from "../pool/learning-pool.ts";
import { LEARNED_HEADING, type LessonProposal, OPTION_NONE, saysTheSame } from "./proposals.ts";

/** The origin of an operation that a lesson wrote. */
export const LEARNED_ORIGIN = "learned";

export interface LessonDecision {
  workspace_id: string;
  proposal: LessonProposal;
  action: "accept" | "reject";
  /** Who decided, and whose personal layer takes the rule. */
  by: string;
  at: string;
  selected_option_id?: string;
  edited_text?: string;
}

export type LessonOutcome =
  | { status: "applied"; ops: OverlayOp[]; skill_version: number }
  | { status: "rejected"; ops: []; blacklisted: string[] };

export interface LearningStores {
  registry: MemorySkillRegistry;
  pool: LearningPool;
}

export type LayerName = Pick<SkillOverlay, "workspace_id" | "skill" | "tier" | "owner">;

/** The skill and the pool are stored apart, so after a crash it is called again: the rule is then not added twice. */
export function applyLessonDecision(decision: LessonDecision, { registry, pool }: LearningStores): LessonOutcome {
  const { workspace_id, proposal, by, at, selected_option_id, edited_text } = decision;
  const lessons = pool.getMany(proposal.lessons);
  const keys = keysOf(proposal, pool);
  if (decision.action === "reject" || selected_option_id === OPTION_NONE) {
    for (const semantic_key of keys)
      pool.store.reject({ workspace_id, semantic_key, rejected_by: by, rejected_at: at });
    for (const { id } of lessons) pool.mark(id, "ignored", at);
    return { status: "rejected", ops: [], blacklisted: keys };
  }

  const { skill, section_id, options, proposed_text } = proposal;
  const body = edited_text ?? options.find(({ id }) => id === selected_option_id)?.body ?? proposed_text;
  // The heading shows only when the section is gone.
  const op: OverlayOp = { op: "append", section_id, heading: LEARNED_HEADING, body, origin: LEARNED_ORIGIN };
  const { version } = addOnce(registry, { workspace_id, skill, tier: "personal", owner: by }, op);
  liftRejection(workspace_id, proposal, pool);
  accept(pool, lessons, body, at);
  return { status: "applied", ops: [op], skill_version: version };
}

/** More of what a person has agreed to needs no second card, and speaks for a promotion. */
export function acceptRepeats(pool: LearningPool, ids: readonly string[], at: string): void {
  const repeats = pool.getMany(ids);
  const [head] = repeats;
  if (!head) return;
  const accepted = pool.list({ workspace_id: head.workspace_id, status: "accepted" });
  const agreed = accepted.find((lesson) => saysTheSame(head, lesson));
  if (agreed) accept(pool, repeats, agreed.text, at);
}

/** They all take the words that the person agreed to, which a promotion carries on. */
function accept(pool: LearningPool, lessons: readonly Lesson[], text: string, at: string): void {
  for (const { id } of lessons) {
    pool.reword(id, text, at);
    pool.mark(id, "accepted", at);
  }
}

export function liftRejection(workspace_id: string, proposal: LessonProposal, pool: LearningPool): void {
  for (const key of keysOf(proposal, pool)) pool.store.liftRejection(workspace_id, key);
}

export function addOnce(registry: MemorySkillRegistry, layer: LayerName, op: OverlayOp): SkillOverlay {
  const { workspace_id, skill, tier, owner } = layer;
  const overlay = registry.getOverlay(skill, tier, owner, workspace_id);
  if (overlay?.ops.some(({ section_id, body }) => section_id === op.section_id && body === op.body)) return overlay;
  const base_version = overlay?.base_version ?? registry.peek(skill, "package", { workspace_id })?.version ?? "0.0.0";
  return registry.setOverlay({ ...layer, base_version, ops: [...(overlay?.ops ?? []), op] });
}

function keysOf({ semantic_key, lessons }: LessonProposal, pool: LearningPool): string[] {
  return [...new Set([semantic_key, ...pool.getMany(lessons).map((lesson) => lesson.semantic_key)])];
}
