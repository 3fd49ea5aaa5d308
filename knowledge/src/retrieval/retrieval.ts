import { type CardRow, rowToCard } from "../cards/card-rows.ts";
import type { FactCard, FactLayer, SalesStage } from "../cards/fact-card.ts";
import { allOf, type KnowledgeActor, visibilityWhere, type Where, where, whereOneOf } from "../cards/visibility.ts";
import type { StoreContext } from "../store-context.ts";
import { hitOf, type KnowledgeHit } from "./hits.ts";
import { firstWithin, packToBudget, rankByVerification } from "./packing.ts";
import { matchExpression, queryTerms } from "./query-terms.ts";

export interface SearchRequest {
  text: string;
  actor: KnowledgeActor;
  /** "lexical", the default: the cards that match the text. "context": the whole library, as far as it fits. */
  mode?: "lexical" | "context";
  /** The most hits. Without it a plain lexical search gives eight, and any other as many as fit. */
  k?: number;
  budget_chars?: number;
  /** Holds over any budget. */
  budget_cap_chars?: number;
  /** Room that the matches leave goes to the newest other cards: a question may be asked in another language. */
  fill_context?: boolean;
  /** No run is shown the hits, so they don't count as recalled. */
  quiet?: boolean;
  /** Leaves out the cards that serve only the other stage. */
  stage?: SalesStage;
  layers?: readonly FactLayer[];
  /** Leaves out the cards of these subject types. */
  except_subjects?: readonly string[];
}

const DEFAULT_BUDGET_CHARS = 12_000;
const DEFAULT_K = 8;
/** More cards than any budget of a prompt holds. */
const MOST_ROWS = 500;

/** Which of a brand's cards a run sees, and in which order. */
export class SqliteRetrieval {
  private readonly context: StoreContext;
  private readonly budgetChars: number;

  constructor(context: StoreContext, budgetChars = DEFAULT_BUDGET_CHARS) {
    this.context = context;
    this.budgetChars = budgetChars;
  }

  search(request: SearchRequest): { hits: KnowledgeHit[] } {
    const budget = Math.min(request.budget_chars ?? this.budgetChars, request.budget_cap_chars ?? Infinity);
    const cards = request.mode === "context" ? this.library(request, budget) : this.matches(request, budget);
    if (!request.quiet) this.markRecalled(cards.map(({ id }) => id));
    return { hits: cards.map(hitOf) };
  }

  /** A run has used the card. That also moves it to the front of the library. */
  cite(card_id: string, run_id: string): void {
    const { db, clock, workspace_id } = this.context;
    const now = clock.now();
    const isKnown = db.transaction(() => {
      const count =
        "UPDATE fact_cards SET usage_cited = usage_cited + 1, updated_at = ? WHERE id = ? AND workspace_id = ?";
      if (db.prepare(count).run(now, card_id, workspace_id).changes === 0) return false;
      db.prepare("INSERT INTO fact_card_citations (card_id, run_id, at) VALUES (?, ?, ?)").run(card_id, run_id, now);
      return true;
    });
    if (isKnown) this.context.announce("knowledge.card.cited", { card_id, run_id });
  }

  /** A person has edited a draft that cited the card. */
  markDraftEdited(card_id: string): void {
    this.context.db
      .prepare("UPDATE fact_cards SET usage_drafts_edited = usage_drafts_edited + 1 WHERE id = ? AND workspace_id = ?")
      .run(card_id, this.context.workspace_id);
  }

  private library(request: SearchRequest, budget: number): FactCard[] {
    const { text, k = Infinity } = request;
    const admitted = this.candidateWhere(request);
    const candidates = this.candidateRows(admitted);
    const size = candidates.reduce((sum, { statement }) => sum + statement.length, 0);
    const allFit = size <= budget && candidates.length <= k;
    return packToBudget(allFit ? candidates : this.byRelevance(candidates, text, admitted), budget, k);
  }

