import { type ApprovalInput, type ApprovalItem, isOpenApproval } from "@plenvaro/contracts";
import { recordOf, textOf } from "@plenvaro/contracts/lenient";
import type { ContentStore } from "@plenvaro/skills/content";
import type { Brand } from "../assembly/brand.ts";
import { withdrawUnanswered } from "../schedule/index.ts";

export interface ContentCard extends Pick<ApprovalInput, "kind" | "title" | "summary" | "payload" | "options"> {
  /** What it asks about. A brand has one open card for a key. */
  key: string;
  recipients: ApprovalInput["routing"]["recipients"];
}

const PROPOSER = "content";

export function ownerOf(brand: Brand): string {
  return brand.anchor()?.person_id ?? brand.server.startup.person_id;
}

/** It is never escalated: it may quote a person's own layer, and an update can wait. */
export function raiseCard(brand: Brand, { key, recipients, ...content }: ContentCard): Promise<ApprovalItem> {
  return brand.cards.propose({
    ...content,
    dedupe_key: `${content.kind}:${key}`,
    subject: { object: { type: content.kind, id: key } },
    proposer: { kind: "system", id: PROPOSER },
    evidence: { source_events: [], provenance: { seen: [] } },
    automation: { level_at_creation: "L1" },
    priority: "queue",
    routing: {
      recipients,
      rule: "explicit",
      escalation: { after_hours: 24, business_hours: true, chain: [], escalated_at: [] },
      separation_of_duties: false,
    },
  });
}

/** One that was put off counts: it comes back by itself. */
export function isActiveCard(card: ApprovalItem | undefined): card is ApprovalItem {
  return card !== undefined && (isOpenApproval(card) || card.state === "deferred");
}

export async function dropCard(brand: Brand, card: ApprovalItem, reason: string): Promise<void> {
  if (isOpenApproval(card)) await brand.cards.expireNow(card.id, reason);
  else await withdrawUnanswered(brand, card.id, PROPOSER);
}

export function chosenOption({ decision }: ApprovalItem): string {
  return decision?.selected_option_id ?? textOf(recordOf(decision?.edited_payload).selected_option_id);
}

/** Whether a card was made. The store's record remembers the last one for each key. */
export async function ensureCard(brand: Brand, store: ContentStore, card: ContentCard): Promise<boolean> {
  if (isActiveCard(brand.cards.get(cardIdsOf(store, brand.id).get(card.key) ?? ""))) return false;
  const { id } = await raiseCard(brand, card);
  writeCardIds(store, brand.id, cardIdsOf(store, brand.id).set(card.key, id));
  return true;
}

/** Drops the cards of one kind whose question has gone, and forgets them. */
export async function dropCardsExcept(
  brand: Brand,
  store: ContentStore,
  kind: string,
  wanted: readonly string[],
): Promise<void> {
  for (const [key, id] of cardIdsOf(store, brand.id)) {
    const card = brand.cards.get(id);
    if (wanted.includes(key) || (card && card.kind !== kind)) continue;
    if (isActiveCard(card)) await dropCard(brand, card, "这件事已经不用定了");
    const ids = cardIdsOf(store, brand.id);
    ids.delete(key);
    writeCardIds(store, brand.id, ids);
  }
}

function cardIdsOf(store: ContentStore, workspace_id: string): Map<string, string> {
  return new Map(
    Object.entries(recordOf(store.readWorkspace(workspace_id).cards)).map(([key, id]) => [key, textOf(id)]),
  );
}

function writeCardIds(store: ContentStore, workspace_id: string, ids: Map<string, string>): void {
  store.writeWorkspace(workspace_id, { ...store.readWorkspace(workspace_id), cards: Object.fromEntries(ids) });
}
