/*
 * Keeps the policy that says whether a tag's cards may go ahead without a person. The changing
 * methods go through change, which fetches or creates the policy with ensurePolicy, lays the new
 * members over it and writes the whole row back. Demotion also runs up the tag's ancestors, in one
 * transaction. Rules on when a tag may be promoted are left to the callers, except for the hard
 * ceiling, which is enforced here.
 */
import { DAY_MS } from "@plenvaro/contracts/durations";
import type { SqlRow, Store } from "@plenvaro/core";
import { ancestorKeysOf, partsOf, type TagLevel } from "../tags/taxonomy.ts";
import { DEFAULT_AUTONOMY_PROMOTION_THRESHOLDS as DEFAULTS } from "./records.ts";
import type { TagFacts, TagPolicy, TagRef } from "./records.ts";
import { cellsOf, replaceInto, withoutNulls } from "./rows.ts";

type Change = TagFacts & { at: string };
export type Promotion = Change &
  Pick<TagPolicy, "min_confidence" | "daily_cap" | "promotion_card_id"> & { promoted_by: string };
export type Demotion = TagRef & { at: string; reason: string; by?: string | undefined; cooldown_days?: number };

/**
 * put replaces the whole row, so a member of TagPolicy that is missing here would be lost at the
 * next change of any kind.
 */
const COLUMNS = [
  ...(["workspace_id", "role_id", "tag_key", "level", "hard_ceiling", "state", "min_confidence", "daily_cap"] as const),
  ...(["cooldown_until", "promoted_at", "promoted_by", "promotion_card_id", "locked_at", "locked_by"] as const),
  ...(["demoted_at", "demoted_by", "demoted_reason", "updated_at"] as const),
];

/**
 * The code lets a caller tell this refusal from other errors without reading the message.
 */
export class HardCeilingError extends Error {
  readonly code = "hard_ceiling";

  constructor(tag_key: string) {
    super(`hard_ceiling tag cannot be promoted: ${tag_key}`);
  }
}

