/*
 * Turns the approval cards and the mail of one brand into a single inbox for the person who asks.
 * Live items of the caller are projected with their names and position, get the current chat
 * state, and then an urgency and a main action. Mail joins after the hidden positions are dropped,
 * and the joined list is filtered, sorted and counted.
 */
import { inboxTeamOf, type CardRow, type DeskCaller, type Inbox, type InboxCardEntry } from "@plenvaro/api";
import type { ApprovalItem } from "@plenvaro/contracts";
import { isFollowUpNudgePayload } from "@plenvaro/contracts/mail";
import { isPluginDeskCard } from "@plenvaro/contracts/social";
import { changeKindOf } from "@plenvaro/deck/blocks";
import {
  filterInbox,
  inboxCounts,
  inboxUrgencyOfCard,
  inboxUrgencyOfMail,
  isQueueCard,
  projectCard,
  sortInbox,
  waitingClassOf,
  type DeckCard,
  type InboxEntry,
  type InboxFilter,
} from "@plenvaro/deck/cards";
import { offsetOf } from "../../assembly/brand-zone.ts";
import { work } from "../../work/feature.ts";
import { positionsOf } from "../desk-positions.ts";
import { homeOf } from "../position-cards.ts";
import { labelsFor } from "../record-names.ts";
import { projectionFor, type DeskContext } from "./desk-cards.ts";
import { withLiveChats } from "./live-chats.ts";

/** The cards that wait for a person in all their positions, apart from those which they have hidden. */
export async function inboxOf(desk: DeskContext, caller: DeskCaller, filter: InboxFilter): Promise<Inbox> {
  const { brand, slots } = desk;
  const team = await inboxTeamOf({ teamInbox: slots.teamInbox?.(brand) }, caller);
  const { hidden_positions } = (await brand.use(work)).inboxShow.get(caller.person_id);
  // An entry without a position stays whatever is hidden, so a card that matches none of the
  // caller's positions can't vanish here.
  const cards = (await entriesOf(desk, caller))
    .filter(({ position }) => position === undefined || !hidden_positions.includes(position))
    .map((entry) => ({ ...entry, proposed_by_name: team?.nameOf(entry.card.detail.proposer.id) }));
  // The counts are taken from all these entries, before the filter, so they stay the same
  // whichever filter is chosen.
  const entries = [...cards, ...(await mailEntriesOf(desk))];
  return {
    items: sortInbox(filterInbox(entries, filter)),
    counts: inboxCounts(entries),
    team: team && { mode: team.mode, me: team.me, members: team.members },
  };
}

/**
 * The first match wins. With no options, a plain layout and "approve" among the actions, the main
 * action is "approve"; a single option is enough to make it "open", because the person has to
 * choose first.
 */
export function cardRow({ options = [], layout, available_actions }: DeckCard, item: ApprovalItem): CardRow {
  if (isPluginDeskCard(item)) return { tag: "post", primary: "go_post" };
  if (isFollowUpNudgePayload(item.payload)) return { tag: "nudge", primary: "approve" };
  const asksForChoice = options.length > 0 || layout === "variants" || layout === "choice";
  return { tag: "card", primary: asksForChoice || !available_actions.includes("approve") ? "open" : "approve" };
}

async function entriesOf(desk: DeskContext, caller: DeskCaller): Promise<InboxCardEntry[]> {
  const { brand, slots, liveItemsOf } = desk;
  const held = positionsOf(brand, caller);
  const items = liveItemsOf(caller.person_id).filter(
    (item) => item.kind !== "digest" && isQueueCard(item.kind, changeKindOf(item)),
  );
  const assignment_ids = held.map(({ position_id }) => position_id);
  const context = { ...projectionFor(desk, caller), label: await labelsFor(brand, assignment_ids, items) };
  const shown = items.map((item) =>
    projectCard(item, { ...context, position_id: homeOf(item, held)?.position_id ?? "" }),
  );
  const offset = offsetOf(brand);
  // Cards and items are paired by index. This holds because withLiveChats gives back the same list
  // or maps it one to one; dropping or sorting cards there would join a card to another's item.
  return (await withLiveChats(brand, slots, shown)).flatMap((card, index) => {
    const item = items[index];
    return item ? { ...entryOf(card, context.now, offset), ...cardRow(card, item), card } : [];
  });
}

async function mailEntriesOf({ brand, slots }: DeskContext): Promise<Inbox["items"]> {
  const [now, offset] = [brand.clock.now(), offsetOf(brand)];
  return ((await slots.mail?.(brand)) ?? []).map((mail) => ({
    type: "mail",
    urgency: inboxUrgencyOfMail(mail, now, offset),
    source: mail.source === "chat" ? "chat" : "mail",
    at: mail.last_at,
    mail,
  }));
}

function entryOf(card: DeckCard, now: string, offsetMinutes: number): InboxEntry {
  const at = card.detail.created_at;
  // A customer who waits without a known start in the chat counts as waiting since the card was
  // made. An empty position_id becomes undefined, which is what the hiding in inboxOf looks for.
  const isWaitedFor = waitingClassOf(card) === "customer_waiting";
  return {
    type: "card",
    urgency: inboxUrgencyOfCard(card, now, offsetMinutes),
    source: card.chat ? "chat" : "approve",
    waiting: isWaitedFor ? { since: card.chat?.waiting_since ?? at } : undefined,
    at,
    position: card.position_id || undefined,
  };
}
