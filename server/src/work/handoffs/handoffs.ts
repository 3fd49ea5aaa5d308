import type { HandoffsPort } from "@plenvaro/api";
import type { Actor, EventEnvelope } from "@plenvaro/contracts";
import { handoffItemOf, WorkError, type HandoffItem, type HandoffRef, type Offer } from "@plenvaro/work";
import type { DeskContext } from "../desk-context.ts";
import { objectOf, requireInHand, requireInvolved, requireVisible } from "./handoff-access.ts";
import { followCard, HANDOFF_CARD_KIND, issueCard, retireCards } from "./handoff-card.ts";
import { colleagues, exportOf, peopleUsage, requireColleague } from "./people.ts";
import { moveCards, optionsFor, takeOver } from "./taking-over.ts";

export interface Handoffs extends HandoffsPort {
  /** Passes new offers on, follows their cards and returns the overdue ones. For every read that shows a handoff. */
  sweep(): Promise<void>;
  /** For an event about a card that has ended. */
  onDecided(event: EventEnvelope): Promise<void>;
  /** What the brand's offers are made with. */
  terms(): Pick<Offer, "days" | "label">;
}

/**
 * A handoff and its card lie in two stores, so no transaction spans both. The handoff is what holds: a sweep makes up
 * for whatever a crash has left undone, and every step takes its turn, so that none meets another half done.
 */
export function createHandoff(desk: DeskContext, days: () => number): Handoffs {
  const { brand, work, chart } = desk;
  const label = chart.personName;
  const terms = () => ({ days: days(), label });
  let last: Promise<unknown> = Promise.resolve();

  function inTurn<Result>(step: () => Promise<Result>): Promise<Result> {
    const result = last.then(step);
    // Its own caller gets the failure.
    last = result.catch(() => undefined);
    return result;
  }

  /** What fails is left for the next sweep. Thrown, it would keep everybody from reading any matter. */
  async function attempt(what: string, upkeep: () => unknown): Promise<void> {
    try {
      await upkeep();
    } catch (error) {
      brand.server.report(what, error);
    }
  }

  async function settle(): Promise<void> {
    // Answers first: one that was given in time holds, however late it is noticed.
    for (const item of work.handoffItems({ state: "offered" })) {
      const card = item.handoff.card_id === undefined ? undefined : brand.cards.get(item.handoff.card_id);
      await attempt(`the handoff of ${item.ref.id}`, () => (card ? followCard(desk, item, card) : passOn(desk, item)));
    }
    work.expireHandoffs(label);
    await attempt("moving the cards of accepted work", () => moveCards(desk));
    await attempt("closing the cards of ended handoffs", () => retireCards(desk));
  }

  const sweep = () => inTurn(settle);

  const step = (actor: Actor, ref: HandoffRef, change: () => unknown): Promise<HandoffItem> =>
    inTurn(async () => {
      await settle();
      requireInvolved(desk, actor, ref);
      await change();
      await settle();
      return itemOf(desk, ref);
    });

  return {
    sweep,
    terms,

    async onDecided({ subject }) {
      if (subject && brand.cards.get(subject.id)?.kind === HANDOFF_CARD_KIND) await sweep();
    },

    offer: (actor, ref, { to, note }) =>
      step(actor, ref, () => {
        const from = actor.person_id;
        requireVisible(desk, actor, ref);
        requireColleague(chart, to);
        if (to === from) throw new WorkError("invalid_input", "不能交给自己");
        if (ref.kind === "todo") return work.transferTodo(ref.id, { by: from, to, note, ...terms() });
        requireInHand(desk, actor, ref.id);
        return work.offer(ref, { from, to, note, ...terms() });
      }),

    accept: (actor, ref, option_id) =>
      step(actor, ref, () => {
        work.pendingFor(ref, actor.person_id);
        const options = optionsFor(desk, ref, actor.person_id);
        const option = option_id === undefined ? options[0] : options.find(({ id }) => id === option_id);
        if (option_id !== undefined && !option) throw new WorkError("invalid_input", "只能接进自己在任的岗位");
        takeOver(desk, itemOf(desk, ref), { option });
      }),

    decline: (actor, ref, reason) =>
      step(actor, ref, () => work.declineHandoff(ref, { person: actor.person_id, reason, label })),

    withdraw: (actor, ref) => step(actor, ref, () => work.withdrawHandoff(ref, actor.person_id)),

    markSeen(actor, ref) {
      requireInvolved(desk, actor, ref);
      work.markHandoffSeen(ref, actor.person_id);
    },

    async list({ person_id }, { all }) {
      await sweep();
      const dispatched = work.handoffsDispatchedTo(person_id);
      const lists = { to_me: work.handoffsTo(person_id), from_me: work.handoffsFrom(person_id, { all }) };
      return { ...lists, ...(dispatched.length > 0 && { dispatched }) };
    },

    colleagues: (actor) => colleagues(desk, actor),
    peopleUsage: () => peopleUsage(desk),
    exportOf: (person_id) => exportOf(desk, person_id),
  };
}

/** A supervisor's offer is accepted at once, into a position in which they lead the receiver. Any other gets a card. */
async function passOn(desk: DeskContext, item: HandoffItem): Promise<void> {
  const { chart } = desk;
  const { from, to } = item.handoff;
  const led = chart.positionsHeldBy(to).filter(({ id }) => chart.supervisorOf(id) === from);
  if (led.length === 0) return issueCard(desk, item);
  const options = optionsFor(desk, item.ref, to);
  const option = options.find((one) => led.some(({ id }) => id === one.position_template_id)) ?? options[0];
  takeOver(desk, item, { option, dispatched: true });
}

function itemOf(desk: DeskContext, ref: HandoffRef): HandoffItem {
  const item = handoffItemOf(objectOf(desk, ref));
  if (!item) throw new WorkError("conflict", "这件事没在交", { reason: "not_offered" });
  return item;
}
