/*
 * Takes a viewer's question to a person's secretary and either answers it or holds it for that
 * person. A question of any kind but "professional" gets its reply from REPLIES, out of the facts.
 * A professional one goes to sendElsewhere, which may name another holder or the person's direct
 * contact. Where that gives no reply, a draft is made, and `hold` stores the record and then
 * creates the card. One id ties together the record, the card and the result.
 */
import { hash } from "node:crypto";
import { redactOutboundText } from "@plenvaro/contracts";
import { holdersShownTo, routeTask } from "../routing/route-task.ts";
import type { SecretaryContext } from "../secretary-context.ts";
import { asRun, cleanWords } from "../secretary-run.ts";
import { type AskedRecord, storeAnswer } from "./asked.ts";
import { classifyQuestion } from "./classify.ts";
import { draftAnswer } from "./draft.ts";
import { type Facts, factsFor } from "./facts.ts";
import { REPLIES, type Reply, told } from "./replies.ts";

export interface AskRequest {
  viewer: string;
  person_id: string;
  question: string;
  assignment_id: string;
}

export interface Referral {
  role_id: string;
  role_name: string;
  /** The holder's display name, and their id only where they have none. */
  person_id?: string;
}

export interface AskResult extends Reply, Pick<AskedRecord, "id" | "kind" | "status" | "run_id"> {
  refer_to?: Referral;
}

/**
 * Leaves out the members that are known only once the question is answered or held.
 */
type Question = Omit<AskedRecord, "status" | "fields" | "refused">;

/** The duty that a question is the business of, and the holder whom the asker may be sent to. */
interface Responsible extends Omit<Referral, "person_id"> {
  /**
   * Undefined when the asker is shown no holder but themselves. The duty is still named in the
   * referral then.
   */
  owner: string | undefined;
}

/** Answers at once from what the asker may see. A question of the person's own trade is held for them to answer. */
export function ask(secretary: SecretaryContext, request: AskRequest): Promise<AskResult> {
  const { viewer, person_id, assignment_id } = request;
  const kind = classifyQuestion(request.question);
  // Picked before the run starts, because asRun is given the model's name. Other kinds use no
  // model.
  const model = kind === "professional" ? secretary.options.draftModel?.() : undefined;
  return asRun(secretary, { assignment_id, model: model?.name }, async (run_id) => {
    const record = questionOf(secretary, request, { kind, run_id });
    const facts = await factsFor(secretary, viewer, person_id, kind);
    const responsible = kind === "professional" ? responsibleFor(secretary, record) : undefined;
    const result = {
      id: record.id,
      kind,
      run_id,
      ...(responsible && { refer_to: referralOf(secretary, responsible) }),
    };
    // An undefined reply from sendElsewhere skips the next block and leads to the held path.
    const reply =
      kind === "professional"
        ? sendElsewhere(secretary, record, facts, responsible)
        : REPLIES[kind](facts, secretary.localNow().tz_offset_minutes);

    if (reply) {
      const { fields, refused } = reply;
      // Redacted before it is stored and returned, so both carry the same text.
      const answer = redactOutboundText("answer", reply.answer);
      storeAnswer(secretary, { ...record, fields, refused }, answer, { kind: "agent", id: assignment_id, run_id });
      return { ...result, answer, fields, refused, status: "answered" };
    }
    const call = { person_id: viewer, assignment_id, run_id };
    // The draft is awaited first, so if drafting throws, neither a record nor a card is made.
    await hold(secretary, record, await draftAnswer(model, { facts, question: record.question }, call));
    // The asker gets only this notice. The draft stays in the record and on the card.
    return { ...result, ...told(`这得${facts.name}自己答。已经转过去了，回了就告诉你。`, []), status: "held" };
  });
}

function questionOf(
  secretary: SecretaryContext,
  request: AskRequest,
  turn: Pick<Question, "kind" | "run_id">,
): Question {
  const { workspace_id, now, newId } = secretary;
  const id = newId("ask");
  // The cleaned text is what gets hashed, routed and drafted from, while classifyQuestion has read
  // the raw request.
  const question = cleanWords(request.question, "问题是空的");
  // Salted, so that one table of likely questions doesn't read the whole log.
  const question_hash = hash("sha256", `${id}\n${question}`);
  const { person_id, viewer: asked_by } = request;
  return { id, workspace_id, person_id, asked_by, at: now(), question, question_hash, ...turn };
}

function responsibleFor(
  secretary: SecretaryContext,
  { question, asked_by, person_id }: Question,
): Responsible | undefined {
  const { role } = routeTask(question, secretary.options.roleProfiles?.() ?? []);
  if (!role) return undefined;
  const holders = holdersShownTo(secretary, asked_by, role).map((holder) => holder.person_id);
  // The person asked comes first if they hold the duty. Otherwise it is the first holder who isn't
  // the asker: with holders A and B, a question from A to C gives B.
  const owner = holders.includes(person_id) ? person_id : holders.find((holder) => holder !== asked_by);
  return { role_id: role.role_id, role_name: role.role_name, owner };
}

function referralOf({ nameOf }: SecretaryContext, { owner, ...role }: Responsible): Referral {
  // `owner` is split off so that the spread doesn't carry it into the referral.
  return { ...role, ...(owner !== undefined && { person_id: nameOf(owner) }) };
}

/** Nothing where the person has to answer. */
function sendElsewhere(
  { nameOf }: SecretaryContext,
  { asked_by, person_id }: Question,
  { name, contact_policy }: Facts,
  responsible: Responsible | undefined,
): Reply | undefined {
  // Tested first, so another holder is named even when people ask their own secretary or prefer
  // direct contact.
  if (responsible?.owner !== undefined && responsible.owner !== person_id) {
    return told(`这是「${responsible.role_name}」的事，问${nameOf(responsible.owner)}更合适。`, []);
  }
  // Without this, people would get a card for their own question.
  if (asked_by === person_id) return told("这个秘书答不了，可以交给岗位上的 AI 去查。", []);
  // A contact policy missing from the facts counts as not "direct", so the question is held.
  if (contact_policy?.prefer !== "direct") return undefined;
  return told(`这个请直接找${name}${contact_policy.note ? `：${contact_policy.note}` : "。"}`, ["contact"]);
}

async function hold({ store, options, nameOf }: SecretaryContext, record: Question, draft: string): Promise<void> {
  const { id, asked_by, person_id, question } = record;
  // Stored before the card is created, because the card's payload refers to this record by id.
  store.putAsked({ ...record, fields: [], refused: false, status: "held", draft });
  await options.createClaim({
    form: "held_answer",
    payload: { asked_id: id, asked_by, text: draft },
    to: person_id,
    dedupe: id,
    // A card's title enters the event log, which holds no question.
    title: `${nameOf(asked_by)} 有个问题等你回`,
    summary: `${question}\n\n秘书拟的回答，批准了才发：${draft}`,
  });
}
