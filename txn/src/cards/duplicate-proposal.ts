import {
  APPROVED_APPROVAL_STATES,
  canonicalJson,
  type ApprovalInput,
  type ApprovalItem,
  type ApprovalState,
  type CreationContext,
  type JsonValue,
} from "@plenvaro/contracts";
import { isApprovedChange } from "../changes/changes.ts";
import { linkedChange } from "../changes/linked-change.ts";
import { finalPayload, snapshotPayload } from "../execution/execution-snapshot.ts";
import type { TxnRuntime } from "../runtime.ts";
import { isExecutable } from "./cards.ts";
import { recordOf } from "./payload.ts";

/** A draft in one of these states may still leave, or has left without anybody knowing. */
const UNSETTLED: ReadonlySet<ApprovalState> = new Set([
  ...APPROVED_APPROVAL_STATES,
  ...(["applying", "apply_failed", "deferred"] as const),
]);

/** The card with the same key and content that is approved and not applied yet. A second one would do the same twice. */
export function approvedDuplicateOf(runtime: TxnRuntime, input: ApprovalInput): ApprovalItem | undefined {
  const { workspace_id, kind, dedupe_key } = input;
  if (dedupe_key === undefined || !isExecutable(input)) return undefined;
  return runtime.store
    .listApprovals({ workspace_id, kind, dedupe_key, state: [...APPROVED_APPROVAL_STATES, "applying"] })
    .find((item) => {
      const change = linkedChange(runtime, item);
      // A card stays approved when its change is withdrawn.
      if (change && !isApprovedChange(change) && change.status !== "applying") return false;
      const proposed = contentOf(input, input.payload, input.context);
      const context = runtime.store.getContext(item.id);
      return [item.payload, finalPayload(item)].some((payload) => contentOf(item, payload, context) === proposed);
    });
}

/**
 * Whether a draft says what an earlier card with its key said, or could leave beside one. Only a person can tell whether
 * that is meant: the text may have been sent already, or refused.
 */
export function repeatsEarlierDraft({ store }: TxnRuntime, input: ApprovalInput): boolean {
  const { workspace_id, kind, dedupe_key } = input;
  if (kind !== "outbound_draft" || dedupe_key === undefined) return false;
  const wordsOf = (payload: JsonValue): string => canonicalJson(recordOf(payload)?.body ?? snapshotPayload(payload));
  const words = wordsOf(input.payload);
  return store.listApprovals({ workspace_id, kind, dedupe_key }).some((item) => {
    const mayHaveLeft = item.apply?.attempts.at(-1)?.result === "unknown";
    return UNSETTLED.has(item.state) || mayHaveLeft || wordsOf(item.payload) === words;
  });
}

function contentOf(
  { kind, subject }: Pick<ApprovalItem, "kind" | "subject">,
  payload: JsonValue,
  { connection_id = "", attachments = [], record_version = "", mandate_hash = "" }: CreationContext = {},
): string {
  const content = snapshotPayload(payload);
  const destination = [subject.object, connection_id, attachments.toSorted()];
  if (kind !== "staged_change") return canonicalJson([destination, content]);
  // Every staging makes a new id. A change that was staged against an older record or mandate is bound to fail.
  return canonicalJson([destination, { ...recordOf(content), change_id: null }, record_version, mandate_hash]);
}
