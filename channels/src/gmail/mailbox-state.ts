import { createHash } from "node:crypto";
import { normalizeMessageId } from "../email/threads/reply-headers.ts";
import type { GmailMessage } from "./actions.ts";

const UIDS_PER_MS = 1000;
const ARCHIVABLE_MAILS = 4000;

/** Gmail has no UIDs. This one rises with the time of receipt and is the same in every process; 0 when there is none. */
export function gmailUid({ id, received_ms }: Pick<GmailMessage, "id" | "received_ms">): number {
  if (!id || received_ms <= 0) return 0;
  const uid = received_ms * UIDS_PER_MS + (createHash("sha256").update(id).digest().readUInt32BE() % UIDS_PER_MS);
  return Number.isSafeInteger(uid) ? uid : 0;
}

export function receivedMsOf(uid: number): number {
  return Math.floor(uid / UIDS_PER_MS);
}

/** Which Gmail thread the latest Message-IDs belong to. */
export class GmailThreadIndex {
  private readonly threads = new Map<string, string>();
  private readonly capacity: number;

  constructor(capacity = 5000) {
    this.capacity = capacity;
  }

  set(message_id: string | undefined, thread_id: string): void {
    const id = normalizeMessageId(message_id);
    if (id && thread_id) setNewest(this.threads, id, thread_id, this.capacity);
  }

  get(message_id: string): string | undefined {
    return this.threads.get(normalizeMessageId(message_id) ?? message_id);
  }
}

export type KnownUids = () => Iterable<number> | Promise<Iterable<number>>;

/** What the sources of one mailbox share. It lasts as long as the process. */
export class GmailMailboxState {
  readonly threads = new GmailThreadIndex();
  readonly idOfUid = new Map<number, string>();
  /** Mail that was handed on or is stored, and that a rescan need not fetch again. */
  readonly known = new Set<number>();
  readonly labelIds = new Map<string, string>();
  private seeding: Promise<void> | undefined;

  /** Asks once for the whole mailbox. */
  seedKnown(stored: KnownUids): Promise<void> {
    this.seeding ??= this.seed(stored);
    return this.seeding;
  }

  track(uid: number, gmail_id: string): void {
    this.known.add(uid);
    setNewest(this.idOfUid, uid, gmail_id, ARCHIVABLE_MAILS);
  }

  private async seed(stored: KnownUids): Promise<void> {
    try {
      for (const uid of await stored()) this.known.add(uid);
    } catch {
      // Then some stored mails are fetched once more, and recognised further on.
    }
  }
}

function setNewest<Key>(map: Map<Key, string>, key: Key, value: string, capacity: number): void {
  map.delete(key);
  map.set(key, value);
  for (const oldest of map.keys()) {
    if (map.size <= capacity) return;
    map.delete(oldest);
  }
}
