import {
  hasRealDeadline,
  MANDATE_DECIDER,
  OPEN_APPROVAL_STATES,
  type ApprovalInput,
  type ApprovalItem,
  type ApprovalState,
} from "@plenvaro/contracts";
import { aboutCard, emitCreated, originOf } from "../announcing.ts";
import { applyApproved } from "../execution/applying.ts";
import { autoApprovable } from "./auto-approval.ts";
import { expiryOf } from "./card-lifetime.ts";
import { provenanceOf, snapshotOf } from "../execution/execution-snapshot.ts";
import { assertOwnChanges, linkCard, supersedeChange, writeApprovedMarker } from "../changes/linked-change.ts";
import { approvedDuplicateOf, repeatsEarlierDraft } from "./duplicate-proposal.ts";
import { changeIdOf } from "./payload.ts";
import { isBlocked, runPrecheck } from "./precheck.ts";
import { normalizeCreateInput, payloadOfCard, underCurrentTerms, type Proposal } from "./proposal.ts";
import { updateRevision } from "./revising.ts";
import { route, routingFor } from "./routing.ts";
import type { Announce, TxnRuntime } from "../runtime.ts";

/**
 * Turns a proposal into a card, or into a new version of the open card with the same key. The duplicate of a card that
 * is about to be applied gives that card back. `complete` can add what has to be decided and written together with the card.
 */
export async function create(
  runtime: TxnRuntime,
  input: ApprovalInput,
  complete: (input: ApprovalInput) => ApprovalInput = (proposed) => proposed,
): Promise<ApprovalItem> {
  const precheck = runPrecheck(input);
  // Should that card be closed meanwhile, what was meant as its next version must not pass alone on a new one.
  const wasRevision = openCardLike(runtime, input) !== undefined;
  const outward = await runtime.opts.outward?.check(input);
  const gate = isBlocked(precheck) ? undefined : await runtime.opts.gate?.(input);
  const routing = await routingFor(runtime, input);
  const item = await runtime.commit((announce) => {
    const proposalOf = (proposed: ApprovalInput): Proposal => ({
      input: normalizeCreateInput({ ...proposed, routing }),
      precheck,
      outward,
    });
    const open = openCardLike(runtime, input);
    assertOwnChanges(runtime, { ...input, id: open?.id, kind: open?.kind ?? input.kind });
    if (isBlocked(precheck)) return createCard(runtime, announce, proposalOf(input), "blocked");
    const duplicate = approvedDuplicateOf(runtime, input);
    if (duplicate) return duplicate;
    // First, since `complete` counts what other changes hold of the budget.
    if (open) supersedeChange(runtime, announce, open, input);
    const completed = underCurrentTerms(complete(input));
    const proposal = proposalOf(gate?.judge(completed) ?? completed);
    const passesAlone = !open && !wasRevision && mandateApproves(runtime, proposal);
    const card = open
      ? updateRevision(runtime, announce, open, proposal)
      : createCard(runtime, announce, proposal, passesAlone ? "auto_approved" : "pending");
    gate?.record?.(card);
    return card;
  });
  if (item.state !== "auto_approved") return item;
  await applyApproved(runtime, item);
  return runtime.store.getApproval(item.id) ?? item;
}

function openCardLike({ store }: TxnRuntime, { workspace_id, dedupe_key }: ApprovalInput): ApprovalItem | undefined {
  if (dedupe_key === undefined) return undefined;
  return store.listApprovals({ workspace_id, dedupe_key, state: OPEN_APPROVAL_STATES })[0];
}

function mandateApproves(runtime: TxnRuntime, { input, precheck, outward }: Proposal): boolean {
  const change_id = input.context?.change_id;
  const change = change_id === undefined ? undefined : runtime.store.getChange(change_id);
  // The mandate approves only the change that is being staged with this very card.
  const isFresh =
    change?.status === "staged" && change.approval_item_id === undefined && change.id === changeIdOf(input);
  const isApprovable = autoApprovable({ input, precheck, outward, change: isFresh ? change : undefined });
  return isApprovable && !repeatsEarlierDraft(runtime, input);
}

function createCard(runtime: TxnRuntime, announce: Announce, proposal: Proposal, wanted: ApprovalState): ApprovalItem {
  const { store, policy } = runtime;
  const selected = wanted === "auto_approved" && runtime.sample() < policy.sampling_share;
  const state = selected ? "pending" : wanted;
  const item = materialize(runtime, proposal, state);
  item.automation.sampling.selected = selected;
  store.putContext(item.id, proposal.input.context ?? {});
  linkCard(runtime, item);
  if (state === "auto_approved") return approveByMandate(runtime, announce, item);
  emitCreated(announce, item);
  if (state === "pending") return route(runtime, announce, item);
  store.putApproval(item);
  return item;
}

function approveByMandate(runtime: TxnRuntime, announce: Announce, item: ApprovalItem): ApprovalItem {
  const approved: ApprovalItem = {
    ...item,
    automation: { ...item.automation, auto_approved: true },
    decision: { action: "approve", by: MANDATE_DECIDER, at: item.created_at, via: MANDATE_DECIDER },
  };
  runtime.store.putApproval(approved);
  writeApprovedMarker(runtime, announce, approved, MANDATE_DECIDER, item.created_at);
  announce("approval.auto_approved", {
    ...aboutCard(item),
    actor: { kind: "system", id: MANDATE_DECIDER },
    correlation: originOf(item),
    payload: { kind: item.kind, title: item.title, proposer: { ...item.proposer } },
  });
  return approved;
}

/** The card of a proposal. State, decision and deliveries are set here, whatever the proposal claims. */
function materialize(runtime: TxnRuntime, { input, precheck, outward }: Proposal, state: ApprovalState): ApprovalItem {
  const { context = {}, automation, links, expires_at, live: _live, ...members } = input;
  const now = runtime.now();
  const card = {
    ...members,
    id: runtime.newId("apr"),
    schema_version: 1,
    revision: 1,
    state,
    payload: payloadOfCard(input.payload, precheck),
    autonomy_tag: input.autonomy_tag ?? context.autonomy_tag,
    evidence: { ...input.evidence, precheck: precheck.precheck },
    automation: { ...automation, auto_approved: false, sampling: { ...automation.sampling, selected: false } },
    deliveries: [],
    links: { children: [], ...links },
    outward_check: outward,
    // A proposal that was made from an earlier card can still carry that card's decision and apply record.
    decision: undefined,
    apply: undefined,
    snooze_count: undefined,
    execution_context: provenanceOf(context),
    created_at: now,
    updated_at: now,
  };
  return {
    ...card,
    expires_at: hasRealDeadline(card.kind, card.payload) ? (expires_at ?? expiryOf(runtime, card)) : undefined,
    execution_snapshot: snapshotOf(runtime, card, context),
  };
}
