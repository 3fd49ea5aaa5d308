/*
 * Puts new content on a card that is still open, because the same thing was proposed again or
 * because somebody edits it. Both ways collect the changed members and end in nextVersion, which
 * keeps the old version, raises the revision, clears decision and assignee, and routes the card
 * anew. updateRevision runs inside its caller's commit and expects the linked change to be
 * superseded already. amend does its slow checks first, then opens its own commit and supersedes
 * the change there.
 */
import {
  isOpenApproval,
  type ApprovalItem,
  type CreationContext,
  type JsonValue,
  type Routing,
} from "@plenvaro/contracts";
import { emitCreated } from "../announcing.ts";
import { provenanceOf, snapshotOf } from "../execution/execution-snapshot.ts";
import { assertFitsChange, assertOwnChanges, linkCard, supersedeChange } from "../changes/linked-change.ts";
import { isBlocked, runPrecheck } from "./precheck.ts";
import { payloadOfCard, type Proposal } from "./proposal.ts";
import { route } from "./routing.ts";
import type { Announce, TxnRuntime } from "../runtime.ts";
import { TxnError } from "../txn-error.ts";

export interface Amendment {
  payload: JsonValue;
  title?: string;
  summary?: string;
}

/** The same thing was proposed again while its card is open. */
export function updateRevision(
  runtime: TxnRuntime,
  announce: Announce,
  existing: ApprovalItem,
  { input, precheck, outward }: Proposal,
): ApprovalItem {
  const { title, summary, payload, evidence, automation, proposer, context = {} } = input;
  // Once either version asks for separation of duties, the card keeps it; a later proposal can't
  // switch it off.
  const keepsDutiesApart = input.routing.separation_of_duties || existing.routing.separation_of_duties;
  // The recipients of the new proposal are not taken over: the card stays with those it has. The
  // first proposer stays too, unless duties are kept apart.
  const content = {
    title,
    summary,
    payload: payloadOfCard(payload, precheck),
    evidence: { ...evidence, precheck: precheck.precheck },
    automation: { ...existing.automation, ...automation, auto_approved: false, sampling: { selected: false } },
    outward_check: outward,
    autonomy_tag: input.autonomy_tag ?? context.autonomy_tag ?? existing.autonomy_tag,
    // Or somebody could approve their own proposal, by making it while another's card is open.
    ...(keepsDutiesApart && { proposer, routing: { ...existing.routing, separation_of_duties: true } }),
  };
  return nextVersion(runtime, announce, existing, content, context);
}

/** Puts other content on an open card. Nothing when the card is not open. */
export async function amend(runtime: TxnRuntime, id: string, patch: Amendment): Promise<ApprovalItem | undefined> {
  const before = runtime.store.getApproval(id);
  if (!before || !isOpenApproval(before)) return undefined;
  const { payload, title = before.title, summary = before.summary } = patch;
  const precheck = runPrecheck({ kind: before.kind, payload });
  // Unlike a blocked proposal, which create stores as a blocked card, a blocked edit throws and
  // leaves the open card as it was.
  if (isBlocked(precheck)) throw new TxnError("invalid_input", "这份改稿没过检查，卡没有改", precheck.precheck);
  const { outward } = runtime.opts;
  // A card with an earlier result is rechecked, one without gets its first check. With no checker
  // configured the result is undefined and replaces the earlier one, which belonged to other text.
  const outward_check = await (before.outward_check
    ? outward?.recheck(before, payload)
    : outward?.check({ ...before, payload }));
  return runtime.commit((announce) => {
    const item = runtime.store.getApproval(id);
    // Somebody decided or revised the card while its text was being examined.
    if (!item || !isOpenApproval(item) || item.revision !== before.revision) return undefined;
    assertOwnChanges(runtime, { ...item, payload });
    assertFitsChange(runtime, item, payload);
    supersedeChange(runtime, announce, item, { payload });
    const content = {
      title,
      summary,
      payload: payloadOfCard(payload, precheck),
      evidence: { ...item.evidence, precheck: precheck.precheck },
      outward_check,
    };
    return nextVersion(runtime, announce, item, content, runtime.store.getContext(id));
  });
}

function nextVersion(
  runtime: TxnRuntime,
  announce: Announce,
  existing: ApprovalItem,
  content: Partial<ApprovalItem>,
  context: CreationContext | undefined,
): ApprovalItem {
  const { store } = runtime;
  // Saved before the new version is built: a card at revision 3 is pushed as 3 and goes on as 4.
  store.pushRevision(existing);
  const next: ApprovalItem = {
    ...existing,
    ...content,
    revision: existing.revision + 1,
    state: "pending",
    decision: undefined,
    routing: unescalated(content.routing ?? existing.routing),
  };
  // Without a context the earlier snapshot and provenance are carried over by the spread. The
  // snapshot has to be in place before route, because each token issued there records its hash and
  // the new revision.
  if (context) {
    next.execution_snapshot = snapshotOf(runtime, next, context);
    next.execution_context = provenanceOf(context);
    store.putContext(next.id, context);
  }
  linkCard(runtime, next);
  emitCreated(announce, next);
  return route(runtime, announce, next);
}

/** A new version begins with those who were chosen for the card, and waits its time before others are asked. */
function unescalated(routing: Routing): Routing {
  return {
    ...routing,
    assignee: undefined,
    recipients: routing.recipients.filter(({ via }) => via !== "escalation"),
    escalation: { ...routing.escalation, escalated_at: [] },
  };
}
