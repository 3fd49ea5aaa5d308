/*
 * Stages changes together with their cards, and reads, lists and withdraws them. stage drafts the
 * change in memory and passes create a card and a callback. create runs that callback inside its
 * commit, so the mandate check, the stored change and the card belong together. The id of the
 * change is made before either is stored and links the two, through both the payload and the
 * context of the card.
 */
import {
  referenceKey,
  type ApprovalInput,
  type ChangeInput,
  type ChangeRecord,
  type JsonValue,
  type StageResult,
} from "@plenvaro/contracts";
import { aboutChange, personActor } from "../announcing.ts";
import { reservationFor } from "./budget.ts";
import { closeChange, isWaitingChange, putHoldingBudget, requireChange } from "./changes.ts";
import { mandateHash } from "../execution/execution-snapshot.ts";
import { checkMandate, CUMULATIVE_CAP, DAILY_SPEND_CAP } from "./mandate-check.ts";
import { cumulativePct } from "./price-change.ts";
import { changeIdOf } from "../cards/payload.ts";
import { create } from "../cards/proposing.ts";
import type { TxnRuntime } from "../runtime.ts";
import { TxnError } from "../txn-error.ts";
import type { ChangeFilter } from "../store/txn-store.ts";

type ChangeIdentity = Pick<ChangeRecord, "workspace_id" | "target" | "kind" | "field">;

export type ChangeLedgerImpl = ReturnType<typeof createChangeLedger>;

/** The changes that wait for a decision, and what became of the others. */
export function createChangeLedger(runtime: TxnRuntime) {
  return {
    stage: (input: ChangeInput): Promise<StageResult> => stage(runtime, input),
    get: (id: string): ChangeRecord | undefined => runtime.store.getChange(id),
    list: (filter: ChangeFilter): ChangeRecord[] => runtime.store.listChanges(filter),
    dedupeFor: dedupeKey,
    cumulativePct: (input: ChangeIdentity, now: string): number => cumulativePct(runtime, input, now),
    withdraw: (id: string, by: string): Promise<ChangeRecord> => withdrawChange(runtime, id, by),
  };
}

/** Two proposals with the same key are one card. */
export function dedupeKey({ workspace_id, target, kind, field = "" }: ChangeIdentity): string {
  // Before, after and money are not part of the key, so a new amount for the same field becomes
  // the next version of the open card. A missing field and an empty one give the same key, ending
  // in "|".
  return `dk_${[workspace_id, "staged_change", referenceKey(target), kind, field].join("|")}`;
}

/** Records a change together with the card on which it is decided. */
async function stage(runtime: TxnRuntime, input: ChangeInput): Promise<StageResult> {
  const draft = changeOf(runtime, input);
  // Looked up only when the input names no version, and awaited here because the callback below is
  // synchronous.
  const record_version = input.record_version ?? (await runtime.opts.currentOf(draft)).record_version;
  const approval = await create(runtime, cardOf(input, draft, record_version), (card) => {
    // Runs after create has superseded the change of an open card, so that the budget held by the
    // old version isn't counted against the new one. For a blocked card or an approved duplicate
    // the callback isn't reached, and the draft is never stored.
    const mandate_check = checkMandate(runtime, input, runtime.now());
    putHoldingBudget(runtime, {
      ...draft,
      guardrail: {
        verdict: mandate_check.within ? "allow" : "require_review",
        cumulative_limit_pct: capOf(input, CUMULATIVE_CAP),
        daily_spend_limit: capOf(input, DAILY_SPEND_CAP),
      },
    });
    // Replaces the automation that cardOf set, now that the result of the mandate check is known.
    return { ...card, automation: { level_at_creation: input.level, mandate_check } };
  });
  // Has to come before requireChange, which would throw: no change was stored for a blocked card.
  if (approval.state === "blocked") return { ok: false, message: "这次改动没过出卡前的检查，没有出卡。" };
  // A duplicate of an approved change gets that one back, and is never stored itself.
  return { ok: true, change: requireChange(runtime, changeIdOf(approval) ?? draft.id), approval };
}

function capOf({ mandate }: ChangeInput, name: string): number | undefined {
  // A cap that is missing or isn't a number is recorded as undefined; a cap of 0 is kept.
  const cap = mandate.caps[name];
  return typeof cap === "number" ? cap : undefined;
}

function changeOf(runtime: TxnRuntime, input: ChangeInput): ChangeRecord {
  // Splits off what belongs to the card or to the check, so that it doesn't end up in the stored
  // change.
  const { mandate: _mandate, level: _level, provenance: _provenance, approval: _approval, ...members } = input;
  const { record_version: _version, autonomy: _autonomy, live: _live, risk_class, ...change } = members;
  const now = runtime.now();
  // The allow verdict is provisional, as stage sets the real one. The reservation uses the same
  // instant as created_at, and its day is local: with an offset of 480 minutes, a change made at
  // 17:00 UTC draws on the next day's budget.
  return {
    ...change,
    id: runtime.newId("chg"),
    status: "staged",
    risk_class: risk_class ?? (input.money ? "high" : "medium"),
    guardrail: { verdict: "allow" },
    reservation: reservationFor(runtime, input, now),
    created_at: now,
    updated_at: now,
  };
}

function cardOf(input: ChangeInput, change: ChangeRecord, record_version: string | undefined): ApprovalInput {
  const { workspace_id, role_id, run_id, kind, target, field, before, after, notes, money, approval } = input;
  const { title, summary, proposer, recipients, rule, separation_of_duties = false, source_events = [] } = approval;
  // The change id stands here and in the context below. mandateApproves lets a card pass alone
  // only if both lead to the same freshly staged change.
  const shown = {
    change_id: change.id,
    kind,
    target: { ...target },
    field,
    before,
    after,
    notes,
    money: money && { ...money },
  };
  return {
    workspace_id,
    kind: "staged_change",
    role_id,
    dedupe_key: dedupeKey(input),
    title,
    summary,
    payload: shown satisfies JsonValue,
    proposer,
    subject: { object: target, ...(approval.matter_id !== undefined && { matter_id: approval.matter_id }) },
    evidence: { source_events, provenance: input.provenance, run_id, diff: { before, after } },
    routing: {
      recipients,
      rule,
      escalation: { after_hours: 24, business_hours: true, chain: ["owner"], escalated_at: [] },
      separation_of_duties,
    },
    priority: "queue",
    automation: { level_at_creation: input.level },
    live: input.live,
    context: { ...input.autonomy, change_id: change.id, record_version, mandate_hash: mandateHash(input.mandate) },
  };
}

/** Takes a change back that isn't being applied yet. Its card stays as it is. */
function withdrawChange(runtime: TxnRuntime, id: string, by: string): Promise<ChangeRecord> {
  return runtime.commit((announce) => {
    const change = requireChange(runtime, id);
    // Tested in the same commit that closes the change, so both steps go by the record read here.
    if (!isWaitingChange(change)) {
      throw new TxnError("conflict", `状态 ${change.status} 不可撤回`);
    }
    announce("change.withdrawn", { ...aboutChange(change), actor: personActor(by), payload: { by } });
    return closeChange(runtime, change, "withdrawn");
  });
}
