/*
 * Hands work from a person's assistant to one of their positions by opening a matter there.
 * handToPosition is the tool: it must arrive at exactly one position, by name or by what the text
 * is about, and then calls handOver. That opens the matter and lets takeOver bring along what was
 * attached. If the position stays unclear, nothing is opened, and the answer tells the assistant
 * to ask.
 */
import type { OpenedMatter } from "@plenvaro/api";
import { textOf } from "@plenvaro/contracts/cards";
import { loadBundledPositions, OWNER_POSITION_ID, type FanoutPosition } from "@plenvaro/roles";
import { mentionedPositions, namedRole, resolveFanoutDraft, routeProfileOf } from "@plenvaro/roles/routing";
import type { Attachment } from "@plenvaro/work";
import type { AssistantTool, AssistantToolCall, WorkMedia } from "../../assistant/ports.ts";
import { actingFor } from "../../cards/index.ts";
import { work as workFeature } from "../../work/feature.ts";
import { heldPositions, ownDuties, type HeldPosition } from "../held-positions.ts";
import { openInPosition, type Opening } from "../matters/open.ts";
import type { PositionsContext } from "../positions-context.ts";

const ASSISTANT = "assistant";

/** Owning the brand is no position to hand work to. */
export function workablePositions({ chart }: PositionsContext, person_id: string): HeldPosition[] {
  // A position in which the person has no duties of their own is left out too, as nobody there
  // could take the work.
  return heldPositions(chart, person_id).filter(
    (held) => held.position_id !== OWNER_POSITION_ID && ownDuties(held).length > 0,
  );
}

/** Those that the words name: by id or name, or by what else a packaged position is called. */
export function positionsNamed(context: PositionsContext, held: HeldPosition[], words: string): HeldPosition[] {
  // An exact hit on an id or name ends the search, so the looser match below can't add a second
  // position and make the choice unclear. Two positions with the same name are both returned.
  const exact = held.filter(({ position_id, name }) => [position_id, name.zh, name.en].includes(words.trim()));
  if (exact.length > 0) return exact;
  const names = held.map((position) => namesOf(context, position));
  const ids = mentionedPositions(names, words);
  return held.filter(({ position_id }) => ids.includes(position_id));
}

/** With what the person sent along. Where that can't be taken over, the timeline says what stayed behind. */
export async function handOver(
  context: PositionsContext,
  opening: Opening,
  { files = [], images = [] }: WorkMedia,
): Promise<OpenedMatter> {
  const names = [...files, ...images].map(({ name }) => `「${name}」`);
  // An empty text with attachments gets a stock request to look at them. With neither, the summary
  // stays undefined.
  const summary = opening.summary || (names.length > 0 ? "看一下附件" : undefined);
  // A callback, because the files belong to a matter whose id exists only once it is opened.
  const attach = names.length > 0 ? (id: string) => takeOver(context, opening, id, { files, images }) : undefined;
  return openInPosition(context, { ...opening, summary, attach, mode: "task", detach: true });
}

async function takeOver(
  { brand, work }: PositionsContext,
  { person_id, summary: said = "" }: Opening,
  matter_id: string,
  media: Required<WorkMedia>,
): Promise<Attachment[]> {
  // Files are attached as the person acting in the matter's role, so the role is read from the
  // matter and not from the opening.
  const actor = actingFor(brand, person_id, work.requireMatter(matter_id).role_id);
  const { attach } = brand.server.shared(workFeature);
  try {
    // The await matters: without it, a rejected attach would slip past the catch, and the note
    // below would never be written.
    if (actor && attach) return await attach(brand, actor, { matter_id, said }, media);
  } catch (error) {
    brand.server.report("taking files over into a matter", error);
  }
  // Reached when attaching failed, and also when there is no actor or no attach. The matter stays
  // open without the files, and its timeline says so.
  const names = [...media.files, ...media.images].map(({ name }) => `「${name}」`).join("、");
  const text = `附件${names}留在了助理的对话里，这里的 AI 看不到；要用到的内容请贴进来`;
  work.appendEvent(matter_id, { kind: "status", text, actor: { kind: "system", id: ASSISTANT } });
  return [];
}

export async function handToPosition(
  context: PositionsContext,
  { actor: { person_id }, input, media }: AssistantToolCall,
): ReturnType<AssistantTool["run"]> {
  // Blank text counts as none. Input that can't be used gives an error result for the assistant to
  // act on, whereas a failure while opening the matter is thrown.
  const summary = textOf(input.text)?.trim();
  if (!summary) return { status: "error", reason: "text 要写上交代什么。" };
  const held = workablePositions(context, person_id);
  if (held.length === 0) return { status: "error", reason: "用户还没有岗位，先让他建一个。" };
  const named = textOf(input.position)?.trim();
  // Taking two entries is enough to tell the cases apart: none leaves position undefined, one is
  // the answer, and a second in other means that the choice is open.
  const [position, other] = named ? positionsNamed(context, held, named) : positionsFitting(context, held, summary);
  if (!position || other) {
    const names = held.map(({ name }) => name.zh).join("、");
    return { status: "error", reason: `定不了交给哪个岗位，没有交出去。用户的岗位有：${names}。问他交给哪一个。` };
  }

  const { position_id, name } = position;
  const duties = ownDuties(position);
  const dutyNames = duties.map(({ role_id, name: { zh, en } }) => ({ role_id, names: [role_id, zh, en] }));
  const role_id = namedRole(textOf(input.duty) ?? "", dutyNames);
  const opening = { person_id, position_id, role_id, summary, title: textOf(input.title), worded_by: ASSISTANT };
  const { matter } = await handOver(context, opening, media);
  // Taken from the role that the matter really has, since the input may have named no duty. A
  // general position reports none.
  const duty_name = position.general ? undefined : duties.find((duty) => duty.role_id === matter.role_id)?.name.zh;
  const dispatch = { matter_id: matter.id, title: matter.title, position_id, position_name: name.zh, duty_name };
  return { status: "ok", data: dispatch, dispatches: [dispatch] };
}

/** The one that the text names or is about. Failing that, the only working position, or else the general one. */
function positionsFitting(context: PositionsContext, held: HeldPosition[], text: string): HeldPosition[] {
  // The general position is kept out of the matching, so it can't compete with one that has a
  // special field.
  const working = held.filter(({ general }) => !general);
  const profiles = working.map((position) => profileOf(context, position));
  const position_id = resolveFanoutDraft(profiles, { kind: "task", text })?.position_id;
  if (position_id !== undefined) return held.filter((position) => position.position_id === position_id);
  // Without a match, one working position is the answer and two are both returned, which makes
  // handToPosition ask. Only with no working position does the general one get the work.
  return working.length > 0 ? working : held;
}

/** What a piece of work is matched against. */
export function profileOf(context: PositionsContext, position: HeldPosition): FanoutPosition {
  // Built from the person's own duties, so a duty that somebody else has in the position doesn't
  // draw work to it.
  const duties = ownDuties(position).map(({ role_id }) => routeProfileOf(context.chart.requireRole(role_id)));
  return { ...namesOf(context, position), duties };
}

function namesOf({ chart }: PositionsContext, { position_id: id, name }: HeldPosition) {
  // A position made from a template goes by the template's aliases, and any other by those under
  // its own id. If no packaged position has that id, the English name is the only alias.
  const template = chart.positionOf(id)?.from_template ?? id;
  const aliases = loadBundledPositions().find((position) => position.id === template)?.aliases ?? [];
  return { id, name: name.zh, aliases: [name.en, ...aliases] };
}
