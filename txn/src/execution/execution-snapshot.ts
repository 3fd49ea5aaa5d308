import { hash } from "node:crypto";
import {
  canonicalJson,
  referenceKey,
  type ApprovalItem,
  type CreationContext,
  type ExecutionSnapshot,
  type JsonObject,
  type JsonValue,
  type Mandate,
  type RecordRef,
  type SnapshotComponents,
  type SnapshotProvenance,
} from "@plenvaro/contracts";
import { hasText, recordOf } from "../cards/payload.ts";
import type { TxnRuntime } from "../runtime.ts";

/** What can be written into a payload without asking for another decision. */
const NOTES_ON_PAYLOAD = ["_translations", "revise_chain", "redaction_preview"];

/** The payload as it was approved: with the person's edits, if there were any. */
export function finalPayload({ decision, payload }: Pick<ApprovalItem, "decision" | "payload">): JsonValue {
  return decision?.action === "approve_edited" ? (decision.edited_payload ?? payload) : payload;
}

/** What the card says of when and how it is to be applied. An edit that is silent on a term leaves it as it was. */
export function termOf(
  item: Pick<ApprovalItem, "decision" | "payload">,
  term: "hold_until" | "manual_send" | "child_change_ids" | "money",
): JsonValue | undefined {
  const edited = recordOf(finalPayload(item))?.[term];
  return edited === undefined ? recordOf(item.payload)?.[term] : edited;
}

export function snapshotPayload(payload: JsonValue): JsonValue {
  // A card without a payload can get notes too.
  const record = recordOf(payload ?? {});
  if (!record) return payload;
  return Object.fromEntries(Object.entries(record).filter(([name]) => !NOTES_ON_PAYLOAD.includes(name))) as JsonObject;
}

export function createSnapshot(components: SnapshotComponents): ExecutionSnapshot {
  const { final_payload: _, ...stored } = components;
  return { ...stored, hash: hash("sha256", canonicalJson(components)) };
}

/** The recipients that were chosen. Those whom an escalation added are verified by the escalation trail instead. */
export function boundRecipients({ routing }: Pick<ApprovalItem, "routing">): string[] {
  return routing.recipients.filter(({ via }) => via !== "escalation").map(({ person }) => person);
}

/** Freezes what a person is about to approve. */
export function snapshotOf(
  runtime: TxnRuntime,
  item: Omit<ApprovalItem, "execution_snapshot">,
  context: CreationContext,
): ExecutionSnapshot {
  return runtime.snapshot({
    workspace: item.workspace_id,
    connection: context.connection_id ?? "",
    target: referenceKey(targetOf(item)),
    record_version: context.record_version ?? "",
    recipients: boundRecipients(item),
    final_payload: snapshotPayload(finalPayload(item)),
    attachments: (context.attachments ?? []).toSorted(),
    executor_version: runtime.policy.executor_version,
    mandate_hash: context.mandate_hash ?? "",
  });
}

/** Why something is not applied whose snapshot no longer fits. */
export const CHANGED_SINCE_APPROVAL = "批准之后，目标、授权或内容变了，没有施行。要做就重新出一张卡。";

/** The snapshot of a stored card as it stands now. */
export function currentSnapshot(runtime: TxnRuntime, item: ApprovalItem): ExecutionSnapshot {
  return snapshotOf(runtime, item, runtime.store.getContext(item.id) ?? {});
}

/** Whether the card still is what was frozen. A newer executor doesn't count: the decision freezes its version anew. */
export function matchesSnapshot(runtime: TxnRuntime, item: ApprovalItem): boolean {
  const { hash: _, ...current } = currentSnapshot(runtime, item);
  const { hash: frozen, executor_version } = item.execution_snapshot;
  const final_payload = snapshotPayload(finalPayload(item));
  return runtime.snapshot({ ...current, executor_version, final_payload }).hash === frozen;
}

export function provenanceOf(context: CreationContext): SnapshotProvenance {
  const { connection_id, record_version, attachments, mandate_hash, change_id, autonomy_tag } = context;
  return { connection_id, record_version, attachments, mandate_hash, change_id, autonomy_tag };
}

export function mandateHash(mandate: Mandate): string {
  return hash("sha256", canonicalJson(mandate));
}

function targetOf({ payload, subject }: Pick<ApprovalItem, "payload" | "subject">): RecordRef {
  const target = recordOf(recordOf(payload)?.target);
  return hasText(target?.type) && hasText(target.id) ? { type: target.type, id: target.id } : subject.object;
}
