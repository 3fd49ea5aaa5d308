/*
 * Reads and changes a brand's message rules on behalf of a person. Changes start from a visible
 * rule or a cleaned draft and end in save, which raises the revision, stores missing labels and
 * the rule, appends an event and tells colleagues. Deletion only stamps the rule, so it stays in
 * the store and can be restored for a limited time. The revision guards edits: one based on an
 * older state is refused.
 */
import { randomUUID } from "node:crypto";
import { ApiError } from "@plenvaro/api";
import {
  DIGEST_SYSTEM_RULE_ID,
  sanitizeRuleDraft,
  type MessageRule,
  type RuleContext,
  type RuleDraft,
} from "@plenvaro/channels/messages";
import { DAY_MS } from "@plenvaro/contracts/durations";
import type { InboxContext, Person } from "../context.ts";
import { positionOptions } from "../handing/positions.ts";
import { digestRuleOf } from "./digest.ts";
import { noticeOfMessageRule, type RuleChange } from "./notices.ts";

/** How long a deletion can be undone. */
export const RESTORABLE_MS = 30 * DAY_MS;

/**
 * The rule's parts are unknown because they come in unchecked; cleaned turns them into a valid
 * draft.
 */
export interface RuleChanges extends Partial<Record<"name" | "scope" | "when" | "actions", unknown>> {
  /** That of the rule as the person saw it. */
  revision: number;
  origin_text?: string | undefined;
  enabled?: boolean | undefined;
  /** Of the digest rule. */
  time?: string | undefined;
}

/**
 * A new rule has no revision to compare with, since create starts it at 0 and save makes that 1.
 */
export type NewRule = Omit<RuleChanges, "revision" | "time">;

export function ruleContextOf(context: InboxContext): RuleContext {
  const { store, slots, brand, chart } = context;
  return {
    positions: positionOptions(context),
    labels: store.labels().map(({ id, name_zh }) => ({ id, name_zh })),
    sinks: slots.recordSinks?.(brand).list() ?? [],
    personName: chart.personName,
  };
}

/**
 * A personal rule is visible to its author alone, any other to everyone.
 */
export function isVisible(rule: MessageRule, { person_id }: Person): boolean {
  return rule.scope.kind !== "personal" || rule.by === person_id;
}

/**
 * The limit is inclusive, so exactly 30 days still counts. A rule that isn't deleted gives false.
 */
export function isRestorable(deleted_at: string | undefined, now: string): boolean {
  return deleted_at !== undefined && Date.parse(now) - Date.parse(deleted_at) <= RESTORABLE_MS;
}

/** A brand's message rules. The store is read at every use, so there is no cache to go stale. */
export function createMessageRuleService(context: InboxContext) {
  const { brand, store } = context;

  // Deleted rules are returned too, which restore relies on; use requireLive where only a live
  // rule will do. A rule hidden from the person looks the same as a missing one.
  function find(actor: Person, id: string): MessageRule | undefined {
    const rule =
      id === DIGEST_SYSTEM_RULE_ID ? digestRuleOf(context) : store.messageRules().find((one) => one.id === id);
    return rule && isVisible(rule, actor) ? rule : undefined;
  }

  function requireLive(actor: Person, id: string): MessageRule {
    const rule = find(actor, id);
    if (!rule || rule.deleted_at) throw new ApiError("not_found", "没有这条规则（可能已经删了）");
    return rule;
  }

  function cleaned(draft: NewRule, refusal: string): RuleDraft {
    const valid = sanitizeRuleDraft(draft, draft.origin_text ?? "", ruleContextOf(context));
    if (!valid) throw new ApiError("invalid_input", refusal);
    return valid;
  }

  function save(
    { person_id }: Person,
    draft: Omit<MessageRule, "updated_by" | "updated_at">,
    change: RuleChange,
  ): MessageRule {
    // Callers pass the revision they started from, and it is raised only here.
    const rule = { ...draft, revision: draft.revision + 1, updated_by: person_id, updated_at: brand.clock.now() };
    const known = new Set(store.labels().map(({ id }) => id));
    for (const action of rule.actions) {
      // A label the store doesn't know is created with its id as its name, before the rule that
      // refers to it is stored.
      if (action.type === "label" && !known.has(action.label))
        store.putLabel({ id: action.label, name_zh: action.label });
    }
    store.putMessageRule(rule);
    brand.events.append({
      type: `message_rule.${change}`,
      actor: { kind: "person", id: person_id },
      subject: { type: "message_rule", id: rule.id },
      payload: {
        actions: rule.actions.map(({ type }) => type),
        conditions: rule.when.conditions.map(({ type }) => type),
      },
    });
    noticeOfMessageRule(context, person_id, change, rule);
    return rule;
  }

  return {
    find,
    requireLive,

    create(actor: Person, draft: NewRule, id = `mrule_${randomUUID()}`): MessageRule {
      const valid = cleaned(draft, "这条规则缺条件或缺动作（外发动作不收），没建。");
      // The new rule goes last. The 0 covers an empty store, where the first rule gets order 1,
      // and deleted rules still count.
      const order = Math.max(0, ...store.messageRules().map((rule) => rule.order)) + 1;
      const origin = { by: actor.person_id, created_at: brand.clock.now() };
      return save(actor, { ...valid, ...origin, id, enabled: draft.enabled ?? true, order, revision: 0 }, "created");
    },

    update(actor: Person, id: string, { revision, enabled, time, ...changes }: RuleChanges): MessageRule {
      const rule = requireLive(actor, id);
      // If two people open revision 5 and one saves, the stored rule is at 6 and the other's
      // change is refused.
      if (rule.revision !== revision) throw new ApiError("conflict", "这条规则刚被改过，看一眼现在的样子再改。");
      // For the digest rule only the time and the enabled switch can change; other fields sent
      // along are ignored. For the rest, changes are laid over the stored rule and the whole is
      // checked again, so a partial change can't leave an incomplete rule.
      const changed =
        id === DIGEST_SYSTEM_RULE_ID
          ? { time: time ?? rule.time }
          : cleaned({ ...rule, ...changes }, "这条规则缺条件或缺动作（外发动作不收），没改。");
      return save(actor, { ...rule, ...changed, enabled: enabled ?? rule.enabled }, "updated");
    },

    remove(actor: Person, id: string): MessageRule {
      if (id === DIGEST_SYSTEM_RULE_ID) throw new ApiError("invalid_input", "每日简报删不了，可以关掉。");
      return save(
        actor,
        { ...requireLive(actor, id), deleted_at: brand.clock.now(), deleted_by: actor.person_id },
        "deleted",
      );
    },

    restore(actor: Person, id: string): MessageRule {
      const rule = find(actor, id);
      // A live rule fails this test as well, so restoring one gives the same error as an unknown
      // id.
      if (!rule || !isRestorable(rule.deleted_at, brand.clock.now())) {
        throw new ApiError("not_found", "没有这条删掉的规则（可能太久了）");
      }
      // Restoring goes through save like any change, so the revision rises and edits begun before
      // the deletion no longer fit.
      return save(actor, { ...rule, deleted_at: undefined, deleted_by: undefined }, "restored");
    },
  };
}

export type RuleService = ReturnType<typeof createMessageRuleService>;
