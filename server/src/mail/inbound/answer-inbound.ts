/*
 * Turns an inbound mail into an entry in a conversation and then into an answer. The matter that
 * pins the thread is found or opened, its timeline tells whether this mail has been dealt with,
 * and the brief and attachments are gathered before anything is filed. After that the mail is
 * noted as needing no reply, answered by the support module, or given to a run. The pipeline may
 * hand in the same event again, so the steps up to filing have to bear repetition.
 */
import { textOfEvent, type InboundEvent } from "@plenvaro/channels/delivery";
import { INBOUND_BODY_CHARS, inboundDigest, isOwnMessage, locateInbound } from "@plenvaro/channels/messages";
import type { RecordRef } from "@plenvaro/contracts";
import { cutCharacters } from "@plenvaro/contracts/text";
import type { Assignment } from "@plenvaro/roles";
import type { Attachment, Matter, Work } from "@plenvaro/work";
import type { Brand } from "../../assembly/brand.ts";
import { runs } from "../../runs/feature.ts";
import { work as workFeature } from "../../work/feature.ts";
import { EMAIL_ACTOR, type MailContext } from "../mail-context.ts";
import type { SupportMail } from "../slots.ts";
import { holderOfRole } from "./desks.ts";
import { noteWithoutReply } from "./without-reply.ts";

const LABEL_CHARS = 80;
const RECENT_ENTRIES = 200;
const READ_WITH = "客服收件箱工具 list_support_threads";

/** Files a mail into its conversation and starts the run that answers it. When it throws, the pipeline tries again. */
export async function answerInbound(context: MailContext, event: InboundEvent): Promise<"later" | undefined> {
  const { brand } = context;
  const [{ work }, registry] = await Promise.all([brand.use(workFeature), brand.use(runs)]);
  // Without a role there is no desk, but an existing matter may still name a position that has a
  // holder.
  const desk = event.routing.role_id === undefined ? undefined : holderOfRole(brand, event.routing.role_id);
  const matter = conversationOf(work, event, desk);
  const ref = { type: "inbound_event", id: event.id };
  const timeline = work.store.listMatterEvents(matter.id, { limit: RECENT_ENTRIES });
  // The place of this mail in the timeline, or -1 when it isn't filed yet.
  const filedAt = timeline.findIndex((entry) => entry.ref?.id === ref.id);
  const wasAnswered = timeline.some((entry) => entry.kind === "card" && entry.ref?.id === ref.id);
  // A run at or after the mail's own entry has dealt with it. In [run, mail A] the slice from 1
  // holds no run, so A goes on; in [mail A, mail B, run] both are done. The test for -1 is needed
  // because slice(-1) would look at the last entry.
  if (wasAnswered || (filedAt >= 0 && timeline.slice(filedAt).some(({ kind }) => kind === "run"))) return undefined;

  const body = textOfEvent(event).trim() || "（这封信没有正文）";
  const brief = await briefOf(context, event, body, matter.id);
  const attachments = await filesOf(context, event);
  // Two runs side by side would write one card, and the one that knows less might write it last.
  if (registry.active().some(({ matter_id }) => matter_id === matter.id)) return "later";

  // A run's brief is fenced as outside text because it repeats the newest entry, and that one is a channel's.
  const text = cutCharacters(body, INBOUND_BODY_CHARS).trim();
  // When an earlier try filed the mail and then failed, it is the newest entry already and isn't
  // added twice.
  if (timeline.at(-1)?.ref?.id !== ref.id) {
    work.setStatus(matter.id, "open");
    const files = attachments.length > 0 && { attachments };
    work.appendEvent(matter.id, { kind: "human_message", text, actor: EMAIL_ACTOR, ref, ...files });
  }
  // The position that the matter was opened with comes first, so a conversation stays with its
  // holder while that assignment lives. With no holder at all the mail stays filed and no run
  // starts.
  const holder = liveAssignment(brand, matter.position_id) ?? desk;
  if (!holder) return undefined;
  // Only an explicit false stops here; a missing value leads to an answer.
  if (event.channel_meta?.generates_draft === false) {
    noteWithoutReply(brand, work, { event, matter, holder });
    return undefined;
  }
  // Filing comes before this step, so the entry is there whether the support module or a run
  // answers.
  if (!(await answersItself(context, event, { matter, holder }))) {
    await work.run(matter.id, { person_id: holder.person_id, assignment_id: holder.id, brief });
  }
  noteMatter(context, event, matter.id);
  return undefined;
}

