import type { ApprovalItem, ApprovalOption, RecordRef, RiskClass } from "@plenvaro/contracts";
import { effectiveExpiresAt } from "@plenvaro/contracts/cards";
import { DAY_MS } from "@plenvaro/contracts/durations";
import { recordOf, recordsOf, timeOf } from "@plenvaro/contracts/lenient";
import type { CardSource, DeckCard, PriorityBand } from "../deck-card.ts";
import { firstText, refOf } from "../fields.ts";

const URGENT_MS = 4 * 3_600_000;
const CONVERSATION_TYPES = ["thread", "message", "customer"];
const ROUTE_LEAD = "走「";

/** A site chat has such a thread, but no mail to open. */
const CHAT_THREAD_PREFIX = "chat-thread:";

/** The record that the card would change, or else the one that it is about. */
export function targetOf(item: ApprovalItem): RecordRef {
  return refOf(recordOf(item.payload).target) ?? item.subject.object;
}

export function isOrderRef({ type }: RecordRef): boolean {
  return type === "order" || type === "shipment";
}

export function deadlineOf(item: ApprovalItem): string | undefined {
  return item.due_at ?? effectiveExpiresAt(item);
}

export function priorityBandOf(item: ApprovalItem, risk: RiskClass, now: string): PriorityBand {
  // Without a readable deadline this is NaN, which is below no limit.
  const left = timeOf(deadlineOf(item)) - timeOf(now);
  if (item.priority === "immediate" || left <= URGENT_MS) return "P0";
  if (risk === "high" || left <= DAY_MS) return "P1";
  return item.priority === "queue" ? "P2" : "P3";
}

export function sourceOf({ kind, subject }: ApprovalItem): CardSource {
  if (kind === "system_alert" || kind === "digest") return "system";
  if (subject.conversation_id || CONVERSATION_TYPES.includes(subject.object.type)) return "conversation";
  return subject.todo_id || subject.work_item_id ? "todo" : "system";
}

export function optionsOf(item: ApprovalItem): ApprovalOption[] | undefined {
  const payload = recordOf(item.payload);
  const listed = recordsOf(payload.options).flatMap(({ id, label }) =>
    typeof id === "string" && typeof label === "string" ? [{ id, label }] : [],
  );
  if (listed.length > 0) return listed;
  const own = (item.options ?? []).filter(({ id, label }) => id && label);
  if (own.length > 0) {
    return own.map(({ id, label }) => ({ id, label: item.kind === "route_choice" ? routeLabel(label) : label }));
  }
  if (item.kind !== "policy_change" || (payload.after === undefined && payload.before === undefined)) return undefined;
  return [
    { id: "after", label: "按提议改" },
    { id: "before", label: "维持现状" },
  ];
}

function routeLabel(label: string): string {
  return label.startsWith(ROUTE_LEAD) ? label : `${ROUTE_LEAD}${label}」`;
}

/** Why the card came to somebody, and whether they have to confirm again. */
export function routedNoteOf({ routing: { recipients } }: ApprovalItem): Pick<DeckCard, "routed_note" | "reconfirm"> {
  return {
    routed_note: firstText(recipients.find(({ reason }) => reason)?.reason),
    reconfirm: recipients.some(({ reconfirm }) => reconfirm) || undefined,
  };
}

/** The mail thread that a person can open beside the card. */
export function originalOf({ subject, evidence }: ApprovalItem): DeckCard["original"] {
  const isThread = ({ type }: RecordRef): boolean => type === "thread";
  const id = (isThread(subject.object) ? subject.object : evidence.provenance.seen.find(isThread))?.id;
  return id && !id.startsWith(CHAT_THREAD_PREFIX) ? { thread_id: id } : undefined;
}
