/*
 * Builds the port through which a person lists, searches, proposes and changes fact cards. Reads
 * hand the actor's reader to the store or the search, so what is visible gets decided there.
 * Changes to an existing card go through `change`, which loads the card as the actor sees it,
 * checks ownership or write access, runs the given step and turns the result into a view.
 * `propose` has no stored card to check yet, so it tests the rights itself before it writes.
 */
import { ApiError, type FactCardsPort, type FactCardView } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import {
  type CardPatch,
  downgradeOf,
  downgradeReason,
  extractFactFingerprint,
  type FactCard,
  isPolicyCard,
  type Knowledge,
  type Provenance,
} from "@plenvaro/knowledge";
import type { Brand } from "../assembly/brand.ts";
import type { KnowledgeAccess } from "./access.ts";

/** What a person does with fact cards, each step behind the right that it needs. */
export function createCardDesk(brand: Brand, knowledge: Knowledge, access: KnowledgeAccess): FactCardsPort {
  const { db, store, retrieval, recheck } = knowledge;

  function viewOf(actor: Actor, card: FactCard): FactCardView {
    // A note quotes the other card, which may be more secret than this one.
    const conflicts = card.conflicts?.filter((conflict) => store.get(conflict.with, access.readerOf(actor)));
    // The reason is worked out anew for each view from the card's present wording, not read from
    // the card. A card without `downgraded_from`, or one without hits, gets no `downgrade_reason`
    // key.
    const hits = card.downgraded_from && downgradeOf(card.downgraded_from, card.statement, card.structured);
    return { ...card, conflicts, ...(hits && { downgrade_reason: downgradeReason(hits) }) };
  }

  // Whatever the store withholds from this reader ends in the same `not_found` as an id that
  // doesn't exist.
  function readable(actor: Actor, id: string): FactCard {
    const card = store.get(id, access.readerOf(actor));
    if (!card) throw new ApiError("not_found", `没有这条知识：${id}`);
    return card;
  }

  // The owner passes even without write access. `make` gets the person's id and the card as it
  // stood before the change.
  function change(actor: Actor, id: string, make: (by: string, card: FactCard) => FactCard): FactCardView {
    const card = readable(actor, id);
    if (card.owner !== actor.person_id && !access.mayWrite(actor, card)) {
      throw new ApiError("forbidden", "这条知识只有它的负责人，或者能改知识库的岗位才能动");
    }
    return viewOf(actor, make(actor.person_id, card));
  }

  function saidBy(person_id: string): Provenance {
    return { source: "human", ref: `person:${person_id}`, at: brand.clock.now() };
  }

  /** The machine-readable answer would otherwise go on saying the old thing. */
  function rewording(card: FactCard, statement: string, by: string): CardPatch {
    // One timestamp serves the provenance entry and `last_verified_at`. An earlier entry with the
    // same `ref` is dropped and the new one goes last, so a person who rewords a card three times
    // stands in its provenance once.
    const said = saidBy(by);
    return {
      statement,
      provenance: [...card.provenance.filter(({ ref }) => ref !== said.ref), said],
      last_verified_at: said.at,
      ...(card.structured?.answer !== undefined && { structured: { ...card.structured, answer: statement } }),
    };
  }

  return {
    list: (actor, filter) => store.list(filter, access.readerOf(actor)).map((card) => viewOf(actor, card)),
    get: (actor, id) => viewOf(actor, readable(actor, id)),
    // `actor` comes after the spread, so it replaces one that the request might carry.
    search: (actor, request) => retrieval.search({ ...request, actor: access.readerOf(actor), quiet: true }).hits,
    health: () => store.health(),

    /** What somebody without the right to write proposes is the brand owner's to decide. */
    propose(actor, { source_url, ...fields }) {
      const { person_id } = actor;
      // A trial card with the proposer as its owner. Both rights are tested on it, whoever ends up
      // owning the stored card.
      const own = { ...fields, owner: person_id };
      const owner = access.mayWrite(actor, own) ? person_id : brand.anchor()?.person_id;
      if (owner === undefined) throw new ApiError("conflict", "这个工作区没有所有者，建不了事实卡。");
      if (!access.mayRead(actor, own)) throw new ApiError("forbidden", "不能写一条自己这个岗位看不到的知识");
      const said = saidBy(person_id);
      const card = store.propose({
        ...fields,
        owner,
        provenance: source_url ? [{ source: "web", ref: source_url, at: said.at }, said] : [said],
        confidence: { value: 0.9, state: "probable" },
        fact_fingerprint: extractFactFingerprint(fields.statement),
        created_by: { kind: "person", id: person_id },
      });
      return viewOf(actor, card);
    },

    edit: (actor, id, { statement, ...others }) =>
      change(actor, id, (by, card) => {
        // New words in an active policy are a new promise, which only its owner may make.
        if (isPolicyCard(card) && card.owner !== by) throw new ApiError("forbidden", "政策类的知识只有它的负责人能改");
        // Sending the same statement again isn't a rewording: provenance and `last_verified_at`
        // stay as they are, and only the other fields are patched.
        const isReworded = statement !== undefined && statement !== card.statement;
        const edited = store.patch(id, { ...others, ...(isReworded && rewording(card, statement, by)) });
        const subject = { type: "fact_card", id };
        // Appended after the patch, so a patch that throws leaves no event behind.
        brand.events.append({
          type: "knowledge.card.edited",
          actor: { kind: "person", id: by },
          subject,
          payload: { card_id: id, by },
        });
        return edited;
      }),

    activate: (actor, id) =>
      change(actor, id, (by) =>
        db.transaction(() => {
          // Activating a card and retiring those that it supersedes belong in one transaction. The
          // card is read again afterwards, so the view shows it as it stands after both steps.
          recheck.retireSupersededBy(store.activate(id, by), by);
          return readable(actor, id);
        }),
      ),
    retire: (actor, id) => change(actor, id, (by) => store.retire(id, by)),
    disable: (actor, id) => change(actor, id, (by) => store.setDisabled(id, by, true)),
    enable: (actor, id) => change(actor, id, (by) => store.setDisabled(id, by, false)),
    restoreLayer: (actor, id) => change(actor, id, (by) => store.restoreLayer(id, by)),
  };
}
