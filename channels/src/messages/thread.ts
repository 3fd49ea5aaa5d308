/*
 * Folds the messages of one conversation into a single inbox row. Totals, flags and labels are
 * gathered over the whole list, and the snippet and date come from its last message. The claim and
 * the sorting come from the latest message that isn't the brand's own, so a reply by the brand
 * changes neither. The records have to be in order, because both lookups search from the end.
 */
import { claimOf, type ClaimState } from "./claims.ts";
import { isDeskRoute, kindOfLegacy, POSITION_OF_ROUTE, type MessageKind } from "./kinds.ts";
import {
  isOwnMessage,
  type MessageAddress,
  type MessagePriority,
  type MessageRecord,
  type MessageSource,
} from "./message.ts";

/** The model, and no person or rule, gave the conversation to a position. */
export interface AiHand {
  guessed: boolean;
  message_id: string;
  position_id: string;
  confidence: number;
}

/** A conversation as a row of the inbox. The ids of messages are the store's. */
export interface MessageThread {
  thread_id: string;
  subject: string;
  snippet: string;
  /** The first is shown as the sender. The brand's own mailboxes come last. */
  participants: MessageAddress[];
  accounts: string[];
  count: number;
  unread: number;
  starred: boolean;
  has_attachments: boolean;
  last_at: string;
  last_message_id: string;
  claim: ClaimState;
  /** The latest message from outside: its `handled` is what a claim changes. */
  claim_message_id?: string;
  kind?: MessageKind;
  kind_confidence?: number;
  priority?: MessagePriority;
  summary?: string;
  labels: string[];
  source: MessageSource;
  dm_meta?: MessageRecord["dm_meta"];
  triage_failed?: true;
  injection_suspected?: true;
  ai_hand?: AiHand;
}

/** The row of a conversation whose messages are given oldest first. Without messages there is none. */
export function threadOf(records: readonly MessageRecord[]): MessageThread | undefined {
  const last = records.at(-1);
  if (!last) return undefined;
  // Undefined when the brand wrote everything. The claim is then "none", and the row has no kind
  // and no `claim_message_id`.
  const claimed = records.findLast((record) => !isOwnMessage(record));
  const accounts = [...new Set(records.map(({ account }) => account))];
  const dm_meta = records.findLast((record) => record.dm_meta)?.dm_meta;
  return {
    thread_id: last.thread_id,
    subject: records.find(({ subject }) => subject !== "")?.subject ?? "",
    snippet: last.snippet,
    participants: participantsOf(claimed ? [claimed, ...records] : records, accounts),
    accounts,
    count: records.length,
    unread: records.filter(({ flags }) => !flags.read).length,
    starred: records.some(({ flags }) => flags.starred),
    has_attachments: records.some(({ attachments }) => attachments.some(({ inline }) => !inline)),
    last_at: last.date,
    last_message_id: last.id,
    claim: (claimed && claimOf(claimed)) ?? "none",
    labels: [...new Set(records.flatMap(({ labels }) => labels))],
    source: last.source ?? "email",
    ...(claimed && sortingOf(claimed)),
    ...(dm_meta && { dm_meta }),
    ...(records.some((record) => record.injection_suspected) && { injection_suspected: true }),
  };
}

/**
 * The caller puts the claimed message in front, so its sender enters the map first. Senders go in
 * before recipients, and the first spelling of an address is the one kept.
 */
function participantsOf(records: readonly MessageRecord[], accounts: readonly string[]): MessageAddress[] {
  const byEmail = new Map<string, MessageAddress>();
  for (const address of [...records.map(({ from }) => from), ...records.flatMap(({ to, cc }) => [...to, ...cc])]) {
    const key = address.email.toLowerCase();
    if (!byEmail.has(key)) byEmail.set(key, address);
  }
  const own = new Set(accounts.map((account) => account.toLowerCase()));
  const rank = ({ email }: MessageAddress): number => Number(own.has(email.toLowerCase()));
  // The sort is stable, so ranks only push own mailboxes back: [shop, Ann, Bob] with ranks 1, 0, 0
  // becomes [Ann, Bob, shop].
  return [...byEmail.values()].sort((a, b) => rank(a) - rank(b));
}

/**
 * These fields are spread into the row. `triage_failed` is set only when there is no verdict and
 * the attempts were given up; until then the row shows neither a priority nor a failure.
 */
function sortingOf(claimed: MessageRecord): Partial<MessageThread> {
  const { id, triage, labels, route, triage_failure } = claimed;
  const { kind, confidence } = kindOfLegacy(triage, labels, route);
  const ai_hand = aiHandOf(claimed);
  return {
    claim_message_id: id,
    kind,
    kind_confidence: confidence,
    ...(triage && { priority: triage.priority, summary: triage.summary }),
    ...(!triage && triage_failure?.gave_up && { triage_failed: true }),
    ...(ai_hand && { ai_hand }),
  };
}

function aiHandOf({ id, handled, route, triage }: MessageRecord): AiHand | undefined {
  const position_id = handled?.position_id ?? (isDeskRoute(route) ? POSITION_OF_ROUTE[route] : undefined);
  // Once `handled` exists it alone decides, so a hand made by a person hides an earlier verdict of
  // the model. Without it, the verdict has to be the model's, and line by line with that the route
  // has to be a desk's.
  const guessed = handled ? handled.as === "position" && handled.by_ai : triage?.by === "model";
  if (!guessed || !position_id) return undefined;
  return { guessed, message_id: id, position_id, confidence: triage?.confidence ?? 0 };
}
