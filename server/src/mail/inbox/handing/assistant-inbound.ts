/*
 * Lets a person's assistant deal with a mail by drafting a reply, asking for missing company facts
 * or just noting that it came. assistantInbound finds or opens the matter and returns its id while
 * the run goes on in the background. The run asks the model, proposes a card and posts a note with
 * the outcome. Those notes link the two halves: once a fact is saved, saveCompanyFact goes through
 * the ones marked "asked" and runs their mails again.
 */
import type { MessageRecord } from "@plenvaro/channels/messages";
import type { Actor } from "@plenvaro/contracts";
import { singleSpaced, textOf, textsOf } from "@plenvaro/contracts/lenient";
import { cutCharacters } from "@plenvaro/contracts/text";
import type { BrandAnchor } from "../../../assembly/brand.ts";
import { assistant } from "../../../assistant/feature.ts";
import { profile } from "../../../onboarding/profile/feature.ts";
import { company } from "../../../organizations/company/feature.ts";
import { COMPANY_FACT_ZH, isCompanyFactKey } from "../../../organizations/index.ts";
import { askedButEmpty } from "../../index.ts";
import { ASSISTANT_REPLY_FORM } from "../card-forms.ts";
import type { InboxContext } from "../context.ts";
import { parseObject, promptOf, UNTRUSTED_DATA_RULE } from "../sorting/prompts.ts";
import { anchorOfPerson, ASSISTANT_POSITION_ID } from "./positions.ts";
import { conversationOf, groundReply, proposeReply } from "./reply-drafts.ts";

type InboundStatus = "drafted" | "asked" | "noted";

/**
 * The field names are taken from COMPANY_FACT_ZH, so a key added there is offered to the model as
 * well. Names that the model makes up are filtered out in runInbound.
 */
const INBOUND_SYSTEM = [
  "你是用户的助理，替他处理一封没有岗位管的来信。facts 是公司档案里有的资料。只输出一个 JSON 对象：",
  '能回：{"reply": "回信正文，用来信的语言"}。只用 facts、品牌的资料和来信里有的事，不编，不替用户许诺。',
  `对方要的公司资料 facts 里没有：{"missing": [字段]}，字段取自 ${Object.keys(COMPANY_FACT_ZH).join("、")}。`,
  "不用回，或者得用户自己拿主意：{}。",
  UNTRUSTED_DATA_RULE,
].join("\n");

/** Gives the assistant's matter for the conversation. What the assistant makes of the mail follows by itself. */
export async function assistantInbound(context: InboxContext, mail: MessageRecord, person_id: string): Promise<string> {
  const { brand, store, work } = context;
  const holder = anchorOfPerson(context, person_id);
  // Thrown before a matter exists. In a hand-off, handOn catches it and shows this wording as the
  // refusal.
  if (!holder) throw new Error("助理没接住。");
  // Only a mail that the assistant took for this same person counts, so two people don't end up in
  // one matter.
  const earlier = store
    .thread(mail.thread_id)
    .findLast(({ handled }) => handled?.position_id === ASSISTANT_POSITION_ID && handled.by === person_id);
  const { id } =
    work.getMatter(earlier?.handled?.matter_id ?? "") ??
    work.createMatter({
      kind: "conversation",
      title: mail.subject.trim() || `来自 ${mail.from.email} 的信`,
      position_id: holder.assignment.id,
      participants: [person_id],
      pinned: [{ type: "thread", id: mail.thread_id }],
    });
  work.appendEvent(id, { kind: "status", text: "收件箱把这封信交给了助理", actor: { kind: "system", id: "triage" } });
  // Not awaited, so the hand-off doesn't have to wait for the model. The rejection must be caught
  // here because no caller sees it; after the brand is disposed it is dropped.
  void runInbound(context, holder, mail, id).catch((error: unknown) => {
    if (!brand.disposal.aborted) brand.server.report("assistant_inbound_run_failed", error);
  });
  return id;
}

/** A line in the person's assistant chat, for an urgent mail that no position takes. */
export async function escalate(context: InboxContext, mail: MessageRecord, holder: BrandAnchor): Promise<void> {
  const { brand } = context;
  const { subject: title, from, triage, thread_id } = mail;
  try {
    const facts = { title, from: from.name || from.email, summary: triage?.summary, kind: triage?.kind, thread_id };
    (await brand.use(assistant)).postInbound(actorOf(context, holder), { ...facts, escalate: true });
  } catch (error) {
    // The failure is reported and goes no further, so a chat line that can't be posted doesn't
    // stop the caller.
    brand.server.report("assistant_inbound_note_failed", error);
  }
}

