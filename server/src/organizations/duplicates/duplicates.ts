/*
 * Finds lookalike objects within a brand, asks the owners about them and carries out the answers.
 * The sweep weighs the pairs found against stored decisions and open cards, then expires or
 * proposes cards. A decided card comes back through onDecided, which merges if needed and stores
 * the outcome; split later undoes a merge. The store is the shared memory: a pair with any outcome
 * in it is not asked about again.
 */
import { ApiError, type DuplicateDecision, type DuplicatePairsPort } from "@plenvaro/api";
import { findOrgDuplicatePairs, mergeOrgPair, type OrgObjectKind } from "@plenvaro/catalog";
import { OPEN_APPROVAL_STATES, type EventEnvelope } from "@plenvaro/contracts";
import type { Brand } from "../../assembly/brand.ts";
import { organizations } from "../feature.ts";
import { decidedCardOf, everyOwner, isOwnersDecision } from "../org-cards.ts";
import { DUPLICATE_CARD, duplicateCard, pairIdOf, type PairQuestion } from "./duplicate-card.ts";
import { createPairStore, PAIRS_FILE } from "./pair-store.ts";

export interface Duplicates extends DuplicatePairsPort {
  sweep(): Promise<void>;
  onDecided(event: EventEnvelope): void;
}

const KINDS: readonly OrgObjectKind[] = ["range_group", "product_line", "store_range"];

/** Ten alike make 45 pairs, most of which are gone once the first few are merged. */
const MOST_OPEN_CARDS = 5;

export async function createDuplicates(brand: Brand): Promise<Duplicates> {
  const { cards, clock } = brand;
  const { roles } = brand.server;
  const org = await brand.use(organizations);
  const store = createPairStore(brand.openStore(PAIRS_FILE));

  function record(by: string, question: PairQuestion, outcome: DuplicateDecision["outcome"]): DuplicateDecision {
    const { id, kind, keep, drop } = question;
    const decision = { id, kind, keep, drop, outcome, by, at: clock.now() };
    store.put(decision);
    org.emit({ person_id: by }, "org.duplicate_decided", { pair_id: id, kind, keep, drop, outcome });
    return decision;
  }

  // Store ranges have no records here, so isAlias is false for them and a split only stores its
  // outcome.
  const recordsOf = (kind: OrgObjectKind) =>
    ({ range_group: roles.rangeGroups, product_line: roles.productLines, store_range: undefined })[kind];

  const isAlias = ({ kind, keep, drop }: PairQuestion) => recordsOf(kind)?.get(drop)?.superseded_by === keep;

  /** False when one of the two has been deleted, or merged into a third, since the card was made. */
  function merge(question: PairQuestion): boolean {
    const { kind, keep, drop } = question;
    // A merge that is already in place counts as done, so its decision can still be recorded.
    if (isAlias(question)) return true;
    // Read at the time of the decision, since a card may have been open for long.
    const live = new Set(org.existingOrgObjects(kind).map(({ id }) => id));
    return live.has(keep) && live.has(drop) && mergeOrgPair(roles, { kind, keep, drop }) !== undefined;
  }

  return {
    decisions: () => store.list(),

    async sweep() {
      // Each kind is searched by itself, so a pair never mixes two kinds.
      const pairs = KINDS.flatMap((kind) => findOrgDuplicatePairs(org.existingOrgObjects(kind)));
      const undecided = new Map(pairs.map((pair) => [pairIdOf(pair), pair] as const).filter(([id]) => !store.get(id)));
      let asked = 0;
      for (const { id, dedupe_key = "" } of cards.list({ kind: DUPLICATE_CARD, state: OPEN_APPROVAL_STATES })) {
        // The delete both tests and removes: a pair that already has an open card counts towards
        // the limit and isn't proposed again. A card whose pair is gone or decided is expired.
        if (undecided.delete(dedupe_key)) asked += 1;
        else await cards.expireNow(id, "这两条已经不重复了");
      }
      // With 45 pairs and 3 of them already on open cards, 2 of the other 42 are proposed. Without
      // the floor of 0, 7 open cards would make the end -2, and slice would then take all but the
      // last two.
      for (const pair of [...undecided.values()].slice(0, Math.max(0, MOST_OPEN_CARDS - asked))) {
        await cards.propose(duplicateCard(pair, everyOwner(org)));
      }
    },

    onDecided(event) {
      const card = decidedCardOf(brand, event);
      if (card?.kind !== DUPLICATE_CARD || !isOwnersDecision(brand, card)) return;
      const question = card.payload as PairQuestion;
      const outcome = card.state === "rejected" ? "apart" : "merged";
      const known = store.get(question.id)?.outcome;
      // Only a rejection can be taken back and decided otherwise.
      if (known === outcome || (known !== undefined && known !== "apart")) return;
      // A merge that fails records nothing, so the pair stays undecided and a later sweep can ask
      // again if it is still found.
      if (outcome === "apart" || merge(question)) record(card.decision.by, question, outcome);
    },

    split({ person_id }, id) {
      const decision = store.get(id);
      if (!decision) throw new ApiError("not_found", `没有这一对：${id}`);
      if (decision.outcome !== "merged") throw new ApiError("conflict", "这两条没有合在一起");
      // Skipped when drop no longer points at keep, so a later change to it is left alone.
      if (isAlias(decision)) recordsOf(decision.kind)?.supersede(decision.drop);
      // The outcome "split" stays in the store, which keeps the sweep from proposing the same pair
      // again.
      return record(person_id, decision, "split");
    },
  };
}
