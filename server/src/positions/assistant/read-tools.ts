/*
 * Answers the assistant's questions about a person's work, without changing any of it. Each tool
 * takes the actor from the call, narrows what it reads to that person, and returns plain rows cut
 * to a size that fits in a conversation. What can't be found comes back as an error result with a
 * reason, which the assistant can pass on, and not as an exception.
 */
import type { ApprovalItem } from "@plenvaro/contracts";
import { membersOf, textOf } from "@plenvaro/contracts/cards";
import { DAY_MS } from "@plenvaro/contracts/durations";
import type { ToolResult } from "@plenvaro/contracts/runs";
import { cutCharacters } from "@plenvaro/contracts/text";
import { finalPayload } from "@plenvaro/txn";
import { isVisibleTo, type Matter } from "@plenvaro/work";
import type { AssistantToolCall } from "../../assistant/ports.ts";
import { cards } from "../../cards/feature.ts";
import { pastCardsOf, queueOf } from "../../cards/index.ts";
import { boardOf, standingOf } from "../matters/board.ts";
import type { PositionsContext } from "../positions-context.ts";
import { textOfPayload } from "../weekly/card-facts.ts";
import { positionsNamed, workablePositions } from "./hand-over.ts";

const MOST_ROWS = 20;
const MATTERS_A_POSITION = 10;
const LATEST_ENTRIES = 8;
const SEARCHED_MATTERS = 200;
/**
 * Applies to each excerpt by itself, so eight timeline entries can together bring up to eight
 * times this length.
 */
const EXCERPT_CHARACTERS = 300;
const SENT_DAYS = { usual: 7, most: 90 };

export async function workOverview(
  context: PositionsContext,
  { actor, input }: AssistantToolCall,
): Promise<ToolResult> {
  const held = workablePositions(context, actor.person_id);
  const named = textOf(input.position)?.trim();
  // Without a name, all of the workable positions are covered.
  const wanted = named ? positionsNamed(context, held, named) : held;
  // An unmatched name is an error because an empty list would read as if the position had no work.
  if (named && wanted.length === 0) return { status: "error", reason: `用户名下没有「${named}」这个岗位。` };
  const overviews = wanted.map(async (position) => {
    const rows = await boardOf(context, position);
    // Counts run over all rows of the board, before the cut below. With 14 open matters the counts
    // add up to 14, while only the first 10 are listed.
    const count = (group: string) => rows.filter((row) => row.group === group).length;
    const matters = rows.slice(0, MATTERS_A_POSITION).map(({ matter, ...phase }) => ({ ...briefly(matter), ...phase }));
    return { position: position.name.zh, doing: count("doing"), stuck: count("stuck"), done: count("done"), matters };
  });
  return { status: "ok", data: { positions: await Promise.all(overviews) } };
}

export async function myPendingCards({ brand }: PositionsContext, { actor }: AssistantToolCall): Promise<ToolResult> {
  const whose = { workspace_id: brand.id, person_id: actor.person_id };
  // The cursor only tells whether there is more. The tool takes no input, so a next page can't be
  // asked for.
  const { items, next_cursor } = queueOf(brand.server.shared(cards).txn, whose, { limit: MOST_ROWS });
  return { status: "ok", data: { cards: items.map(cardRow), has_more: next_cursor !== undefined } };
}

export async function recentSent(
  { brand }: PositionsContext,
  { actor, input }: AssistantToolCall,
): Promise<ToolResult> {
  // A missing, non-numeric or below-one value falls back to the usual span, and a larger one is
  // capped: 0 gives 7, 30 stays 30, and 365 gives 90. The span used is returned as `days`, so the
  // answer can state it correctly.
  const days =
    typeof input.days === "number" && input.days >= 1 ? Math.min(input.days, SENT_DAYS.most) : SENT_DAYS.usual;
  const since = new Date(Date.parse(brand.clock.now()) - days * DAY_MS).toISOString();
  const query = { kind: "outbound_draft", outcome: "applied", by: "ended", since, limit: MOST_ROWS } as const;
  const whose = { workspace_id: brand.id, person_id: actor.person_id };
  const { items, next_cursor } = pastCardsOf(brand.server.shared(cards).txn, whose, query, "UTC");
  return { status: "ok", data: { days, sent: items.map(sentRow), has_more: next_cursor !== undefined } };
}

