/*
 * Serves a person's matters: opening one, listing them page by page, reading one and speaking in
 * it. Calls on an existing matter first turn its id into one the person may see, and the list is
 * limited to the same viewer. What is said goes out under the assignment the person acts in.
 * Events pass through one filter on their way out that removes the texts of files. The list
 * continues from a cursor that encodes a place in its order.
 */
import { ApiError, type MatterOpening, type MattersPort } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import { cutCharacters } from "@plenvaro/contracts/text";
import { listPlaceOf, WorkError, type ListPlace, type MatterEvent, type MatterInput, type Work } from "@plenvaro/work";
import type { Brand } from "../assembly/brand.ts";
import { actingUnder, viewerOf } from "./access.ts";
import type { AttachMedia, WorkSlots } from "./slots.ts";

const PAGE_SIZE = 50;
const LONGEST_TITLE_FROM_BRIEF = 40;
/**
 * Digits can't contain a dot, so the first dot ends the number and the id may hold more:
 * "1700.a.b" is the place 1700 with the id "a.b".
 */
const CURSOR = /^(-?\d{1,16})\.(.+)$/;

export function createMattersPort(work: Work, brand: Brand, slots: Pick<WorkSlots, "attach">): MattersPort {
  const visibleId = (actor: Actor, id: string): string => work.requireVisibleMatter(id, viewerOf(brand, actor)).id;
  const attached: AttachMedia = async (acting, words, media) => {
    // Empty lists count as nothing sent, so plain words work even where the server takes no
    // attachments.
    if (!Object.values(media).some((sent) => sent?.length)) return [];
    if (slots.attach) return slots.attach(brand, acting, words, media);
    throw new ApiError("not_implemented", "这个服务进程还收不了附件，去掉图 / 资料再发一次。");
  };
  return {
    async open(actor, opening) {
      const { person_id, assignment_id, role_id } = actingUnder(brand, actor);
      const placement = { entry: "position", role_id, position_id: assignment_id } as const;
      const { id } = work.createMatter({
        kind: "project",
        ...titleOf(opening),
        ...placement,
        participants: [person_id],
      });
      const text = opening.brief?.trim();
      const said = text ? await work.say(id, { person_id, assignment_id, text }) : undefined;
      // Read after `say`, so the answer shows the matter as it stands by then. A `run_id` is given
      // only when the words started a run.
      return { matter: work.requireMatter(id), ...(said?.outcome === "started" && { run_id: said.run_id }) };
    },

    list(actor, { cursor, limit = PAGE_SIZE, ...filter }) {
      const after = cursor === undefined ? undefined : placeIn(cursor);
      // Asks for one more than the page to learn whether another follows. With a limit of 50, 51
      // found means a cursor made from the 50th, and exactly 50 means none. `visible_to` stands
      // after the filter so that nothing in the filter can replace it.
      const found = work.listMatters({ ...filter, visible_to: viewerOf(brand, actor), after, limit: limit + 1 });
      const items = found.slice(0, limit);
      const last = found.length > limit ? items.at(-1) : undefined;
      return { items, ...(last && { next_cursor: cursorOf(listPlaceOf(last)) }) };
    },

    view(actor, id, limit) {
      const view = work.matterView(visibleId(actor, id), { limit });
      return { ...view, timeline: view.timeline.map(withoutFileTexts) };
    },

    timeline(actor, id, filter) {
      const page = work.timelinePage(visibleId(actor, id), filter);
      return { ...page, timeline: page.timeline.map(withoutFileTexts) };
    },

    async say(actor, id, { text, ...media }) {
      // Comes before the attachments are handed on, so nothing is attached to a matter the person
      // can't see.
      const matter_id = visibleId(actor, id);
      const acting = actingUnder(brand, actor);
      const { person_id, assignment_id } = acting;
      const attachments = await attached(acting, { matter_id, said: text }, media);
      const said = await work.say(matter_id, { person_id, assignment_id, text, attachments });
      return { ...said, message: withoutFileTexts(said.message) };
    },
  };
}

/** People see which files there are. Their texts are for the agent, and can be as long as a book. */
function withoutFileTexts(event: MatterEvent): MatterEvent {
  if (!event.attachments) return event;
  const attachments = event.attachments.map((attachment) => {
    // Copies without `text` and leaves the stored event untouched. Attachments of other kinds keep
    // theirs.
    const { text: _, ...file } = attachment;
    return attachment.kind === "file" ? file : attachment;
  });
  return { ...event, attachments };
}

function titleOf({ title, brief = "" }: MatterOpening): Pick<MatterInput, "title" | "title_source"> {
  // A title of blanks counts as none, while a real one is kept as typed, spaces included.
  if (title?.trim()) return { title, title_source: "user" };
  // Trimmed before the split, so leading empty lines don't matter: "\n\nFix banner\nby Friday"
  // gives "Fix banner".
  const [firstLine = ""] = brief.trim().split("\n", 1);
  return { title: cutCharacters(firstLine, LONGEST_TITLE_FROM_BRIEF), title_source: "brief" };
}

/** It holds the place and not only the id: the matter may have moved up by the time the next page is asked for. */
function cursorOf({ last_activity, id }: ListPlace): string {
  return `${last_activity}.${id}`;
}

function placeIn(cursor: string): ListPlace {
  const [, last_activity, id] = CURSOR.exec(cursor) ?? [];
  // The pattern asks for at least one character after the dot, so a missing id means that the
  // whole cursor didn't match.
  if (id === undefined) throw new WorkError("invalid_input", "cursor 要用上一页给的 next_cursor");
  return { last_activity: Number(last_activity), id };
}
