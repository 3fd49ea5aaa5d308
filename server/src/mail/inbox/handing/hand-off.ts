/*
 * Hands a mail to a position or to the assistant, and marks on the mail who took it and in which
 * matter. handToPosition queues the calls for one position and mail, and handOn does the work: it
 * turns away mail that no person wrote, reuses an earlier hand-off, checks that the position is
 * open, and then opens or continues a matter. Its mark comes last, once that has succeeded.
 * Triage's own guesses take the same path through handByGuess.
 */
import type { MessageRecord } from "@plenvaro/channels/messages";
import { singleSpaced } from "@plenvaro/contracts/lenient";
import { cutCharacters, fenceMailFields } from "@plenvaro/contracts/text";
import { positions } from "../../../positions/feature.ts";
import { copiesOf, domainOf, originOf, type InboxContext } from "../context.ts";
import { mailTextOf, summaryMessages } from "../sorting/prompts.ts";
import { assistantInbound } from "./assistant-inbound.ts";
import { ASSISTANT_POSITION_ID, deskOfPosition, holderOf, positionOptions } from "./positions.ts";

/**
 * An accepted mail can lack a matter_id, as when a desk takes it and no link is found on it
 * afterwards.
 */
export type HandOffResult = { accepted: true; matter_id?: string | undefined } | { accepted: false; refused: string };

const SUMMARY_CHARS = 60;

export function titleOf({ subject, from }: MessageRecord): string {
  return subject.trim() || `来自 ${from.email} 的信`;
}

/** A mail that a rule sorted has only its subject for a summary. One is written when somebody is going to read it. */
export async function summaryOf({ model }: InboxContext, mail: MessageRecord): Promise<string> {
  const { summary = "", by } = mail.triage ?? {};
  if (by === "model" && summary) return summary;
  const written = await model.ask("message_summary", summaryMessages(mailTextOf(mail)));
  // If the model gives nothing, the summary from triage stands, even an empty one.
  return written ? cutCharacters(singleSpaced(written), SUMMARY_CHARS) : summary;
}

/** Never fails: what goes wrong is the reason of a refusal. A mail that was accepted is marked as taken. */
export function handToPosition(
  context: InboxContext,
  mail: MessageRecord,
  position_id: string,
  person_id: string,
  { by_ai }: { by_ai?: true } = {},
): Promise<HandOffResult> {
  const { handOffs } = context;
  // Copies that share a message_id wait in the same queue; a mail without one queues under its own
  // id.
  const key = `${position_id} ${mail.message_id ?? mail.id}`;
  // The mark is made only once the matter is open, so a second click has to wait for the first.
  const start = () => handOn(context, mail, { position_id, by: person_id, by_ai });
  // Passing start for both outcomes lets this call run even if the one before it rejected.
  const result: Promise<HandOffResult> = (handOffs.get(key) ?? Promise.resolve()).then(start, start).finally(() => {
    // Only the last call in the queue clears the key. If a second call has already put its promise
    // there, deleting it would let a third start beside the second.
    if (handOffs.get(key) === result) handOffs.delete(key);
  });
  handOffs.set(key, result);
  return result;
}

