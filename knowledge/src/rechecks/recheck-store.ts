import { type CardRow, rowToCard, variantKeyOf } from "../cards/card-rows.ts";
import type { SqliteKnowledgeStore } from "../cards/card-store.ts";
import type { FactCard } from "../cards/fact-card.ts";
import { KnowledgeError } from "../knowledge-error.ts";
import { newId, type StoreContext } from "../store-context.ts";
import { type KnowledgeRecheck, recheckOf, type RecheckResolution, type RecheckRow } from "./recheck-rows.ts";
import type { SourceSyncPlan, SyncDecision } from "./source-sync.ts";

export interface RecheckVerdict {
  resolution: Exclude<RecheckResolution, "superseded">;
  by: string;
  /** With "changed": what holds now. Without it the card is retired, and the source has to be imported again. */
  statement?: string;
}

/** What becomes of one brand's cards when their sources change. It checks no rights. */
export class SqliteRecheckStore {
  private readonly context: StoreContext;
  private readonly store: SqliteKnowledgeStore;

  constructor(context: StoreContext, store: SqliteKnowledgeStore) {
    this.context = context;
    this.store = store;
  }

  /** The cards that name this source, alone or with a fragment, and aren't retired. Oldest first. */
  cardsOfSource(ref: string): FactCard[] {
    const query = `
      SELECT * FROM fact_cards WHERE workspace_id = ? AND status <> 'retired' AND EXISTS (
        SELECT 1 FROM json_each(provenance_json) WHERE instr((value ->> 'ref') || '#', ? || '#') = 1)
      ORDER BY created_at, id`;
    return this.context.db.prepare<CardRow>(query).all(this.context.workspace_id, ref).map(rowToCard);
  }

  /**
   * Marks and refreshes the cards, and gives the open recheck of each stale one. Doing it twice opens none twice, so
   * the caller marks the source as synced last.
   */
  applySync(source_id: string, { content_hash, decisions }: SourceSyncPlan): KnowledgeRecheck[] {
    const now = this.context.clock.now();
    return this.context.db.transaction(() =>
      decisions.flatMap((decision) => {
        const card = this.store.getUnchecked(decision.card_id);
        // A historical case is meant to differ from what its source says today.
        if (!card || card.layer === "historical_case") return [];
        if (decision.action === "refresh") {
          this.store.patch(card.id, { source_content_hash: content_hash, last_verified_at: now });
          return [];
        }
        this.store.patch(card.id, { verification_state: "stale", source_changed_at: now });
        return this.open(source_id, decision);
      }),
    );
  }

  get(id: string): KnowledgeRecheck | undefined {
    const query = "SELECT * FROM knowledge_rechecks WHERE id = ? AND workspace_id = ?";
    const row = this.context.db.prepare<RecheckRow>(query).get(id, this.context.workspace_id);
    return row && recheckOf(row);
  }

  /** Oldest first. */
  list({ status }: { status?: KnowledgeRecheck["status"] } = {}): KnowledgeRecheck[] {
    const query = `
      SELECT * FROM knowledge_rechecks WHERE workspace_id = ? ${status ? "AND status = ?" : ""} ORDER BY rowid`;
    return this.context.db
      .prepare<RecheckRow>(query)
      .all(this.context.workspace_id, ...(status ? [status] : []))
      .map(recheckOf);
  }

  linkCard(id: string, approval_item_id: string): void {
    this.context.db
      .prepare("UPDATE knowledge_rechecks SET approval_item_id = ? WHERE id = ? AND workspace_id = ?")
      .run(approval_item_id, id, this.context.workspace_id);
  }

  /** One that is resolved already stays as it is, and so does its card. */
  resolve(id: string, verdict: RecheckVerdict): KnowledgeRecheck {
    const { status, card_id } = this.require(id);
    if (status === "open") {
      this.context.db.transaction(() => {
        this.settleCard(card_id, verdict);
        this.close(card_id, verdict.resolution, verdict.by, verdict.statement);
      });
      this.context.announce("knowledge.recheck.resolved", {
        recheck_id: id,
        card_id,
        resolution: verdict.resolution,
        by: verdict.by,
      });
    }
    return this.require(id);
  }

