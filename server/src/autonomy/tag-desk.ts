/*
 * Shows people the tags of the roles they answer for, and lets them take a tag back or report a
 * card that turned out badly. The list silently leaves out other roles, while both actions refuse
 * them with an error. Policies and decisions come from one shared ledger, and all calls are bound
 * to the brand's workspace and clock.
 */
import { ApiError, holdsOwnerRole } from "@plenvaro/api";
import type { TagsPort } from "@plenvaro/api/routes/autonomy";
import type { Actor } from "@plenvaro/contracts";
import type { Brand } from "../assembly/brand.ts";
import type { Server } from "../assembly/server.ts";
import { tripBreaker } from "./promotion/breaker.ts";
import { demoteTagWithAudit, type DemotionDeps } from "./promotion/demotion.ts";
import { labelOf, TAXONOMY } from "./tags/taxonomy.ts";

/** The holders of a role answer for its tags, and the brand's owners for all. */
export function answersForRole(server: Server, actor: Actor, role_id: string): boolean {
  const { person_id, workspace_id } = actor;
  return (
    holdsOwnerRole(server, actor) ||
    server.roles.assignments.listByPerson(person_id, { workspace_id, role_id }).length > 0
  );
}

/** What people see of a brand's tags, and do to them. */
export function createTagDesk({ id: workspace_id, server, clock }: Brand, deps: DemotionDeps): TagsPort {
  return {
    // The order of the spreads matters: statistics replace policy fields of the same name, and the
    // label and today's count replace both.
    list: (actor) =>
      deps.ledger
        .listPolicies(workspace_id)
        .filter(({ role_id }) => answersForRole(server, actor, role_id))
        .map((policy) => ({
          ...policy,
          ...deps.ledger.getTagStats(workspace_id, policy.role_id, policy.tag_key),
          label: labelOf(policy.tag_key, TAXONOMY.nodesForRole(policy.role_id)),
          auto_approved_today: deps.ledger.countDailyAutoApproved(
            workspace_id,
            policy.role_id,
            policy.tag_key,
            clock.now(),
          ),
        })),

    demote(actor, { tag_key, role_id: named, reason }) {
      const [known] = deps.ledger.findPoliciesByTagKey(workspace_id, tag_key, named);
      // Without a named role, the first policy found for the key decides, and the actor's own role
      // is the last resort.
      const role_id = named ?? known?.role_id ?? actor.role_id;
      const notFound = new ApiError("not_found", `未找到标签 ${tag_key} 对应的职责策略`);
      if (role_id === undefined) throw notFound;
      if (!answersForRole(server, actor, role_id))
        throw new ApiError("forbidden", `无权降级职责 ${role_id} 的标签自治设置`);
      // No card gets a mistyped key, or one of a whole branch. Answering "demoted" would leave the real tag sending.
      const isLeaf = TAXONOMY.nodesForRole(role_id).some(({ key, level }) => key === tag_key && level === 3);
      // A policy already in the ledger can be demoted even if the taxonomy has no such leaf.
      // Without one, the key must be a level 3 tag of the role.
      if (!known && !isLeaf) throw notFound;
      return demoteTagWithAudit(deps, { workspace_id, role_id, tag_key, reason, at: clock.now(), by: actor.person_id });
    },

    reportBadOutcome(actor, { card_id, note }) {
      const row = deps.ledger.getDecisionByCardId(card_id);
      // A card without a decision and a card of another workspace get the same answer, so the
      // error doesn't tell them apart.
      if (row?.workspace_id !== workspace_id) throw new ApiError("not_found", `这张卡没有自治标签：${card_id}`);
      const { role_id, tag_key } = row;
      if (!answersForRole(server, actor, role_id)) throw new ApiError("forbidden", `无权报告职责 ${role_id} 的卡`);
      // One instant serves the breaker, the recorded outcome and the policy, so their times agree.
      const now = clock.now();
      tripBreaker(deps, row, { reason: `bad_outcome:${card_id}`, happened_at: now, now });
      deps.ledger.recordNegativeOutcome({ id: row.id, note, at: now });
      return deps.ledger.ensurePolicy({ workspace_id, role_id, tag_key, now });
    },
  };
}
