/*
 * Writes links, revision notes and translations onto cards that exist already. Each of the three
 * operations reads the card and writes it back inside runtime.tx, and returns undefined without
 * writing when its conditions aren't met. Draft numbers and notes share one record in the payload,
 * revise_chain, which chainOf reads and withChain puts back.
 */
import { isOpenApproval, type ApprovalItem, type JsonObject, type JsonValue } from "@plenvaro/contracts";
import { updateCard } from "./cards.ts";
import { recordOf } from "./payload.ts";
import type { TxnRuntime } from "../runtime.ts";

// What is written on a card without asking for another decision: no new version, and its tokens stay good.

/** Ties a card to the withdrawn one whose place it takes. */
export function linkSuperseded(runtime: TxnRuntime, old_id: string, new_id: string): { draft_no: number } | undefined {
  // Both cards are read and written in one transaction, so that the links in the two directions
  // belong together.
  return runtime.tx(() => {
    const old = runtime.store.getApproval(old_id);
    const next = runtime.store.getApproval(new_id);
    // The old card must be withdrawn already and the new one still open, so the withdrawal has to
    // come before this call.
    if (old?.state !== "withdrawn" || !next || !isOpenApproval(next)) return undefined;
    if (old.workspace_id !== next.workspace_id) return undefined;
    const previous = chainOf(old).draft_no;
    // A card without a number counts as draft 1, so its first replacement becomes draft 2 and the
    // next one draft 3.
    const draft_no = (typeof previous === "number" ? previous : 1) + 1;
    updateCard(runtime, old, { links: { ...old.links, superseded_by: new_id } });
    // The new card's chain is replaced as a whole, so notes written on it earlier would be lost.
    // Notes belong after the linking.
    updateCard(runtime, next, {
      links: { ...next.links, supersedes: old_id },
      payload: withChain(next, { draft_no, prev_id: old_id }),
    });
    return { draft_no };
  });
}

export function setReviseNotes(runtime: TxnRuntime, id: string, notes: string[]): ApprovalItem | undefined {
  return runtime.tx(() => {
    const item = runtime.store.getApproval(id);
    // An empty list changes nothing. It can't be used to clear earlier notes.
    if (!item || !isOpenApproval(item) || notes.length === 0) return undefined;
    // Spreading the old chain first keeps draft_no and prev_id, while the notes replace the
    // earlier ones.
    return updateCard(runtime, item, { payload: withChain(item, { ...chainOf(item), notes }) });
  });
}

/** Keeps a translation of the card, unless the card has changed since it was made. */
export function cacheTranslation(
  runtime: TxnRuntime,
  id: string,
  expectedRevision: number,
  language: string,
  entry: JsonValue,
): ApprovalItem | undefined {
  return runtime.tx(() => {
    const item = runtime.store.getApproval(id);
    const payload = recordOf(item?.payload ?? {});
    // A translation made from revision 3 is dropped once the card is at 4. A missing card fails
    // the same comparison.
    if (item?.revision !== expectedRevision || !payload) return undefined;
    // Other languages stay, and a second entry for the same language replaces the first.
    const _translations = { ...recordOf(payload._translations), [language]: entry };
    const translated = { ...item, payload: { ...payload, _translations } };
    // Stored directly, with updated_at as it was: a cached translation is no change to the card.
    runtime.store.putApproval(translated);
    return translated;
  });
}

function chainOf({ payload }: ApprovalItem): JsonObject {
  return recordOf(recordOf(payload)?.revise_chain) ?? {};
}

/**
 * A missing payload becomes a new record that holds the chain. One that can't be read as a record
 * is returned untouched.
 */
function withChain({ payload }: ApprovalItem, revise_chain: JsonObject): JsonValue {
  const record = recordOf(payload ?? {});
  return record ? { ...record, revise_chain } : payload;
}
