/*
 * Keeps the matters that wait for each setup card in a JSON file, and marks a card as done when
 * nothing waits for it any more. The file has no card contents: openCard takes the ids from it and
 * reads the cards from brand.cards. Matters come in through join and go out through leave, while
 * finish and setDone act on the card's record as a whole.
 */
import { type ApprovalItem, isOpenApproval } from "@plenvaro/contracts";
import type { JsonFile } from "@plenvaro/core";
import type { Brand } from "../assembly/brand.ts";
import { type SetupPayload, setupPayloadOf } from "./card-forms.ts";
import type { SetupAsk } from "./setup-target.ts";
import { type CardRecord, putCard, type SetupState, type WaitingMatter } from "./state.ts";

/** Which matters wait for which card. */
export class CardRecords {
  private readonly brand: Brand;
  private readonly file: JsonFile<SetupState>;

  constructor(brand: Brand, file: JsonFile<SetupState>) {
    this.brand = brand;
    this.file = file;
  }

  get(card_id: string): CardRecord | undefined {
    return this.file.read().cards[card_id];
  }

  /** Those that something still waits for. */
  waiting(): [string, CardRecord][] {
    return Object.entries(this.file.read().cards).filter(([, { done }]) => !done);
  }

  openCard(fits: (payload: SetupPayload) => boolean): ApprovalItem | undefined {
    // An id whose card isn't found gives [], which flatMap drops.
    const cards = this.waiting().flatMap(([id]) => this.brand.cards.get(id) ?? []);
    return cards.find((card) => {
      const payload = isOpenApproval(card) ? setupPayloadOf(card) : undefined;
      return payload !== undefined && fits(payload);
    });
  }

  join(
    card: ApprovalItem,
    { actor, matter_id, run_id }: Pick<SetupAsk, "actor" | "matter_id" | "run_id">,
  ): ApprovalItem {
    // A matter waits once per card: when it joins again, its old entry gives way to one with the
    // new run and time.
    const others = this.get(card.id)?.waiting.filter((one) => one.matter_id !== matter_id) ?? [];
    const { person_id, assignment_id } = actor;
    const matter = { matter_id, run_id, person_id, assignment_id, since: this.brand.clock.now() };
    putCard(this.file, card.id, { done: false, waiting: [...others, matter] });
    return card;
  }

  /** The matter goes on, or is gone. */
  leave(card_id: string, matter: WaitingMatter): void {
    // The card is done when the last matter leaves. A card without a record gets one here that is
    // done and empty.
    const waiting = this.get(card_id)?.waiting.filter(({ matter_id }) => matter_id !== matter.matter_id) ?? [];
    putCard(this.file, card_id, { done: waiting.length === 0, waiting });
  }

  finish(card_id: string): void {
    putCard(this.file, card_id, { done: true, waiting: [] });
  }

  /** A card that a person refused can be taken up again, and then its matters wait anew. */
  setDone(card_id: string, done: boolean): void {
    const record = this.get(card_id);
    // The waiting list is kept as it is, so after finish, which empties it, a reopened card starts
    // with nobody waiting. An unknown card gets no record.
    if (record) putCard(this.file, card_id, { ...record, done });
  }
}
