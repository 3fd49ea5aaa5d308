/*
 * Carries out one item of a confirmed plan and gives the id of what came of it. `sendItem`
 * branches by kind: a note goes to the brand's knowledge, a memory to the assistant, and anything
 * else opens a matter at a position. A repeated send looks for earlier results first: a note by
 * its subject key, a matter by its title and time of creation.
 */
import type { FanoutItemView, FanoutPlan } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import { cutCharacters } from "@plenvaro/contracts/text";
import { FANOUT_NOTE_SUBJECT, fanoutNoteCard } from "@plenvaro/roles/routing";
import type { Brand } from "../../assembly/brand.ts";
import { knowledge } from "../../knowledge/feature.ts";
import { positions } from "../../positions/feature.ts";
import { work } from "../../work/feature.ts";
import type { AssistantModule } from "../assistant.ts";
import { itemOf, taskSummaryOf } from "./items.ts";

const TITLE_CHARACTERS = 40;
const MATTERS_SEARCHED = 200;

export interface Batch {
  brand: Brand;
  assistant: AssistantModule;
  actor: Actor;
  session_id: string;
  plan: FanoutPlan;
}

type Sent = NonNullable<FanoutItemView["sent"]>;

/** `earlierTry`: when a try began of which nobody knows the end. What that made is taken, and not made again. */
export async function sendItem(batch: Batch, item: FanoutItemView, earlierTry: string | undefined): Promise<Sent> {
  const { assistant, actor, session_id } = batch;
  if (item.kind === "note") return { note_card_id: await writeNote(batch, item) };
  if (item.kind === "memory") {
    return { memory_id: assistant.rememberFromFanout(actor, { texts: [item.text], session_id })[0]?.id };
  }
  // White space is joined before the cut, so a long run costs one character, and trimmed after it,
  // since the cut may end on a blank. `openedSince` finds a matter by exactly this title, so both
  // tries must derive it in the same way.
  const title = cutCharacters(item.text.replace(/\s+/g, " "), TITLE_CHARACTERS).trim();
  // A first try opens its matter without searching, even if another one has the same title.
  const found = earlierTry === undefined ? undefined : await openedSince(batch, title, earlierTry);
  return { matter: { id: found ?? (await openMatter(batch, item, title)), title } };
}

/** The words are the assistant's: confirming the plan asks for the work, and not for anything to be sent unseen. */
async function openMatter({ brand, actor, plan }: Batch, item: FanoutItemView, title: string): Promise<string> {
  const { position_id = "", role_id, text } = item;
  const tasks = plan.items.filter(({ kind, skipped }) => kind === "task" && !skipped);
  // Counts positions, not tasks: three tasks for two positions give 2, and a task without a
  // position adds nothing.
  const reached = new Set(tasks.flatMap((task) => task.position_id ?? []));
  const summary = `${text}\n\n${taskSummaryOf(itemOf(item), { title: plan.title, positions: reached.size })}`;
  const opening = { person_id: actor.person_id, position_id, role_id, title, summary, worded_by: "assistant" };
  const { matter } = await (await brand.use(positions)).open({ ...opening, mode: "task", detach: true });
  return matter.id;
}

async function openedSince({ brand, actor, plan }: Batch, title: string, since: string): Promise<string | undefined> {
  const matters = await brand.use(work);
  // Matters that items of this plan already name are passed over, so two items with the same title
  // do not end up sharing one.
  const taken = new Set(plan.items.map(({ sent }) => sent?.matter?.id));
  // `since` is a string, so the comparison holds only while `created_at` is written in the same
  // time format.
  return matters.work
    .listMatters({ visible_to: matters.viewerOf(actor), limit: MATTERS_SEARCHED })
    .find((matter) => matter.title === title && matter.created_at >= since && !taken.has(matter.id))?.id;
}

/** It is in force at once only for a person who may write the brand's knowledge. Otherwise it waits as a proposal. */
async function writeNote({ brand, actor, plan }: Batch, item: FanoutItemView): Promise<string> {
  const { db, store, access } = await brand.use(knowledge);
  const { batch_id, source } = plan;
  const { position_name } = item;
  const context = { workspace_id: brand.id, batch_id, source, owner: actor.person_id, at: brand.clock.now() };
  const note = fanoutNoteCard(itemOf(item), { ...context, position_name });
  // A note with this key is given back as it stands, whether in force or still proposed, and is
  // not activated here.
  const notes = store.listUnchecked({ subject_type: FANOUT_NOTE_SUBJECT });
  const written = notes.find(({ subject }) => subject.key === note.subject.key);
  if (written) return written.id;
  // One assignment that may write this note is enough.
  const mayWrite = access
    .readersOf(actor)
    .some(({ assignment_id }) => access.mayWrite({ ...actor, assignment_id }, note));
  // Both steps share a transaction: a proposal left behind by a failed activation would be taken
  // as written by the next try.
  return db.transaction(() => {
    const { id } = store.propose(note);
    if (mayWrite) store.activate(id, actor.person_id);
    return id;
  });
}
