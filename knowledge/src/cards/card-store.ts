/*
 * Carries fact cards through their life: proposed, activated, patched, retired, switched off or
 * on, and restored after a downgrade. Reads turn a filter, and an actor's grants where one is
 * given, into a single SQL condition for `CardTable`. Changes load the card by id, check the
 * rules, and write a changed copy. Where a change calls for comparing cards again, the conflict
 * notes share one transaction with the write, so that they stand or fall together. An event, where
 * there is one, goes out after the write, so a change that throws announces nothing.
 */
import { createHash } from "node:crypto";
import { cutText } from "@plenvaro/contracts/text";
import { downgradeOf, type StateCategory } from "../clashes/state-words.ts";
import { extractFactFingerprint } from "../fingerprints/fingerprint.ts";
import { KnowledgeError } from "../knowledge-error.ts";
import { nextSeq } from "../knowledge-meta.ts";
import { newId, type StoreContext } from "../store-context.ts";
import { clearConflicts, noteConflicts } from "./card-conflicts.ts";
import { healthOf, type KnowledgeHealth } from "./card-health.ts";
import { CardTable } from "./card-table.ts";
import {
  type FactCard,
  type FactLayer,
  type FactProposal,
  type FactStatus,
  isCommitmentCard,
  isPolicyCard,
  MAX_STATEMENT_CHARS,
} from "./fact-card.ts";
import { allOf, type KnowledgeActor, visibilityWhere, where, whereOneOf } from "./visibility.ts";

/**
 * The conditions are joined with AND, and a member that isn't given adds none. An empty `status`
 * list counts as not given, so it matches cards of whatever status.
 */
export interface CardFilter {
  domain?: string;
  layer?: FactLayer;
  status?: FactStatus | readonly FactStatus[];
  subject_type?: string;
  subject_key?: string;
  /** As `variantKeyOf` gives it. */
  variant_key?: string;
  /** True leaves out the cards that are switched off. */
  enabled?: boolean;
  /** True keeps to the cards that are stale or quarantined. */
  in_doubt?: boolean;
  /** The id of the last card of the page before. */
  after?: string;
  /**
   * Left out, it becomes -1 in the table, which SQLite reads as no limit.
   */
  limit?: number;
}

/** A member that is there but undefined is removed from the card. */
export type CardPatch = Partial<Omit<FactProposal, "layer" | "downgraded_from" | "created_by">>;

/**
 * One object shared by new and archived cards, so it must not be changed in place.
 */
const UNUSED: FactCard["usage"] = { recalled: 0, cited: 0, drafts_edited_after_cite: 0 };

/** One brand's fact cards. Whatever shows cards to somebody goes through `get`, `list` or retrieval. */
export class SqliteKnowledgeStore {
  private readonly context: StoreContext;
  private readonly table: CardTable;

  constructor(context: StoreContext) {
    this.context = context;
    this.table = new CardTable(context.db, context.workspace_id);
  }

  /** A card about shop state that changes all the time becomes a historical case, unless `skip` names that state. */
  propose(proposal: FactProposal, options: { skip?: readonly StateCategory[] } = {}): FactCard {
    const { db, clock, workspace_id } = this.context;
    assertComplete(proposal);
    const now = clock.now();
    const isPassing = downgradeOf(proposal.layer, proposal.statement, proposal.structured, options.skip) !== undefined;
    const card: FactCard = {
      ...proposal,
      ...(isPassing && { layer: "historical_case", downgraded_from: proposal.layer, as_of: now }),
      id: newId("fact"),
      schema_version: 1,
      workspace_id,
      status: "proposed",
      usage: UNUSED,
      created_at: now,
      updated_at: now,
    };
    // The transaction is the outer one: `write` opens its own inside it, so `db.transaction` has
    // to allow nesting.
    const stored = db.transaction(() => this.table.write(noteConflicts(this.table, card)));
    this.context.announce("knowledge.card.proposed", { card_id: card.id, layer: card.layer });
    return stored;
  }

  getUnchecked(id: string): FactCard | undefined {
    return this.table.get(id);
  }

