/*
 * Takes a request to a position all the way from checks to a started run. Everything that can
 * reject it comes before the matter is created; after that come attachments, then either a card
 * that asks for the duty or a run. Who worded the request decides how it is recorded: a person's
 * own words go through `work.say`, an agent's are written as a brief and run with `work.run`.
 */
import { ApiError, type HeldDuty, type OpenedMatter, type PositionOpening } from "@plenvaro/api";
import type { RecordRef } from "@plenvaro/contracts";
import { cutCharacters } from "@plenvaro/contracts/text";
import { classifyEntryIntent } from "@plenvaro/roles/routing";
import type { Attachment, Matter } from "@plenvaro/work";
import { BRIEF_ENTRY } from "../../runs/index.ts";
import { ownDuties, requireHeld } from "../held-positions.ts";
import type { PositionsContext } from "../positions-context.ts";
import { chooseDuty, routeChoiceCard } from "./duty-choice.ts";

const LONGEST_TITLE_FROM_BRIEF = 40;
const ROUTER = { kind: "system", id: "router" } as const;

export interface Opening extends PositionOpening {
  /**
   * Any id that `requireHeld` accepts, so it may also be a packaged position or an assignment.
   */
  position_id: string;
  person_id: string;
  pinned?: RecordRef[];
  /** Nobody is looking at the position, so nobody is asked which duty it is for. */
  detach?: boolean;
  /** Stores what the person sends along, once there is a matter for it. */
  attach?: ((matter_id: string) => Promise<Attachment[]>) | undefined;
  /** The agent that put the request into words. They then don't count as the person's own, who never saw them. */
  worded_by?: string;
}

/** Opens a matter under the duty that fits, and starts a run on it. Where no duty stands out, a card asks first. */
export async function openInPosition(context: PositionsContext, opening: Opening): Promise<OpenedMatter> {
  const { brand, chart, work } = context;
  const { person_id, worded_by } = opening;
  const position = requireHeld(chart, person_id, opening.position_id);
  // The summary wins over the title, and blank strings count as missing. This text drives the
  // routing, the timeline entry and the run alike.
  const text = opening.summary?.trim() || opening.title?.trim();
  if (!text) throw new ApiError("invalid_input", "要说清楚做什么（title 和 summary 都是空的）");
  // Chosen before anything is stored, so that a person without a fitting duty leaves no empty
  // matter behind.
  const { duty, route } = chooseDuty(chart, ownDuties(position), text, opening);

  // `position_id` is the assignment, by which the board lists matters; the position itself goes in
  // `position_template_id`. `role_id` is passed only for a real pick, not for the likeliest duty
  // of an undecided route.
  const { id } = work.createMatter({
    kind: "project",
    ...titleOf(opening, text),
    ...askOf(opening, text, work.now()),
    entry: "position",
    position_template_id: position.position_id,
    position_id: duty.my_assignment_id,
    ...(route.picked !== undefined && { role_id: duty.role_id }),
    participants: [person_id],
    pinned: opening.pinned,
  });
  // Has to follow the creation, since storing needs the matter's id, and precede the words, since
  // their entry carries the attachments.
  const attachments = (await opening.attach?.(id)) ?? [];
  const files = attachments.length > 0 && { attachments };
  // Kept as a function because the two paths below write the words at different points. Both kinds
  // of entry are ones that `lastRequestOf` recognises, so a later run can find the request.
  const tellWords = () =>
    worded_by === undefined
      ? work.appendEvent(id, { kind: "human_message", text, actor: { kind: "person", id: person_id }, ...files })
      : work.appendEvent(id, { kind: BRIEF_ENTRY, text, actor: { kind: "agent", id: worded_by }, ...files });

  // No run starts on this path, so the words are written here whoever worded them.
  if (route.picked === undefined) {
    tellWords();
    const card = await brand.cards.propose(routeChoiceCard(work.requireMatter(id), person_id, route.candidates));
    // The standing of a matter finds its cards through timeline entries, so without this one the
    // card would not count as open there.
    work.appendEvent(id, { kind: "card", text: card.title, actor: ROUTER, approval_item_id: card.id });
    return { matter: work.requireMatter(id), route, card_id: card.id };
  }

  if (route.reason !== undefined) {
    const actions = route.alternatives?.map(({ role_id, role_name }) => ({ kind: "reroute", role_id, role_name }));
    // An empty or absent list of alternatives adds no `actions` field.
    work.appendEvent(id, { kind: "status", text: route.reason, actor: ROUTER, ...(actions?.length && { actions }) });
  }
  // Only for an agent's wording: `work.run` gets the text but no attachments, so this entry is
  // what carries them. A person's words are handed to `work.say` in `start`, and writing them here
  // too would risk showing them twice.
  if (worded_by !== undefined) tellWords();
  const run_id = await start(context, id, duty, { ...opening, text, attachments });
  // Only now, since speaking into a quick question reveals it.
  if (opening.mode === "quick") hideQuick(context, id);
  return { matter: work.requireMatter(id), route, ...(run_id !== undefined && { run_id }) };
}

async function start(
  { work }: PositionsContext,
  matter_id: string,
  { my_assignment_id: assignment_id }: Required<HeldDuty>,
  { person_id, worded_by, text, attachments }: Opening & { text: string; attachments: Attachment[] },
): Promise<string | undefined> {
  if (worded_by !== undefined) return (await work.run(matter_id, { person_id, assignment_id, brief: text })).run_id;
  const said = await work.say(matter_id, { person_id, assignment_id, text, attachments });
  // Speaking may have another outcome than a started run; the result then has no `run_id`.
  return said.outcome === "started" ? said.run_id : undefined;
}

function hideQuick({ work }: PositionsContext, matter_id: string): void {
  // Read afresh, because the whole record is written back and an older copy would undo what
  // starting the run changed.
  const matter = work.requireMatter(matter_id);
  if (matter.ask) work.store.putMatter({ ...matter, ask: { ...matter.ask, quick: true } });
}

/**
 * A given title is kept as it is. Otherwise the first line of the text serves, so "Plan the
 * sale\nfor May" becomes "Plan the sale" with the source "brief".
 */
function titleOf({ title, worded_by }: Opening, text: string): Pick<Matter, "title" | "title_source"> {
  if (title?.trim()) return { title, title_source: worded_by === undefined ? "user" : "ai" };
  const [firstLine = ""] = text.split("\n", 1);
  return { title: cutCharacters(firstLine, LONGEST_TITLE_FROM_BRIEF), title_source: "brief" };
}

function askOf({ mode }: Opening, text: string, at: string): Pick<Matter, "ask"> {
  // An explicit mode outranks the classifier. Anything other than a task is marked as a question,
  // including "quick", whose `quick` flag `hideQuick` adds later.
  return (mode ?? classifyEntryIntent(text).intent) === "task" ? {} : { ask: { at } };
}
