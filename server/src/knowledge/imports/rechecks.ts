import type { Actor } from "@plenvaro/contracts";
import { DAY_MS } from "@plenvaro/contracts/durations";
import type { KnowledgeRecheck, KnowledgeSource, RecheckVerdict } from "@plenvaro/knowledge";
import { docChangedCardText, isLink } from "@plenvaro/knowledge/imports";
import { withdrawUnanswered } from "../../schedule/index.ts";
import { askPerson, CARD_KIND, itemsOf, unansweredCards } from "./import-cards.ts";
import type { ImportContext } from "./import-context.ts";
import type { KnowledgeLearner } from "./learner.ts";
import { recordReading } from "./source-readings.ts";

export interface Rechecks {
  /** Reads the links again that are due, and asks once about all that has become stale. */
  checkDue(signal: AbortSignal): Promise<{ knowledge_rechecks?: number; work_done: number }>;
  /** Answers all that a card asked. Where they have changed, their sources are learned anew. */
  resolveCard(card_id: string, actor: Actor, resolution: RecheckVerdict["resolution"]): void;
  resolve(id: string, verdict: RecheckVerdict): Promise<KnowledgeRecheck>;
}

export const RECHECK_OPTIONS = [
  { id: "changed", label: "变了，按新的重学" },
  { id: "unchanged", label: "没变" },
  { id: "unsure", label: "拿不准，先别用" },
] as const;

const RECHECK_AFTER_MS = DAY_MS;
/** They are read side by side, so a pass lasts no longer than one page may. */
const SOURCES_A_PASS = 20;

export function createRechecks({ brand, knowledge, reader }: ImportContext, learner: KnowledgeLearner): Rechecks {
  const { intake, recheck, store } = knowledge;
  /** A page that can't be read waits its day too, or it would take the place of the others at every pass. */
  const triedAt = new Map<string, number>();
  const openOn = (card_id: string | undefined) =>
    recheck.list({ status: "open" }).filter(({ approval_item_id }) => approval_item_id === card_id);

  function dueSources(now: number): KnowledgeSource[] {
    const lastLook = ({ id, last_synced_at }: KnowledgeSource) =>
      Math.max(triedAt.get(id) ?? 0, last_synced_at ? Date.parse(last_synced_at) : 0);
    return intake
      .sources()
      .filter((source) => isLink(source.ref) && now - lastLook(source) >= RECHECK_AFTER_MS)
      .sort((a, b) => lastLook(a) - lastLook(b))
      .slice(0, SOURCES_A_PASS);
  }

  async function readAgain({ id, ref }: KnowledgeSource, signal: AbortSignal): Promise<void> {
    const outcome = await reader.readUrl(ref, { signal });
    // A page that is down says nothing about its facts, and one that was deleted meanwhile stays deleted.
    if (outcome.ok && intake.getSource(id)?.deleted_at === undefined) recordReading(knowledge, outcome.material);
  }

  async function ask(person: string, stale: readonly KnowledgeRecheck[]): Promise<void> {
    const [first] = stale;
    if (!first) return;
    const cardsOf = (some: readonly KnowledgeRecheck[]) =>
      some.flatMap(({ card_id }) => store.getUnchecked(card_id) ?? []);
    const docs = [...Map.groupBy(stale, ({ source_id }) => source_id).values()].map(cardsOf).map((cards) => {
      const title = cards[0]?.structured?.source_title;
      return { title: typeof title === "string" ? title : "", cards: cards.length };
    });
    const card = await askPerson(brand, person, {
      ...docChangedCardText(docs),
      kind: CARD_KIND.recheck,
      payload: { items: itemsOf(cardsOf(stale)) },
      options: [...RECHECK_OPTIONS],
      subject: { object: { type: "knowledge_source", id: first.source_id } },
      // After a crash before they were linked, the same card is found again.
      dedupe_key: `${CARD_KIND.recheck}:${first.id}`,
    });
    knowledge.db.transaction(() => stale.forEach(({ id }) => recheck.linkCard(id, card.id)));
  }

  /** A new import may have replaced all that a card asks about. */
  async function withdrawSettled(by: string): Promise<void> {
    for (const { id } of unansweredCards(brand, CARD_KIND.recheck)) {
      if (openOn(id).length === 0) await withdrawUnanswered(brand, id, by);
    }
  }

  return {
    async checkDue(signal) {
      const now = Date.parse(brand.clock.now());
      const due = dueSources(now);
      for (const { id } of due) triedAt.set(id, now);
      await Promise.all(due.map((source) => readAgain(source, signal)));
      const [stale, anchor] = [openOn(undefined), brand.anchor()];
      if (!anchor) return { work_done: 0 };
      await ask(anchor.person_id, stale);
      await withdrawSettled(anchor.person_id);
      if (stale.length === 0) return { work_done: 0 };
      return { knowledge_rechecks: stale.length, work_done: stale.length };
    },

    resolveCard(card_id, actor, resolution) {
      const asked = openOn(card_id);
      for (const { id } of asked) recheck.resolve(id, { resolution, by: actor.person_id });
      const sources = asked.flatMap(({ source_id }) => intake.getSource(source_id) ?? []);
      const urls = sources.filter(({ deleted_at }) => deleted_at === undefined).map(({ ref }) => ref);
      if (resolution === "changed" && urls.length > 0) learner.start(actor, { urls, on_own_words: true });
    },

    async resolve(id, verdict) {
      const resolved = recheck.resolve(id, verdict);
      const card_id = resolved.approval_item_id;
      if (openOn(card_id).length === 0) await withdrawUnanswered(brand, card_id, verdict.by);
      return resolved;
    },
  };
}
