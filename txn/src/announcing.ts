/*
 * Builds the parts that announcements about cards and changes share, and announces created cards.
 * aboutCard and aboutChange give the address of an announcement, to be spread into it, and
 * originOf traces a card back to its run and change. emitCreated joins these with the actor and a
 * short payload and hands the result to the announce function it is given.
 */
import type { EventActor, ApprovalItem, ChangeRecord, Correlation } from "@plenvaro/contracts";
import { changeIdOf } from "./cards/payload.ts";
import type { Announce, Announcement } from "./runtime.ts";

/** The package, where it acts by its own rules. */
export const TXN_ACTOR: EventActor = { kind: "system", id: "txn" };

export function personActor(id: string): EventActor {
  return { kind: "person", id };
}

type AboutCard = Pick<Announcement, "workspace_id" | "subject" | "item_id">;
type AboutChange = AboutCard & Pick<Announcement, "correlation">;

export function aboutCard({ id, workspace_id }: ApprovalItem): AboutCard {
  // The card is both the subject and the item. For a change the two differ: its subject is the
  // change, and item_id points to its card.
  return { workspace_id, subject: { type: "approval_item", id }, item_id: id };
}

export function aboutChange({ id, workspace_id, run_id, approval_item_id }: ChangeRecord): AboutChange {
  // A missing run_id is left out altogether, so the correlation has no key with the value
  // undefined.
  const correlation = { change_id: id, ...(run_id !== undefined && { run_id }) };
  return { workspace_id, subject: { type: "staged_change", id }, correlation, item_id: approval_item_id };
}

/** The run and the change that a card came from. */
export function originOf(item: ApprovalItem): Partial<Correlation> {
  const { run_id } = item.evidence;
  const change_id = changeIdOf(item);
  return { ...(run_id !== undefined && { run_id }), ...(change_id !== undefined && { change_id }) };
}

/** Announces a new card, and each new version of one. */
export function emitCreated(announce: Announce, item: ApprovalItem): void {
  // A card without a dedupe_key is announced with null, so the payload has the same keys for every
  // card.
  const { proposer, evidence, kind, revision, dedupe_key = null, title, state } = item;
  const run = evidence.run_id === undefined ? {} : { run_id: evidence.run_id };
  // Any proposer that isn't a person is announced as an agent, and the run is added to the actor
  // only if the evidence names one.
  announce("approval.created", {
    ...aboutCard(item),
    actor: { kind: proposer.kind === "person" ? "person" : "agent", id: proposer.id, ...run },
    correlation: originOf(item),
    payload: { kind, revision, dedupe_key, title, state },
  });
}
