import { DAY_MS } from "@plenvaro/contracts/durations";
import type { MessageRecord } from "../message.ts";
import type { MessageStore } from "./message-store.ts";

/** The mailbox of rehearsed outreach. Its domain is reserved, so no real mail comes from it. */
export const SANDBOX_MAILBOX = "outreach@sandbox.invalid";

const SANDBOX_DOMAIN = SANDBOX_MAILBOX.slice(SANDBOX_MAILBOX.indexOf("@"));

export type KeepReason = "starred" | "draft" | "referenced" | "follow_up";

export interface PruneInput {
  /** Zero or less keeps everything. */
  retention_days: number;
  now_ms: number;
  /** The thread ids, store ids and Message-IDs to which something still points. */
  referenced: ReadonlySet<string>;
  /** True while a follow-up watches the conversation. */
  keepThread?: (thread_id: string) => boolean;
}

export interface PruneReport {
  retention_days: number;
  threads: number;
  messages: number;
  kept: Record<KeepReason, number>;
  /** For the caller to erase from the raw store. */
  raw_refs: string[];
}

export interface SandboxDetachReport {
  moved: number;
  under_real_account: number;
  threads: number;
}

export function threadKeepReason(
  records: readonly MessageRecord[],
  { referenced, keepThread }: Pick<PruneInput, "referenced" | "keepThread">,
  threadsWithDrafts: ReadonlySet<string>,
): KeepReason | undefined {
  const thread_id = records[0]?.thread_id;
  if (!thread_id) return undefined;
  if (records.some(({ flags }) => flags.starred)) return "starred";
  if (threadsWithDrafts.has(thread_id)) return "draft";
  const names = [thread_id, ...records.flatMap(({ id, message_id }) => (message_id ? [id, message_id] : id))];
  if (names.some((name) => referenced.has(name))) return "referenced";
  return keepThread?.(thread_id) ? "follow_up" : undefined;
}

/** Deletes whole conversations, never single messages of one. */
export function pruneMessageStore(store: MessageStore, input: PruneInput): PruneReport {
  const { retention_days, now_ms } = input;
  const kept = { referenced: 0, starred: 0, draft: 0, follow_up: 0 };
  if (!(retention_days > 0)) return { retention_days, threads: 0, messages: 0, kept, raw_refs: [] };
  const threadsWithDrafts = new Set(store.drafts().flatMap(({ thread_id }) => thread_id || []));
  const deleted = store.pruneThreads({
    before_ms: now_ms - retention_days * DAY_MS,
    keep(records) {
      const reason = threadKeepReason(records, input, threadsWithDrafts);
      if (reason) kept[reason] += 1;
      return reason !== undefined;
    },
  });
  const refs = deleted.flatMap(({ raw_ref, attachments }) => [raw_ref, ...attachments.map(({ ref }) => ref)]);
  const raw_refs = [...new Set(refs.flatMap((ref) => ref || []))];
  return { retention_days, threads: threadCount(deleted), messages: deleted.length, kept, raw_refs };
}

/** Mail of the sandbox's mailbox, and the rehearsed answers that were filed under a real one. */
export function isSandboxMessage({ account, from }: MessageRecord): boolean {
  return [account, from.email].some((address) => address.toLowerCase().endsWith(SANDBOX_DOMAIN));
}

/** Moves rehearsed mail out of the real inbox. It is gone from there only once the sink has it. */
export function detachSandboxMessages(store: MessageStore, sink: Pick<MessageStore, "put">): SandboxDetachReport {
  const moved = store.transaction(() =>
    store.detach(isSandboxMessage).filter((record) => {
      try {
        sink.put(record);
        return true;
      } catch {
        // It stays, uncounted, and the next run tries again.
        store.put(record);
        return false;
      }
    }),
  );
  return {
    moved: moved.length,
    under_real_account: moved.filter(({ account }) => account.toLowerCase() !== SANDBOX_MAILBOX).length,
    threads: threadCount(moved),
  };
}

function threadCount(records: readonly MessageRecord[]): number {
  return new Set(records.map(({ thread_id }) => thread_id)).size;
}