  /** The score picks the best `k`, and only these are tiered: a faint match with a source mustn't hide the answer. */
  private matches(request: SearchRequest, budget: number): FactCard[] {
    const k = Math.min(request.k ?? (request.fill_context ? MOST_ROWS : DEFAULT_K), MOST_ROWS);
    const admitted = this.candidateWhere(request);
    const read = this.context.db.prepare<CardRow>("SELECT * FROM fact_cards WHERE id = ?");
    const ids = this.rankedIds(request.text, admitted, k);
    const best = ids.flatMap((id) => read.all(id)).map(rowToCard);
    if (!request.fill_context) return packToBudget(best, budget, k);
    const matched = new Set(ids);
    const others = this.candidateRows(admitted, k).filter(({ id }) => !matched.has(id));
    return firstWithin([...rankByVerification(best), ...rankByVerification(others)], budget, k);
  }

  private candidateWhere({ actor, stage, layers, except_subjects }: SearchRequest): Where {
    const now = this.context.clock.now();
    return allOf(
      where("workspace_id = ? AND status = 'active'", this.context.workspace_id),
      where("disabled_at IS NULL AND verification_state IS NOT 'quarantined'"),
      where("(valid_from IS NULL OR valid_from <= ?) AND (valid_until IS NULL OR valid_until >= ?)", now, now),
      stage && stage !== "both" ? where("stage IS NULL OR stage IN ('both', ?)", stage) : undefined,
      whereOneOf("layer", layers),
      except_subjects && where("subject_type NOT IN (SELECT value FROM json_each(?))", JSON.stringify(except_subjects)),
      visibilityWhere(actor),
    );
  }

  /** The latest change first. */
  private candidateRows({ sql, parameters }: Where, limit = -1): FactCard[] {
    return this.context.db
      .prepare<CardRow>(`SELECT * FROM fact_cards WHERE ${sql} ORDER BY updated_at DESC, id LIMIT ?`)
      .all(...parameters, limit)
      .map(rowToCard);
  }

  /** The cards that don't match keep their order, behind those that do. */
  private byRelevance(candidates: readonly FactCard[], text: string, admitted: Where): FactCard[] {
    const ranks = new Map(this.rankedIds(text, admitted).map((id, rank) => [id, rank]));
    const rankOf = ({ id }: FactCard): number => ranks.get(id) ?? ranks.size;
    return candidates.toSorted((a, b) => rankOf(a) - rankOf(b));
  }

  private rankedIds(text: string, { sql, parameters }: Where, limit = -1): string[] {
    const match = matchExpression(queryTerms(text, { dropStopwords: true }));
    if (match === undefined) return [];
    // CROSS JOIN makes the full-text index lead. Otherwise SQLite may ask it once for every card of the brand.
    const query = `
      SELECT id FROM fact_cards_fts CROSS JOIN fact_cards INDEXED BY fact_cards_for_search ON seq = fact_cards_fts.rowid
      WHERE fact_cards_fts MATCH ? AND ${sql} ORDER BY bm25(fact_cards_fts), id LIMIT ?`;
    return this.context.db
      .prepare<{ id: string }>(query)
      .all(match, ...parameters, limit)
      .map(({ id }) => id);
  }

  /** A run was shown these cards. It leaves `updated_at` alone, or every search would reorder the library. */
  markRecalled(ids: readonly string[]): void {
    if (ids.length === 0) return;
    // The "+" keeps SQLite on the ids, instead of walking all the brand's cards.
    const mark = `
      UPDATE fact_cards SET usage_recalled = usage_recalled + 1, usage_last_recalled_at = ?
      WHERE id IN (SELECT value FROM json_each(?)) AND +workspace_id = ?`;
    const { db, clock, workspace_id } = this.context;
    db.prepare(mark).run(clock.now(), JSON.stringify(ids), workspace_id);
  }
}