/** Whether the cards of a tag may do without a person. Every change first makes the policy where there is none. */
export function tagPoliciesIn(store: Store) {
  const one = store.prepare("SELECT * FROM tag_policies WHERE workspace_id = ? AND role_id = ? AND tag_key = ?");
  const ofBrand = store.prepare("SELECT * FROM tag_policies WHERE workspace_id = ? ORDER BY role_id, level, tag_key");
  const replace = store.prepare(replaceInto("tag_policies", COLUMNS));

  function getPolicy(workspace_id: string, role_id: string, tag_key: string): TagPolicy | undefined {
    const row = one.get(workspace_id, role_id, tag_key);
    return row && policyOf(row);
  }

  function listPolicies(workspace_id: string, role_id?: string): TagPolicy[] {
    const policies = ofBrand.all(workspace_id).map(policyOf);
    return policies.filter((policy) => role_id === undefined || policy.role_id === role_id);
  }

  // Members that are undefined are written as NULL, which is how a change clears them.
  function put(policy: TagPolicy): TagPolicy {
    replace.run(...cellsOf(policy, COLUMNS));
    return policy;
  }

  function ensurePolicy(input: TagFacts & { now: string }): TagPolicy {
    const { workspace_id, role_id, tag_key, hard_ceiling = false, now } = input;
    const stored = getPolicy(workspace_id, role_id, tag_key);
    if (!stored) {
      // The level given counts only when the policy is made; a stored one is kept.
      const level = input.level ?? levelOf(partsOf(tag_key).length);
      const terms = { min_confidence: DEFAULTS.default_min_confidence, daily_cap: DEFAULTS.default_daily_cap };
      return put({ workspace_id, role_id, tag_key, level, hard_ceiling, state: "manual", ...terms, updated_at: now });
    }
    // With a stored ceiling, only a promoted state needs mending. Without one, the input can raise
    // it but not lower it: a false or absent hard_ceiling leaves the stored policy as it is.
    const breaksCeiling = stored.hard_ceiling ? stored.state === "promoted_auto" : hard_ceiling;
    return breaksCeiling ? put({ ...stored, hard_ceiling: true, state: unpromoted(stored), updated_at: now }) : stored;
  }

  function change(input: Change, membersOf: (policy: TagPolicy) => Partial<TagPolicy>): TagPolicy {
    // This may already write: a newly told ceiling is stored and a promotion undone before
    // membersOf sees the policy.
    const policy = ensurePolicy({ ...input, now: input.at });
    // membersOf comes after the stored policy so that an explicit undefined wins, as when a
    // promotion ends the cool-down.
    return put({ ...policy, ...membersOf(policy), updated_at: input.at });
  }

  function demote(input: Demotion): TagPolicy {
    // `by` is passed on even when undefined, so a demotion by the breaker wipes the name left by
    // an earlier one.
    const demotion = { demoted_at: input.at, demoted_by: input.by, demoted_reason: input.reason };
    return change(input, () => ({ state: "demoted", ...demotion, cooldown_until: cooldownEnd(input) }));
  }

  return {
    getPolicy,
    listPolicies,
    ensurePolicy,

    findPoliciesByTagKey: (workspace_id: string, tag_key: string, role_id?: string): TagPolicy[] =>
      listPolicies(workspace_id, role_id).filter((policy) => policy.tag_key === tag_key),

    /** It looks at neither state nor cool-down: whoever calls it does. */
    promoteTag: (input: Promotion): TagPolicy =>
      change(input, ({ hard_ceiling, promotion_card_id }) => {
        // Throwing here keeps the new terms from being written, though a ceiling first told by
        // this very input has already been stored by ensurePolicy.
        if (hard_ceiling) throw new HardCeilingError(input.tag_key);
        return {
          state: "promoted_auto",
          min_confidence: input.min_confidence,
          daily_cap: Math.max(1, Math.trunc(input.daily_cap)),
          cooldown_until: undefined,
          promoted_at: input.at,
          promoted_by: input.promoted_by,
          promotion_card_id: input.promotion_card_id ?? promotion_card_id,
        };
      }),

    // Leaves the state alone. applyPromotionAnswer later compares this id to recognise an answer
    // it has already carried out.
    setPromotionCardId(input: Change & { card_id: string }): void {
      change(input, () => ({ promotion_card_id: input.card_id }));
    },

    // Takes back a promotion but leaves "locked" and "demoted" standing, and starts a new
    // cool-down in each case.
    deferTag: (input: Change & { cooldown_days?: number }): TagPolicy =>
      change(input, (policy) => ({ state: unpromoted(policy), cooldown_until: cooldownEnd(input) })),

    lockTag: (input: Change & { by: string }): TagPolicy =>
      change(input, () => ({ state: "locked", locked_at: input.at, locked_by: input.by })),

    /** Takes the promoted tags above it along. */
    demoteTag: (input: Demotion): TagPolicy =>
      store.transaction(() => {
        // Tells an ancestor's record which tag below it failed and why, as in
        // "child_demoted:order.shipping.other:rejected:" followed by the card's id.
        const reason = `child_demoted:${input.tag_key}:${input.reason}`;
        for (const tag_key of ancestorKeysOf(input.tag_key)) {
          const ancestor = getPolicy(input.workspace_id, input.role_id, tag_key);
          // Ancestors that aren't promoted keep their state and get no cool-down, whereas the tag
          // itself is demoted whatever its state.
          if (ancestor?.state === "promoted_auto") demote({ ...input, tag_key, reason });
        }
        return demote(input);
      }),
  };
}

function unpromoted({ state }: TagPolicy): TagPolicy["state"] {
  return state === "promoted_auto" ? "manual" : state;
}

/**
 * Counted from the time of the event, not from the clock, so handling the same event again gives
 * the same end. With the default of 14 days, an event on the 1st ends its cool-down on the 15th at
 * the same time of day.
 */
function cooldownEnd({ at, cooldown_days = DEFAULTS.cooldown_days }: { at: string; cooldown_days?: number }): string {
  return new Date(Date.parse(at) + cooldown_days * DAY_MS).toISOString();
}

/**
 * Serves both stored cells and the number of parts in a key. Anything but 1 or 2 becomes 3, so a
 * key of four parts is level 3 as well.
 */
function levelOf(level: unknown): TagLevel {
  return level === 1 || level === 2 ? level : 3;
}

/**
 * Dropping NULLs matters beyond tidiness: isCoolingDown tests for undefined, and default values in
 * destructuring don't apply to null.
 */
function policyOf(row: SqlRow): TagPolicy {
  return { ...withoutNulls(row), level: levelOf(row.level), hard_ceiling: row.hard_ceiling === 1 } as TagPolicy;
}
