import type { Actor } from "@plenvaro/contracts";
import { recordOf, textsOf } from "@plenvaro/contracts/lenient";
import { type FactCard, type FactProposal, matchAgainstExisting } from "@plenvaro/knowledge";
import { comparedEntry, existingRows, saveBatch } from "@plenvaro/knowledge/imports";
import { askPerson, batchCard, CARD_KIND, unansweredCards } from "./import-cards.ts";
import { type ImportContext, ownerOfImports } from "./import-context.ts";
import type { JobRun } from "./jobs.ts";

/**
 * Lands what another feature has learned, all of one subject type. It is proposed, and the brand's owner decides on one
 * card what takes effect, since there are policies among it. `from` tells them where it was learned. Gives the number of
 * new cards.
 */
export type LandAnswers = (actor: Actor, run: JobRun, answers: LearnedAnswers) => Promise<number>;

interface LearnedAnswers {
  proposals: readonly FactProposal[];
  subject_type: string;
  from: string;
}

export function createAnswerLanding({ brand, knowledge }: ImportContext): LandAnswers {
  const { db, store } = knowledge;

  /** What is known in nearly the same words isn't asked about again, nor what a person has turned down. */
  function propose(proposals: readonly FactProposal[], subject_type: string): FactCard[] {
    const known = existingRows(knowledge, subject_type);
    const statements = new Set(store.listUnchecked({ subject_type }).map(({ statement }) => statement));
    return proposals.flatMap((proposal) => {
      const entry = comparedEntry("", proposal);
      if (statements.has(proposal.statement) || matchAgainstExisting(entry, known)?.auto_mergeable) return [];
      const card = store.propose(proposal);
      statements.add(proposal.statement);
      known.push({ ...entry, id: card.id });
      return card;
    });
  }

  async function land(
    actor: Actor,
    { batch, step }: JobRun,
    { proposals, subject_type, from }: LearnedAnswers,
  ): Promise<number> {
    step("land", { done: 0, total: proposals.length });
    const landed = db.transaction(() => {
      const cards = propose(proposals, subject_type);
      batch.card_ids = cards.map(({ id }) => id);
      saveBatch(knowledge, batch);
      return cards;
    });

    // A landing before may have been cut off before it asked.
    const asked = new Set(
      unansweredCards(brand, CARD_KIND.batch).flatMap(({ payload }) => textsOf(recordOf(payload).card_ids)),
    );
    const proposed = store.listUnchecked({ subject_type, status: ["proposed"] });
    const waiting = proposed.filter(({ id }) => !asked.has(id));
    if (waiting.length > 0) {
      const card = batchCard(brand, batch, { name: from, refs: [batch.job_id] }, waiting);
      const title = `从${from}学到 ${waiting.length} 条，要生效吗？`;
      await askPerson(brand, ownerOfImports(brand, actor), { ...card, title });
    }
    return landed.length;
  }

  // Two at once would both ask about what neither has asked about yet.
  let lastLanding: Promise<unknown> = Promise.resolve();
  return (...landing) => {
    const landed = lastLanding.then(() => land(...landing));
    lastLanding = landed.catch(() => undefined);
    return landed;
  };
}
