import { randomUUID } from "node:crypto";
import { type ApprovalItem, isOpenApproval, maskSensitive } from "@plenvaro/contracts";
import { cutText, EXTERNAL_FENCE } from "@plenvaro/contracts/text";
import type { Knowledge } from "@plenvaro/knowledge";
import type { Brand } from "../../../assembly/brand.ts";
import type { DraftingActor } from "../../../cards/draft-grounder.ts";
import { cardRevision } from "../../../cards/revision/feature.ts";
import { withdrawUnanswered } from "../../../schedule/index.ts";
import { draftNeedKnowledgeGap } from "../../../support/index.ts";
import { detectNeeds, type GapField, gapFieldsOf, needGapQuestion } from "./gap-fields.ts";
import { type NeedAsk, needAskStore, questionCard } from "./need-asks.ts";
import { draftChannelOfRole } from "./need-specs.ts";
import { needKey } from "./need-subject.ts";

export interface Lack {
  /** The model's words for it. */
  missing: string;
  inbound?: string | undefined;
  product?: string | undefined;
}

export interface DraftNeeds {
  /** Opens a gap for each fact that the draft lacks, and asks the position's person. */
  ask(actor: DraftingActor, lack: Lack, draft: ApprovalItem): Promise<void>;
  /** What has come in for a draft whose questions are not done with yet. */
  waiting(draft_id: string): { answers: string[]; declined: string[] };
  /** The field that a gap stands for, while a draft waits for it. */
  fieldOf(gap_id: string): GapField | undefined;
  askOfCard(card_id: string): NeedAsk | undefined;
  /** The card was approved. What it left open goes onto a new one. */
  askAgain(card_id: string): Promise<void>;
  /** The person won't answer what is still open on their card. */
  decline(card_id: string): Promise<void>;
  /** Takes in the gaps that were answered or dismissed, and has the drafts written again that lack nothing more. */
  fill(): Promise<void>;
}

const MOST_ANSWER_CHARS = 1000;
const MOST_REDRAFT_TRIES = 3;