  /**
   * A card that the actor may not read gives undefined, just like an id that doesn't exist, so
   * callers can't tell the two apart.
   */
  get(id: string, actor: KnowledgeActor): FactCard | undefined {
    return this.table.select(allOf(where("id = ?", id), visibilityWhere(actor)))[0];
  }

  /** Oldest first. */
  listUnchecked(filter: CardFilter = {}): FactCard[] {
    return this.table.select(filterWhere(filter), filter.limit);
  }

  /** Oldest first. */
  list(filter: CardFilter, actor: KnowledgeActor): FactCard[] {
    // Visibility is part of the query, not a filter on its result, so `limit` counts cards that
    // the actor may read and a page isn't thinned out afterwards.
    return this.table.select(allOf(filterWhere(filter), visibilityWhere(actor)), filter.limit);
  }

  health(): KnowledgeHealth {
    return healthOf(this.context);
  }

  /** What the card says anew is compared with its neighbours anew. */
  patch(id: string, patch: CardPatch): FactCard {
    const card = this.require(id);
    const { statement = card.statement } = patch;
    const isReworded = statement !== card.statement;
    // `statement` comes last because a patch may hold it as undefined, which would otherwise erase
    // the text. A fingerprint given in the patch wins over the extracted one.
    const changes = { ...(isReworded && { fact_fingerprint: extractFactFingerprint(statement) }), ...patch, statement };
    assertComplete({ ...card, ...changes });
    // A patch of `owner` alone ends here and keeps the conflict notes. Changing "weighs 1 kg" to
    // "weighs 2 kg" goes on, so that notes about the old weight are cleared before the new one is
    // compared.
    if (!isReworded && !patch.structured && !patch.subject) return this.write({ ...card, ...changes });
    return this.context.db.transaction(() =>
      this.write(noteConflicts(this.table, { ...clearConflicts(this.table, card), ...changes })),
    );
  }

  activate(id: string, by: string, options: { by_agent?: boolean } = {}): FactCard {
    const card = this.require(id);
    // This comes before the check of the owner, so an agent is refused a commitment card even when
    // `by` is its owner.
    if (options.by_agent && isCommitmentCard(card)) {
      const details = { card_id: id, layer: card.layer };
      throw new KnowledgeError("forbidden", "承诺类知识（定价 / 政策 / 边界）永不自动激活，必须有人点头", details);
    }
    assertMayDecide(card, by);
    const active = this.context.db.transaction(() => {
      const next: FactCard = { ...card, status: "active" };
      // Retiring cleared the notes, so a card that comes back has to be compared again. A proposed
      // card was already compared when it was proposed.
      return this.write(card.status === "retired" ? noteConflicts(this.table, next) : next);
    });
    this.context.announce("knowledge.card.activated", { card_id: id, by });
    return active;
  }

  /** The row stays. The cards that it contradicted lose their note of that. */
  retire(id: string, by: string): FactCard {
    const card = this.require(id);
    if (card.status === "retired") return card;
    const retired = this.context.db.transaction(() =>
      this.write({ ...clearConflicts(this.table, card), status: "retired" }),
    );
    this.context.announce("knowledge.card.retired", { card_id: id, by });
    return retired;
  }

  /** Switching on also lifts a quarantine: the card comes back as one that needs a check. */
  setDisabled(id: string, by: string, disabled: boolean): FactCard {
    const card = this.require(id);
    const isLifting = !disabled && card.verification_state === "quarantined";
    // An enabled card in quarantine already has the wanted switch, yet must go on to become stale.
    // Otherwise a repeated call changes nothing, which keeps the first `disabled_at` and
    // `disabled_by`.
    if (disabled === (card.disabled_at !== undefined) && !isLifting) return card;
    const switched = this.write({
      ...card,
      disabled_at: disabled ? this.context.clock.now() : undefined,
      disabled_by: disabled ? by : undefined,
      ...(isLifting && { verification_state: "stale" }),
    });
    this.context.announce(disabled ? "knowledge.card.disabled" : "knowledge.card.enabled", { card_id: id, by });
    return switched;
  }