/** Saves a fact, and goes back to the mails that waited for it. */
export async function saveCompanyFact(context: InboxContext, actor: Actor, field: string, value: string) {
  const { brand, store } = context;
  const result = (await brand.use(company)).saveCompanyFact(actor, field, value);
  if (!result.ok) return { ok: false as const, message: result.message };
  const holder = anchorOfPerson(context, actor.person_id);
  // Read after the save, so the new value is included when the loop decides which mails can go on.
  const facts = factsOf(context);
  const counts = { drafted: 0, asked: 0, noted: 0 };
  for (const { message_id, missing } of await askedNotes(context, actor)) {
    const mail = store.get(message_id);
    // Somebody may have taken it from the assistant since it asked.
    if (mail?.handled?.position_id !== ASSISTANT_POSITION_ID || !holder) continue;
    // When a note waits for two fields and only one is filled, the mail counts as asked without
    // another model call. Mails that lack nothing run one after the other.
    const status = missing.some((key) => isCompanyFactKey(key) && !facts[key])
      ? "asked"
      : await runInbound(context, holder, mail, mail.handled?.matter_id).catch((error: unknown) =>
          brand.server.report("assistant_inbound_run_failed", error),
        );
    if (status) counts[status]++;
  }
  const next =
    counts.drafted > 0
      ? "告诉用户存进公司档案了，回信已经起草好、在卡片里等他点「发送」。"
      : "告诉用户存进公司档案了。";
  return {
    ok: true as const,
    saved: result.saved,
    drafted_reply_cards: counts.drafted,
    still_waiting: counts.asked,
    next,
  };
}

async function askedNotes({ brand }: InboxContext, actor: Actor) {
  return (await brand.use(assistant)).inboundNotes(actor).filter(({ status }) => status === "asked");
}

async function runInbound(
  context: InboxContext,
  holder: BrandAnchor,
  mail: MessageRecord,
  matter_id?: string,
): Promise<InboundStatus> {
  const { brand, model } = context;
  const facts = factsOf(context);
  const basis = await groundReply(context, holder, mail);
  const system = [INBOUND_SYSTEM, basis.prompt].filter(Boolean).join("\n\n");
  const reply = await model.ask("assistant_inbound", promptOf(system, { facts, ...conversationOf(context, mail) }));
  const answer = parseObject(reply ?? "");
  const named = textsOf(answer.missing).filter(isCompanyFactKey);
  // Joins the fields found by askedButEmpty with those the model named, without duplicates, and
  // drops those that have a value. If the model names two and one is on file, one remains.
  const missing = [...new Set([...askedButEmpty(mail, facts), ...named])].filter((key) => !facts[key]);
  // A single missing fact discards the model's reply, even if it wrote one, so no draft goes out
  // with a gap in it.
  const draft = basis.finish(missing.length === 0 ? textOf(answer.reply).trim() : "");
  const card_id = await proposeReply(context, holder, mail, { form: ASSISTANT_REPLY_FORM, draft, matter_id });

  // The card's id decides, not the draft: without a card the status is "asked" or "noted", even if
  // there was text.
  const status = card_id ? "drafted" : missing.length > 0 ? "asked" : "noted";
  const outcome = {
    drafted: "回信起草好了，在卡片里等你点「发送」。",
    asked: `回信要用到${missing.map((key) => COMPANY_FACT_ZH[key]).join("、")}，公司档案里还没有。告诉我，我就起草。`,
    noted: "我没有起草回信，你看看怎么处理。",
  }[status];
  // Name and subject are the sender's and may be of any length; each is cut to 60 characters to
  // keep the note short.
  const line = (words: string): string => cutCharacters(singleSpaced(words), 60);
  // saveCompanyFact reads message_id, status and missing back from this note, so a change of their
  // shape has to be made in both places.
  (await brand.use(assistant)).postAssistantNote(actorOf(context, holder), {
    text: `${line(mail.from.name || mail.from.email)} 发来「${line(mail.subject)}」。${outcome}`,
    inbound: { message_id: mail.id, status, missing },
  });
  return status;
}

function factsOf({ brand }: InboxContext) {
  return brand.server.shared(profile).of(brand.id).companyFacts();
}

function actorOf({ brand }: InboxContext, { person_id, assignment }: BrandAnchor): Actor {
  return { workspace_id: brand.id, person_id, assignment_id: assignment.id, role_id: assignment.role_id };
}