export function createDraftNeeds(brand: Brand, knowledge: Knowledge): DraftNeeds {
  const { intake } = knowledge;
  const asks = needAskStore(knowledge);
  const openGap = draftNeedKnowledgeGap({ knowledge: intake, now: () => brand.clock.now() });
  const openAsks = () => asks.all().filter(({ state }) => state === "open");
  const reread = ({ id }: NeedAsk) => asks.all().find((ask) => ask.id === id);

  /** By the card's subject: another draft may have given the ask a new card since this one was decided. */
  function askOfCard(card_id: string): NeedAsk | undefined {
    const open = openAsks();
    const subject = open.length > 0 ? brand.cards.get(card_id)?.subject.object : undefined;
    return open.find(({ id }) => id === subject?.id);
  }

  function save(ask: NeedAsk): NeedAsk {
    const saved = { ...ask, updated_at: brand.clock.now() };
    asks.put(saved);
    return saved;
  }

  function gapFor(field: GapField, actor: DraftingActor, draft: ApprovalItem): string | undefined {
    const topic = needGapQuestion({ ...field, asked_in: undefined });
    const subject_key = needKey(field.store, topic, draft.subject.object.id);
    const open = intake.gaps({ status: "open" }).find(({ subject }) => subject.key === subject_key);
    const { id: card_id } = draft;
    const { assignment_id, role_id } = actor;
    const question = open?.question ?? needGapQuestion(field);
    return openGap({ question, subject_key, assignment_id, thread_id: card_id, card_id, role_id });
  }

  async function restage(ask: NeedAsk): Promise<void> {
    const { id: card_id } = await brand.cards.propose(questionCard(ask));
    const current = reread(ask);
    if (current?.state === "open") save({ ...current, card_id });
    else await withdrawUnanswered(brand, card_id, ask.person_id);
  }

  function withClosedGaps(ask: NeedAsk): NeedAsk {
    const next = { ...ask, fields: [] as GapField[], answers: { ...ask.answers }, declined: [...ask.declined] };
    for (const field of ask.fields) {
      const { key, label } = field;
      const gap = intake.getGap(ask.gaps[key] ?? "");
      if (gap?.status === "open") next.fields.push(field);
      else if (gap?.answer) next.answers[key] = { label, text: cutText(gap.answer.trim(), MOST_ANSWER_CHARS) };
      else next.declined.push(label);
    }
    return { ...next, state: next.fields.length > 0 ? "open" : "answered" };
  }

  /** A try is noted with the draft's revision before it starts, so after a crash a new revision tells that it worked. */
  async function redraft(ask: NeedAsk): Promise<void> {
    await withdrawUnanswered(brand, ask.card_id, ask.person_id);
    for (const waiter of ask.waiters) {
      const draft = dueDraft(ask, waiter);
      if (!draft || !isOpenApproval(draft)) continue;
      if (brand.halt.isHalted("model") || brand.disposal.aborted) return;
      const tried = { revision: draft.revision, count: (waiter.tried?.count ?? 0) + 1 };
      ask = save({ ...ask, waiters: ask.waiters.map((one) => (one === waiter ? { ...one, tried } : one)) });
      const result = await (await brand.use(cardRevision)).redraftStale(draft, redraftInstruction(ask), ask.person_id);
      const subject = { type: "approval_item", id: draft.id };
      const actor = { kind: "person", id: ask.person_id } as const;
      brand.events.append({ type: "knowledge.draft.redrafted", actor, subject, payload: { result } });
    }
    // The pass comes back to what is still due.
    if (!ask.waiters.some((waiter) => dueDraft(ask, waiter))) asks.forget(ask);
  }

  /** One that was put off is due too: it needs the answers when it comes back. */
  function dueDraft({ answers }: NeedAsk, { card_id, tried }: NeedAsk["waiters"][number]): ApprovalItem | undefined {
    const draft = Object.keys(answers).length > 0 ? brand.cards.get(card_id) : undefined;
    if (!draft || !(isOpenApproval(draft) || draft.state === "deferred")) return undefined;
    return !tried || (tried.revision === draft.revision && tried.count < MOST_REDRAFT_TRIES) ? draft : undefined;
  }

  const redrafting = new Set<string>();

  async function fill(): Promise<void> {
    for (const listed of asks.all()) {
      const before = reread(listed);
      if (!before || redrafting.has(before.id)) continue;
      const ask = withClosedGaps(before);
      if (ask.state === "answered") {
        redrafting.add(ask.id);
        await redraft(save(ask)).finally(() => redrafting.delete(ask.id));
      } else if (ask.fields.length < before.fields.length || !ask.card_id) await restage(save(ask));
    }
  }

  return {
    async ask(actor, { missing, inbound = "", product }, draft) {
      const channel = draftChannelOfRole(actor.role_id);
      // Every member reads the gaps, and colleagues outside may be asked them.
      const needs = detectNeeds(maskSensitive(inbound).text, channel);
      const fields = gapFieldsOf(maskSensitive(missing).text, { channel, product }).map((field) => {
        const asked_in = needs.find(({ spec }) => spec.key === field.key)?.asked_in;
        return { ...field, ...(asked_in && { asked_in }) };
      });
      const gaps = Object.fromEntries(fields.map((field) => [field.key, gapFor(field, actor, draft) ?? ""]));
      const { person_id, role_id } = actor;
      const isSame = (ask: NeedAsk): boolean =>
        ask.person_id === person_id &&
        ask.fields.length === fields.length &&
        fields.every(({ key }) => ask.gaps[key] === gaps[key]);
      const ask: NeedAsk = openAsks().find(isSame) ?? {
        id: randomUUID(),
        state: "open",
        person_id,
        role_id,
        fields,
        gaps,
        answers: {},
        declined: [],
        waiters: [],
        updated_at: brand.clock.now(),
      };
      const others = ask.waiters.filter(({ card_id }) => card_id !== draft.id);
      await restage(save({ ...ask, waiters: [...others, { card_id: draft.id, label: draft.title }] }));
    },

    waiting(draft_id) {
      const own = asks.all().filter(({ waiters }) => waiters.some(({ card_id }) => card_id === draft_id));
      return { answers: own.flatMap(answerLines), declined: own.flatMap(({ declined }) => declined) };
    },

    fieldOf: (gap_id) => openAsks().flatMap(({ fields, gaps }) => fields.filter(({ key }) => gaps[key] === gap_id))[0],

    async decline(card_id) {
      const asked = askOfCard(card_id);
      if (!asked) return;
      const ask = withClosedGaps(asked);
      for (const { key } of ask.fields) {
        const gap_id = ask.gaps[key] ?? "";
        for (const waiter of ask.waiters) intake.removeGapWaiter(gap_id, waiter.card_id);
        if (!intake.requireGap(gap_id).waiting) intake.dismissGap(gap_id);
      }
      save({ ...ask, fields: [], declined: [...ask.declined, ...ask.fields.map(({ label }) => label)] });
      await fill();
    },

    async askAgain(card_id) {
      const ask = askOfCard(card_id);
      if (ask?.card_id === card_id) save({ ...ask, card_id: undefined });
      await fill();
    },

    askOfCard,
    fill,
  };
}

function answerLines({ answers }: NeedAsk): string[] {
  return Object.values(answers).map(({ label, text }) => `${label}：${text}`);
}

/** Its first words tell the sweeps that no person asked for this text. */
function redraftInstruction(ask: NeedAsk): string {
  const declined =
    ask.declined.length > 0 ? [`这些没有答案，不要写，也不要说会去确认：${ask.declined.join("、")}`] : [];
  const lines = ["（系统自动）上一稿缺的资料有人答了，把它写进去，别的保持原样：", ...answerLines(ask), ...declined];
  return EXTERNAL_FENCE.sanitizeText(lines.join("\n"));
}