export async function matterProgress(context: PositionsContext, call: AssistantToolCall): Promise<ToolResult> {
  const found = mattersMeant(context, call);
  // Only the first two matches matter here: none is an error, one is described in full, and a
  // second means that the request was ambiguous.
  const [matter, other] = found;
  if (!matter) return { status: "error", reason: "没有找到这件事。" };
  // Gives brief rows with their ids instead of guessing, so that the next call can name one by
  // `matter_id`.
  if (other) return { status: "ok", data: { several: found.slice(0, MOST_ROWS).map(briefly) } };
  // `matter` is taken out so that the whole record does not slip into the result through `phase`.
  const { timeline, cards: open, matter: _matter, ...phase } = await standingOf(context, matter);
  const latest = timeline.slice(-LATEST_ENTRIES).map(({ at, kind, text }) => ({ at, kind, text: excerpt(text) }));
  const allCards = context.brand.server.shared(cards);
  // Seeing a matter is not enough to see its cards: those that have not reached this person are
  // left out.
  const mine = open.filter(({ id }) => allCards.hasReached(id, call.actor.person_id)).map(cardRow);
  // The phase is worked out as for an open matter, so for a closed one it would mislead and is
  // omitted; `status` speaks for itself.
  return { status: "ok", data: { ...briefly(matter), ...(matter.status !== "closed" && phase), latest, cards: mine } };
}

/**
 * An id that finds a matter settles the question, even when `query` is given too. An id that finds
 * nothing falls through to the words.
 */
function mattersMeant({ matters, work }: PositionsContext, { actor, input }: AssistantToolCall): Matter[] {
  const visible_to = matters.viewerOf(actor);
  const matter = work.getMatter(textOf(input.matter_id)?.trim() ?? "");
  // A hidden matter gives the same empty result as an unknown one, so the reply does not reveal
  // that it exists.
  if (matter) return isVisibleTo(matter, visible_to) ? [matter] : [];
  const words = textOf(input.query)?.trim().toLowerCase();
  if (!words) return [];
  // The words are only compared with this many listed matters; one beyond them can still be
  // reached by its id.
  const recent = work.listMatters({ visible_to, limit: SEARCHED_MATTERS });
  // The line break keeps a phrase from matching across the end of the title and the start of the
  // summary.
  return recent.filter(({ title, context }) => `${title}\n${context.summary}`.toLowerCase().includes(words));
}

function briefly({ id: matter_id, title, status, context: { summary, last_activity } }: Matter) {
  return { matter_id, title, status, summary: excerpt(summary), last_activity };
}

/** Never the card itself: that holds its decision tokens. */
function cardRow({ id: card_id, kind, title, summary, created_at, expires_at, subject }: ApprovalItem) {
  return { card_id, kind, title, summary: excerpt(summary), created_at, expires_at, matter_id: subject.matter_id };
}

function sentRow(card: ApprovalItem) {
  const payload = finalPayload(card);
  const { channel, recipients } = membersOf(payload);
  // The time of the last attempt to apply the card, or that of its last update where no attempt is
  // recorded.
  const sent_at = card.apply?.attempts.at(-1)?.at ?? card.updated_at;
  const text = excerpt(textOfPayload(payload) ?? card.summary);
  return { title: card.title, channel, recipients, sent_at, text, matter_id: card.subject.matter_id };
}

function excerpt(text: string): string {
  return cutCharacters(text, EXCERPT_CHARACTERS);
}
