/*
 * Applies and undoes skill changes that were decided on cards. Both directions go through
 * `replace`, which checks that the overlay still has the operations expected on one side and then
 * writes those of the other. Applying reports a refusal as a failed result, while undoing throws
 * it.
 */
import { ApiError } from "@plenvaro/api";
import { canonicalJson, type ChangeRecord, type ExecutionResult } from "@plenvaro/contracts";
import { type MemorySkillRegistry, OverlayOpSchema, type SkillOverlay, TIER_ORDER } from "@plenvaro/skills";
import { type CurrentFacts, mandateHash } from "@plenvaro/txn";
import { z } from "zod";
import type { Brand } from "../assembly/brand.ts";

/**
 * Changes of the kind "skill_overlay". The target is `{ type: "skill", id }`. `after` is the overlay to be, and `before`
 * has the operations that stood, or nothing where there was no overlay. So `before` is all that an undo needs.
 */
export interface OverlayChanges {
  facts(): CurrentFacts;
  apply(change: ChangeRecord): ExecutionResult;
  undo(change_id: string): SkillOverlay;
}

const Side = z.object({ ops: z.array(OverlayOpSchema).default([]), base_version: z.string().optional() });
/**
 * The packaged tier is excluded, so no card can change a skill as it was shipped.
 */
const OverlayChange = z.object({
  target: z.object({ type: z.literal("skill"), id: z.string() }),
  before: Side,
  after: Side.extend({ tier: z.enum(TIER_ORDER).exclude(["package"]), owner: z.string() }),
});

export function createOverlayChanges(brand: Brand, registry: MemorySkillRegistry): OverlayChanges {
  /** Never over what somebody has written meanwhile. */
  function replace(change: ChangeRecord, from: "before" | "after", to: "before" | "after"): SkillOverlay {
    const sides = OverlayChange.safeParse(change).data;
    if (!sides) throw new ApiError("invalid_input", "这张卡里不是一次技能改动");
    // Tier and owner come from `after` in both directions, because `before` doesn't carry them.
    const [skill, { tier, owner }] = [sides.target.id, sides.after];
    const current = registry.getOverlay(skill, tier, owner, brand.id);
    // An overlay that doesn't exist counts as one with no operations, so a first change with an
    // empty `before` passes. If somebody has added an operation since, the lists differ and
    // nothing is written.
    if (canonicalJson(current?.ops ?? []) !== canonicalJson(sides[from].ops)) {
      throw new ApiError("conflict", "这一层的技能后来又改过了");
    }
    // A side without a version takes that of the current overlay, and "0.0.0" where there is none.
    const { ops, base_version = current?.base_version ?? "0.0.0" } = sides[to];
    return registry.setOverlay({ skill, tier, owner, workspace_id: brand.id, ops, base_version });
  }

  return {
    facts: () => ({ mandate_hash: mandateHash({ caps: {} }) }),

    apply(change) {
      try {
        replace(change, "before", "after");
        return { status: "ok", readback: "local" };
      } catch (error) {
        if (!(error instanceof ApiError)) throw error;
        // Trying again would meet the same mismatch, so the failure is marked as not retryable.
        return { status: "failed", error: { message: error.message, retryable: false } };
      }
    },

    undo(change_id) {
      const change = brand.cards.requireChange(change_id);
      if (change.kind !== "skill_overlay" || change.status !== "applied") {
        throw new ApiError("conflict", "只能撤销已经生效的技能改动");
      }
      return replace(change, "after", "before");
    },
  };
}