/** A mail is answered whether or not its files can be read. */
async function filesOf(context: MailContext, event: InboundEvent): Promise<Attachment[]> {
  const { brand, slots } = context;
  const record = locate(context, event)?.record;
  try {
    // No stored record, or no reader in the slots, also gives an empty list.
    return (record && (await slots.readFiles?.(brand, record))) ?? [];
  } catch (error) {
    brand.server.report("reading the files of a mail", error);
    return [];
  }
}

/** A failure leaves the mail to a run. */
async function answersItself(
  context: MailContext,
  event: InboundEvent,
  desk: Pick<SupportMail, "matter" | "holder">,
): Promise<boolean> {
  const record = locate(context, event)?.record;
  try {
    // False when the mail isn't stored or there is no support module, which sends it to a run just
    // as a failure does.
    return (record && (await (await context.support())?.answer({ ...desk, record, event }))) ?? false;
  } catch (error) {
    context.brand.server.report("answering a mail without a run", error);
    return false;
  }
}

/** The matter that pins the mail's thread. The first mail of a thread opens it. */
export function conversationOf(work: Work, { actor, thread }: InboundEvent, desk: Assignment | undefined): Matter {
  const [existing] = work.listMatters({ kind: "conversation", thread: thread.external_id, limit: 1 });
  // A later mail may be the first whose sender is known, so the customer is pinned then as well.
  if (existing) return actor.resolved ? work.pin(existing.id, actor.resolved) : existing;
  const label = cutCharacters(actor.display || actor.external_id || "客户", LABEL_CHARS);
  // The pinned thread is what the lookup above finds for the next mail; without it each mail would
  // open a matter of its own.
  const pinned: RecordRef[] = [{ type: "thread", id: thread.external_id }, ...(actor.resolved ? [actor.resolved] : [])];
  return work.createMatter({
    kind: "conversation",
    title: `与 ${label} 的往来`,
    pinned,
    ...(desk && { position_id: desk.id, role_id: desk.role_id }),
  });
}

/** The digest of a stored mail. One that is stored no more is given as it is. */
async function briefOf(context: MailContext, event: InboundEvent, body: string, matter_id: string): Promise<string> {
  const thread_id = event.thread.external_id;
  const from = event.actor.display ?? event.actor.external_id;
  const located = locate(context, event);
  if (!located) return `发件人：${from}\n正文：\n${cutCharacters(body, INBOUND_BODY_CHARS)}`;
  // The preceding message goes into the digest only when there is no background for the thread,
  // which takes its place and follows after the digest.
  const { record, previous } = located;
  const background = await threadContextOf(context, thread_id);
  const digest = inboundDigest({
    from: from || record.from.email,
    subject: record.subject,
    message_id: record.id,
    matter_id,
    thread_id,
    body,
    readWith: READ_WITH,
    ...(previous &&
      !background && {
        previous: { who: isOwnMessage(previous) ? "us" : "customer", id: previous.id, text: previous.text },
      }),
  });
  return background ? `${digest}\n\n${background}` : digest;
}

/**
 * A failure counts as no background, so the brief falls back on the preceding message.
 */
async function threadContextOf(context: MailContext, thread_id: string): Promise<string | undefined> {
  try {
    return await (await context.inbox()).threadContext?.([thread_id]);
  } catch (error) {
    context.brand.server.report("reading a conversation's context", error);
    return undefined;
  }
}

/**
 * Links the stored mail to its matter. It is called last, so a mail that was put off or needs no
 * reply isn't linked here.
 */
function noteMatter(context: MailContext, event: InboundEvent, id: string): void {
  const record = locate(context, event)?.record;
  if (record) context.messages.update(record.id, { linked: { type: "matter", id } });
}

function locate({ messages }: MailContext, { dedupe_key, thread }: InboundEvent) {
  // The key carries the channel's prefix, which the lookup is made without: "email:abc" becomes
  // "abc".
  return locateInbound(messages, thread.external_id, dedupe_key.replace(/^email:/, ""));
}

/**
 * A revoked assignment counts as none, like an unknown id, so the caller falls back on the desk.
 */
function liveAssignment({ server }: Brand, id: string | undefined): Assignment | undefined {
  const assignment = id === undefined ? undefined : server.roles.assignments.get(id);
  return assignment?.revoked_at === undefined ? assignment : undefined;
}
