/*
 * Folds what a mail tells into its thread's record and keeps the records in memory, with an index
 * from Message-ID to thread. A caller reads a record, merges an update into it and upserts the
 * result, which replaces the old record whole. Records and index change together, on upsert and on
 * removal.
 */
import type { JsonObject } from "@plenvaro/contracts";

/** The store is a window on recent mail. Older threads are found through the message store. */
const MOST_THREADS = 5000;

export interface ThreadRecord {
  external_id: string;
  participants: string[];
  /** Every Message-ID that its mails bear or name, in the order of first sight. */
  references: string[];
  updated_at: string;
  subject?: string;
  channel?: string;
  channel_meta?: JsonObject;
  last_message_id?: string;
}

export interface ThreadUpdate extends Omit<ThreadRecord, "updated_at" | "last_message_id"> {
  message_id?: string;
  at: string;
}

/**
 * `updated_at` is taken from the update as it stands, so a caller that files an older mail must
 * pass the prior time itself.
 */
export function mergeThread(prior: ThreadRecord | undefined, next: ThreadUpdate): ThreadRecord {
  const joining = next.participants.map((address) => address.trim().toLowerCase()).filter((address) => address !== "");
  const subject = next.subject ?? prior?.subject;
  const channel = next.channel ?? prior?.channel;
  // Merged key by key: { a: 1, b: 1 } updated with { b: 2 } gives { a: 1, b: 2 }.
  const channel_meta = next.channel_meta ? { ...prior?.channel_meta, ...next.channel_meta } : prior?.channel_meta;
  const last_message_id = next.message_id ?? prior?.last_message_id;
  return {
    external_id: next.external_id,
    participants: [...new Set([...(prior?.participants ?? []), ...joining])],
    references: [
      ...new Set([...(prior?.references ?? []), ...next.references, ...(next.message_id ? [next.message_id] : [])]),
    ],
    updated_at: next.at,
    ...(subject !== undefined && { subject }),
    ...(channel !== undefined && { channel }),
    ...(channel_meta && { channel_meta }),
    ...(last_message_id !== undefined && { last_message_id }),
  };
}

/** The threads that were written in last. It keeps and hands out copies. */
export class MemoryThreadStore {
  private readonly threads = new Map<string, ThreadRecord>();
  private readonly threadByMessageId = new Map<string, string>();

  get size(): number {
    return this.threads.size;
  }

  get(external_id: string): ThreadRecord | undefined {
    return structuredClone(this.threads.get(external_id));
  }

  list(): ThreadRecord[] {
    return structuredClone([...this.threads.values()]);
  }

  involving(address: string): ThreadRecord[] {
    // Compared exactly, so the address must come trimmed and in lower case, as `mergeThread`
    // stores them.
    return structuredClone([...this.threads.values()].filter(({ participants }) => participants.includes(address)));
  }

  /** The thread in which a mail bears or names the Message-ID. */
  threadNaming(message_id: string): string | undefined {
    return this.threadByMessageId.get(message_id);
  }

  upsert(record: ThreadRecord): void {
    // A Map keeps a replaced key in its old place. Removing it first moves the thread to the end,
    // and clears its index entries.
    this.remove(record.external_id);
    this.threads.set(record.external_id, structuredClone(record));
    for (const id of record.references) {
      // The first thread to name an id keeps it, even when a later one names it too.
      if (!this.threadByMessageId.has(id)) this.threadByMessageId.set(id, record.external_id);
    }
    const [stalest] = this.threads.keys();
    // The first key is the thread that has gone longest without an upsert. One removal is enough,
    // since a call adds at most one.
    if (this.size > MOST_THREADS && stalest !== undefined) this.remove(stalest);
  }

  remove(external_id: string): void {
    for (const id of this.threads.get(external_id)?.references ?? []) {
      if (this.threadByMessageId.get(id) === external_id) this.threadByMessageId.delete(id);
    }
    this.threads.delete(external_id);
  }
}
