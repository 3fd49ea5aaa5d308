/*
 * Builds a person's calendar by reading the feeds of the server side by side, adding the cards
 * that wait for that person, and merging it all into one set of sources for the work module. The
 * wanted layers are applied twice, before reading to spare needless feeds and afterwards to the
 * finished items.
 */
import type { CalendarLayer } from "@plenvaro/api";
import type { Actor, ApprovalItem } from "@plenvaro/contracts";
import type { CalendarItem, CalendarRange, CalendarSources, CardSource } from "@plenvaro/work";
import type { DeskContext } from "../desk-context.ts";
import { waitingCards } from "../own-cards.ts";

/** One person's calendar, from every source of the server or from these layers alone. */
export async function calendarOf(
  { brand, work, slots }: Pick<DeskContext, "brand" | "work" | "slots">,
  actor: Actor,
  range: CalendarRange,
  layers?: readonly CalendarLayer[],
): Promise<CalendarItem[]> {
  const isWanted = (layer: CalendarLayer) => layers?.includes(layer) ?? true;
  // One wanted layer is enough for a feed to be read, so it may bring unwanted ones along. The
  // filter on `source` at the end removes those.
  const feeds = slots.calendarFeeds.filter((feed) => feed.layers.some(isWanted));
  // If one feed fails, the whole calendar fails.
  const fed = await Promise.all(feeds.map((feed) => feed.read(brand, actor, range)));
  const cards = isWanted("card_due") ? waitingCards(brand, actor.person_id).map(cardSourceOf) : [];
  return work.calendar(range, actor, joined([{ cards }, ...fed])).filter(({ source }) => isWanted(source));
}

/**
 * Lists are appended in the order of the feeds, and a missing one counts as empty. `standby` is
 * not merged: the first source that has one supplies it.
 */
function joined(all: CalendarSources[]): CalendarSources {
  return {
    meetings: all.flatMap(({ meetings = [] }) => meetings),
    tasks: all.flatMap(({ tasks = [] }) => tasks),
    cards: all.flatMap(({ cards = [] }) => cards),
    social_posts: all.flatMap(({ social_posts = [] }) => social_posts),
    deliverables: all.flatMap(({ deliverables = [] }) => deliverables),
    standby: all.find(({ standby }) => standby)?.standby,
  };
}

function cardSourceOf({ id, title, state, expires_at, due_at, subject, proposer }: ApprovalItem): CardSource {
  return { id, title, state, expires_at, due_at, matter_id: subject.matter_id, position_id: proposer.assignment_id };
}