  /** Undoes a downgrade that a person judges wrong. */
  restoreLayer(id: string, by: string): FactCard {
    const card = this.require(id);
    const layer = card.downgraded_from;
    if (!layer) throw new KnowledgeError("invalid_input", `这张卡不是自动降级来的，没有"改回去"可言：${id}`, { id });
    // The card still has `downgraded_from` here, so a former policy counts as policy and its owner
    // has to be the one who restores it.
    assertMayDecide(card, by);
    const restored = this.context.db.transaction(() =>
      this.write(noteConflicts(this.table, { ...card, layer, as_of: undefined, downgraded_from: undefined })),
    );
    this.context.announce("knowledge.card.proposed", { card_id: id, layer, restored_by: by });
    return restored;
  }

  /** Keeps what a card says as a historical case of its own, before the card is changed. */
  archiveAsCase(id: string, at: string, note: string): FactCard {
    const card = this.require(id);
    // The sequence number goes into the hash so that two archives of one subject at the same
    // moment can get different ids.
    const seq = nextSeq(this.context.db, "fact_card_seq");
    const hash = createHash("sha256").update([card.workspace_id, card.subject.key, "case", at, seq].join(" "));
    // Goes straight to the table, since the private `write` would replace `updated_at` with the
    // present time instead of `at`. The original card isn't touched.
    const archived = this.table.write({
      ...card,
      id: `fact_${hash.digest("hex").slice(0, 24)}`,
      layer: "historical_case",
      downgraded_from: card.layer,
      as_of: at,
      statement: cutText(`${card.statement}（${note}）`, MAX_STATEMENT_CHARS),
      status: "active",
      verification_state: "fresh",
      usage: UNUSED,
      created_at: at,
      updated_at: at,
    });
    const payload = { card_id: archived.id, layer: archived.layer, archived_from: id };
    this.context.announce("knowledge.card.proposed", payload);
    return archived;
  }

  /**
   * Looks within the workspace but asks no actor, so the methods that change cards don't test
   * visibility. A card of another workspace counts as not found.
   */
  private require(id: string): FactCard {
    const card = this.table.get(id);
    if (!card) throw new KnowledgeError("not_found", `没有这条知识：${id}`, { id });
    return card;
  }

  private write(card: FactCard): FactCard {
    return this.table.write({ ...card, updated_at: this.context.clock.now() });
  }
}

function assertComplete({ statement, provenance }: FactProposal): void {
  if (statement.trim() === "") throw new KnowledgeError("invalid_input", "一条知识不能是空的");
  if (provenance.length === 0) throw new KnowledgeError("invalid_input", "一条知识至少要有一个出处");
}

/**
 * `isPolicyCard` also looks at `downgraded_from`, so a policy that became a historical case
 * remains its owner's to decide. Cards that never were policy pass for anybody.
 */
function assertMayDecide(card: FactCard, by: string): void {
  if (!isPolicyCard(card) || card.owner === by) return;
  throw new KnowledgeError("forbidden", "政策类的知识只有它的负责人能定", { card_id: card.id, owner: card.owner });
}

/**
 * `after` compares the pair of `created_at` and `id`, the same order in which the table sorts. If
 * fact_a and fact_b were created at the same moment, the page after fact_a still begins with
 * fact_b. An `after` id without a row compares with NULL and gives an empty page.
 */
function filterWhere(filter: CardFilter) {
  const { domain, layer, status, subject_type, subject_key, variant_key, enabled, in_doubt, after } = filter;
  return allOf(
    whereOneOf("domain", domain),
    whereOneOf("layer", layer),
    whereOneOf("status", status),
    whereOneOf("subject_type", subject_type),
    whereOneOf("subject_key", subject_key),
    whereOneOf("variant_key", variant_key),
    enabled ? where("disabled_at IS NULL") : undefined,
    // Spelled as in the partial index, which a query with parameters couldn't use.
    in_doubt ? where("verification_state IN ('stale', 'quarantined')") : undefined,
    after ? where("(created_at, id) > (SELECT created_at, id FROM fact_cards WHERE id = ?)", after) : undefined,
  );
}
