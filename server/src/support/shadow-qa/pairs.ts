import { isOwnMessage, type MessageRecord, messageTime } from "@plenvaro/channels/messages";
import type { ApprovalItem } from "@plenvaro/contracts";
import { membersOf, textOf } from "@plenvaro/contracts/cards";
import { DAY_MS } from "@plenvaro/contracts/durations";
import { isBulkMail, stripQuoted } from "@plenvaro/support-core/learning";
import type { Brand } from "../../assembly/brand.ts";
import type { Mail } from "../../mail/mail.ts";

/** An AI draft of a mail, as it stood on its card. */
export interface ShadowDraft {
  id: string;
  created_at: string;
  subject: string;
  body: string;
}

/** A draft that never left, and the next reply that a person sent. */
export interface ShadowPair {
  draft: ShadowDraft;
  inbound: string;
  human: string;
  /** The customer's address. */
  customer: string;
  customer_name?: string | undefined;
}

const LOOK_BACK_MS = 30 * DAY_MS;
const MOST_CARDS = 500;
/** What a person sent from the mailbox itself closes the card. */
const UNSENT = ["expired", "rejected", "withdrawn"] as const;

/** The drafts of one matter that are plain mails. */
export function shadowDraftsFromApprovals(items: readonly ApprovalItem[], matter_id: string): ShadowDraft[] {
  return items.flatMap(({ id, created_at, kind, subject: { matter_id: matter }, payload }) => {
    const { channel, form, body } = membersOf(payload);
    const { subject, text } = membersOf(body);
    const isPlainMail = kind === "outbound_draft" && channel === "email" && form === undefined;
    if (!isPlainMail || matter !== matter_id || typeof text !== "string") return [];
    return { id, created_at, subject: textOf(subject) ?? "", body: text };
  });
}

/** The latest month's, oldest first. */
export function shadowPairs(brand: Brand, mail: Mail): ShadowPair[] {
  const byMatter = Map.groupBy(unsentDrafts(brand), ({ subject }) => subject.matter_id ?? "");
  byMatter.delete("");
  const pairs = [...byMatter].flatMap(([matter_id, items]) => {
    const threads = new Set(items.flatMap(({ payload }) => textOf(membersOf(payload).thread_ref) ?? []));
    const records = [...threads].flatMap((thread) => mail.messages.thread(thread));
    return pairsOf(shadowDraftsFromApprovals(items, matter_id), records, mail);
  });
  return pairs.sort((a, b) => Date.parse(a.draft.created_at) - Date.parse(b.draft.created_at));
}

function unsentDrafts({ cards, clock, server, id }: Brand): ApprovalItem[] {
  const since_ms = Date.parse(clock.now()) - LOOK_BACK_MS;
  const people = new Set(server.roles.assignments.listByWorkspace(id).map(({ person_id }) => person_id));
  const filter = { kind: "outbound_draft", state: UNSENT, order: "created", since_ms, limit: MOST_CARDS } as const;
  const ids = [...people].flatMap((person_id) => cards.idsOf({ ...filter, person_id }));
  return cards.getMany([...new Set(ids)]);
}

/** A reply has one draft: the last that was written before it. */
function pairsOf(drafts: readonly ShadowDraft[], records: readonly MessageRecord[], mail: Mail): ShadowPair[] {
  const inTime = records.toSorted((a, b) => messageTime(a) - messageTime(b));
  const ofReply = new Map<MessageRecord, ShadowPair>();
  for (const draft of drafts.toSorted((a, b) => Date.parse(a.created_at) - Date.parse(b.created_at))) {
    // A Date header has whole seconds.
    const written = Math.floor(Date.parse(draft.created_at) / 1000) * 1000;
    const asked = inTime.findLast((record) => !isOwnMessage(record) && messageTime(record) <= written + 999);
    const reply = inTime.find((record) => messageTime(record) >= written && isPersons(record, mail));
    if (!asked || !reply) continue;
    const [inbound, human] = [stripQuoted(asked.text), stripQuoted(reply.text)];
    ofReply.set(reply, { draft, inbound, human, customer: asked.from.email, customer_name: asked.from.name });
  }
  return [...ofReply.values()];
}

/** Only the Sent folder proves that we sent a mail, and what went through the outbox was a card's. */
function isPersons(record: MessageRecord, { outbox }: Mail): boolean {
  if (record.folder_kind !== "sent" || isBulkMail(record)) return false;
  return record.message_id === undefined || !outbox.store.byMessageId(record.message_id);
}
