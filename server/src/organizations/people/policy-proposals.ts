/*
 * Lets a change of the workspace policy be proposed, decided by card, and undone. A proposal is
 * stored under its card's id, with the proposed policy and the one to go back to as JSON.
 * `onDecided` applies or rejects it, and `undoPolicyChange` restores the earlier policy as long as
 * the applied one still stands.
 */
import { isDeepStrictEqual } from "node:util";
import { ApiError, type PolicyChange, type PolicyPort, type PolicyProposalView } from "@plenvaro/api";
import { policyChange } from "@plenvaro/api/routes/people/policy";
import type { JsonValue } from "@plenvaro/contracts";
import type { WorkspacePolicy } from "@plenvaro/contracts/team";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import { everyOwner, isNewOutcome, isOwnersDecision, ownersCard, type DecidedCard } from "../org-cards.ts";
import type { PeopleContext } from "./people-context.ts";

interface PolicyProposal extends Omit<PolicyProposalView, "after"> {
  kind: "policy";
  /** The proposed policy, and the one before it, as JSON. */
  doc: string;
  /**
   * Set when proposing and renewed when applying, since the policy may have changed between the
   * two.
   */
  undo_doc: string;
}

const TARGET = "workspace_policy";

export function createPolicyProposals({ brand, org, store }: PeopleContext): {
  port: PolicyPort;
  onDecided(card: DecidedCard): void;
} {
  const { policies } = brand.server.roles;
  const proposals = store.records("policy_proposals", (_: PolicyProposal) => ({}));
  // Fills in an empty list of duties for readers. The comparisons below use the stored policy
  // instead, where the key may be absent.
  const policy = () => ({ separation_of_duties: [], ...policies.get(brand.id) });

  function save(proposal: PolicyProposal): PolicyProposalView {
    proposals.put(proposal);
    return viewOf(proposal);
  }

  const port: PolicyPort = {
    policy,
    policyProposals: () => proposals.list().toReversed().map(viewOf),

    async proposePolicyChange(actor, input) {
      const undo_doc = JSON.stringify(policies.get(brand.id));
      const doc = JSON.stringify(changed(policy(), input));
      // The round trip through JSON makes a plain copy and drops keys that are undefined.
      const before = JSON.parse(JSON.stringify(policy())) as JsonValue;
      const { id, created_at } = await brand.cards.propose({
        ...ownersCard(everyOwner(org)),
        kind: "policy_change",
        title: "改公司策略层",
        summary: "改的是公司的授权额度、总量上限或谁审谁。批了以后整个工作区都照新的来。",
        payload: { target: TARGET, before, after: JSON.parse(doc) as JsonValue, affected: [] },
        proposer: { kind: "person", id: actor.person_id },
        subject: { object: { type: TARGET, id: brand.id } },
      });
      org.emit(actor, "policy.proposed", { proposal_id: id });
      return save({ id, kind: "policy", status: "pending", doc, undo_doc, proposed_by: actor.person_id, created_at });
    },

    undoPolicyChange(actor, id) {
      const proposal = proposals.get(id);
      if (!proposal) throw new ApiError("not_found", `没有这条提议：${id}`);
      if (proposal.status !== "applied") throw new ApiError("conflict", "这条提议没有生效，不用撤销");
      // If another change came later, putting the old policy back would wipe it out too, so
      // undoing is refused.
      if (!isDeepStrictEqual(policies.get(brand.id), policyOf(proposal.doc))) {
        throw new ApiError("conflict", "策略层后来又改过了，要改回去请再提一条");
      }
      policies.put(policyOf(proposal.undo_doc));
      org.emit(actor, "policy.undone", { proposal_id: id });
      return save({ ...proposal, status: "undone" });
    },
  };

  return {
    port,
    onDecided(card) {
      const proposal = proposals.get(card.id);
      if (!proposal || !isNewOutcome(card, proposal.status)) return;
      // False or undefined alike lead to a rejection: a decision that doesn't count as the
      // owners', or one that leaves no valid policy.
      const approved = isOwnersDecision(brand, card) && approvedPolicyOf(card, policyOf(proposal.doc));
      if (!approved) return proposals.put({ ...proposal, status: "rejected" });
      // Another proposal may have been applied meanwhile. What this one replaces is noted before it is gone.
      const current = policies.get(brand.id);
      // If the policy equals the approved one already, as after a crash between the next two
      // writes, the current one is no way back. The noted `undo_doc` is kept then, or undoing
      // would restore the very change it should remove.
      const undo_doc = isDeepStrictEqual(current, approved) ? proposal.undo_doc : JSON.stringify(current);
      proposals.put({ ...proposal, undo_doc });
      policies.put(approved);
      // `doc` now holds what was applied, including the decider's edits, because undoing compares
      // the current policy with it.
      proposals.put({ ...proposal, status: "applied", doc: JSON.stringify(approved), undo_doc });
      org.emit({ person_id: card.decision.by }, "policy.changed", { proposal_id: card.id });
    },
  };
}

/** Nothing where the decider wants the policy to stay, or has edited it into something that is no policy. */
function approvedPolicyOf({ state, decision }: DecidedCard, proposed: WorkspacePolicy): WorkspacePolicy | undefined {
  // An edited payload that isn't an object counts as no edit, so the proposal is taken as it was.
  const edit = isRecord(decision.edited_payload) ? decision.edited_payload : {};
  if (state === "rejected" || (decision.selected_option_id ?? edit.selected_option_id) === "before") return undefined;
  if (edit.after === undefined) return proposed;
  const edited = policyChange.safeParse(edit.after);
  // The edit is laid over the proposed policy, not the current one, so fields it leaves out keep
  // their proposed values.
  return edited.success ? changed(proposed, edited.data) : undefined;
}

/**
 * A field that the change leaves out keeps its value. An empty list of duties removes the key: a
 * policy with one rule, changed by `separation_of_duties: []`, comes out without it. Only these
 * four fields are carried over, and `workspace_id` can't be changed.
 */
function changed(policy: WorkspacePolicy, change: PolicyChange): WorkspacePolicy {
  const { mandates = policy.mandates, global_caps = policy.global_caps } = change;
  const { separation_of_duties = policy.separation_of_duties ?? [] } = change;
  const { workspace_id } = policy;
  return { workspace_id, mandates, global_caps, ...(separation_of_duties.length > 0 && { separation_of_duties }) };
}

function viewOf({ id, status, proposed_by, created_at, doc }: PolicyProposal): PolicyProposalView {
  return { id, status, proposed_by, created_at, after: policyOf(doc) };
}

function policyOf(doc: string): WorkspacePolicy {
  return JSON.parse(doc) as WorkspacePolicy;
}