async function handOn(
  context: InboxContext,
  mail: MessageRecord,
  how: { position_id: string; by: string; by_ai: true | undefined },
): Promise<HandOffResult> {
  const { store, brand } = context;
  const { position_id, by: person_id } = how;
  if (originOf(context, mail) !== "person")
    return { accepted: false, refused: "我们自己的信、退信和自动回复不用交给岗位。" };
  // Without a matter_id, linked is left out of the update altogether instead of being set to an
  // empty link.
  const accept = (matter_id: string | undefined): HandOffResult => {
    store.update(mail.id, {
      handled: { as: "position", ...how, matter_id, at: brand.clock.now() },
      ...(matter_id && { linked: { type: "matter", id: matter_id } }),
    });
    return { accepted: true, matter_id };
  };
  const taken = copiesOf(context, mail).filter(({ handled }) => handled?.position_id === position_id);
  const own = taken.find(({ id }) => id === mail.id);
  // Already marked for this position: the same matter is returned and nothing is written, so
  // repeating the call is harmless.
  if (own) return { accepted: true, matter_id: own.handled?.matter_id };
  // Another copy was taken before, so this one gets its own mark with that copy's matter, and no
  // second matter is opened.
  if (taken[0]) return accept(taken[0].handled?.matter_id);
  // Checked after the copies, so a mail handed over earlier is still accepted when nobody holds
  // the position any more.
  const option = positionOptions(context).find(({ id }) => id === position_id);
  if (!option?.open) return { accepted: false, refused: `${option?.name_zh ?? position_id}岗位没开，开了才能交。` };

  const isAssistant = position_id === ASSISTANT_POSITION_ID;
  let matter_id: string | undefined;
  try {
    matter_id = await (isAssistant
      ? assistantInbound(context, mail, person_id)
      : openAtPosition(context, mail, position_id, person_id));
  } catch (error) {
    // The error's message is shown as the refusal, so what is thrown on the way here should be
    // worded for the user. Without a message, a general sentence takes its place.
    const message = error instanceof Error ? error.message : "";
    return { accepted: false, refused: message || (isAssistant ? "助理没接住。" : "这个岗位没接住。") };
  }
  return accept(matter_id);
}

/** For a position that triage guessed and that is no desk. A refusal leaves the mail in the inbox. */
export async function handByGuess(context: InboxContext, mail: MessageRecord, position_id: string): Promise<void> {
  const { brand, store } = context;
  const person_id = brand.anchor()?.person_id;
  // The stored mail is looked up again, because somebody may have handled it since this record was
  // read.
  if (deskOfPosition(position_id) || person_id === undefined || store.get(mail.id)?.handled) return;
  const result = await handToPosition(context, mail, position_id, person_id, { by_ai: true });
  if (!result.accepted) return;
  // Only the domain goes into the event; the part before the @ is masked.
  const account = `***@${domainOf(mail.account)}`;
  brand.events.append({
    type: "messages.route_confirmed",
    actor: { kind: "system", id: "triage" },
    subject: { type: "message", id: mail.id },
    correlation: { trace_id: `tr_msgai_${mail.id}_${brand.clock.now()}` },
    payload: { route: "position", handed_off: true, by: "ai_guess", position_id, account, matter_id: result.matter_id },
  });
}

/** A later mail of the same conversation goes on in the matter that the position has for it. */
async function openAtPosition(context: InboxContext, mail: MessageRecord, position_id: string, preferred: string) {
  const { brand, store, work, mailboxes } = context;
  const desk = deskOfPosition(position_id);
  // When the desk takes the mail, the matter's id is read from the store, since the record in hand
  // may predate the link. When it declines, the mail goes on to the position's holder.
  if (desk && (await mailboxes.giveToDesk(mail, desk))) return store.get(mail.id)?.linked?.id;
  const holder = holderOf(context, position_id, preferred);
  if (!holder) throw new Error("这个岗位没接住。");
  const { person_id, assignment } = holder;
  const fields = fenceMailFields({ from: mail.from.email, subject: mail.subject, body: mail.text });
  const brief = `收件箱转来一封信，请处理；要回信就起草，等人批。\n${fields}`;

  const earlier = store.thread(mail.thread_id).findLast(({ handled }) => handled?.position_id === position_id)?.handled;
  const matter = earlier?.matter_id === undefined ? undefined : work.getMatter(earlier.matter_id);
  // An earlier matter goes on only while it isn't closed and belongs to the current holder's
  // assignment. After a change of holder, a new one is opened.
  if (matter && matter.status !== "closed" && matter.position_id === assignment.id) {
    // Awaited, so a run that rejects becomes a refusal in handOn and the mail isn't marked.
    await work.run(matter.id, { person_id, assignment_id: assignment.id, brief });
    return matter.id;
  }
  const opened = await (
    await brand.use(positions)
  ).open({
    position_id,
    person_id,
    title: titleOf(mail),
    summary: brief,
    pinned: [{ type: "thread", id: mail.thread_id }],
    mode: "task",
    detach: true,
    worded_by: "triage",
  });
  return opened.matter.id;
}