  /**
   * Retires what an activated card replaces: the cards that its `structured.supersedes` names, and those from the same
   * source on the same subject that a change of that source has put in doubt.
   */
  retireSupersededBy(card: FactCard, by: string): FactCard[] {
    const named = [card.structured?.supersedes ?? []]
      .flat()
      .flatMap((id) => (typeof id === "string" && this.store.getUnchecked(id)) || []);
    const ids = new Set(
      [...named, ...this.outdatedBy(card)].filter(({ status }) => status !== "retired").map(({ id }) => id),
    );
    ids.delete(card.id);
    return [...ids].map((id) => {
      this.close(id, "superseded", by);
      return this.store.retire(id, by);
    });
  }

  private outdatedBy(card: FactCard): FactCard[] {
    // It is no better than they are. The sections of a pack that calls itself stale would retire one another.
    if (isInDoubt(card)) return [];
    const subject = { subject_key: card.subject.key, variant_key: variantKeyOf(card) };
    return this.store
      .listUnchecked({ ...subject, status: ["proposed", "active"], in_doubt: true })
      .filter((other) => shareSource(card, other));
  }

  private require(id: string): KnowledgeRecheck {
    const recheck = this.get(id);
    if (!recheck) throw new KnowledgeError("not_found", `没有这条复核：${id}`);
    return recheck;
  }

  /** A further change while a person hasn't decided brings the open recheck up to date. */
  private open(source_id: string, { card_id, before, after, verdict }: SyncDecision): KnowledgeRecheck[] {
    const { db, clock, workspace_id } = this.context;
    const upsert = `
      INSERT INTO knowledge_rechecks
        (id, workspace_id, source_id, card_id, status, created_at, before_json, after_json, categories_json)
      VALUES (?, ?, ?, ?, 'open', ?, ?, ?, ?)
      ON CONFLICT (card_id, source_id) WHERE status = 'open'
      DO UPDATE SET after_json = excluded.after_json, categories_json = excluded.categories_json
      RETURNING *`;
    const facts = [before, after, verdict.categories].map((value) => JSON.stringify(value));
    return db
      .prepare<RecheckRow>(upsert)
      .all(newId("recheck"), workspace_id, source_id, card_id, clock.now(), ...facts)
      .map(recheckOf);
  }

  private settleCard(card_id: string, { resolution, by, statement }: RecheckVerdict): void {
    const now = this.context.clock.now();
    const confirmed = { verification_state: "fresh", last_verified_at: now, source_changed_at: undefined } as const;
    if (resolution === "unchanged") this.store.patch(card_id, confirmed);
    else if (resolution === "unsure") this.store.patch(card_id, { verification_state: "quarantined" });
    else if (statement === undefined) this.store.retire(card_id, by);
    else {
      // A case is active from the start, so only what was in force may become one.
      if (this.store.getUnchecked(card_id)?.status === "active")
        this.store.archiveAsCase(card_id, now, "资料更新前的说法");
      this.store.patch(card_id, { ...confirmed, statement });
    }
  }

  /** Whichever of its sources asked: the card has been decided. */
  private close(card_id: string, resolution: RecheckResolution, by: string, statement?: string): void {
    const close = `
      UPDATE knowledge_rechecks
      SET status = 'resolved', resolution = ?, resolved_by = ?, resolved_at = ?, proposed_statement = ?
      WHERE card_id = ? AND status = 'open'`;
    this.context.db.prepare(close).run(resolution, by, this.context.clock.now(), statement ?? null, card_id);
  }
}

function isInDoubt({ verification_state }: FactCard): boolean {
  return verification_state === "stale" || verification_state === "quarantined";
}

function shareSource(a: FactCard, b: FactCard): boolean {
  const sourcesOf = ({ provenance }: FactCard) => new Set(provenance.map(({ ref }) => ref.split("#")[0]));
  return !sourcesOf(a).isDisjointFrom(sourcesOf(b));
}
