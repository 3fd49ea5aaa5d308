/*
 * Keeps lessons as knowledge cards with a `staged` record and moves them along as drafts are
 * decided. `record` proposes a card, `forDraft` offers it to later drafts, `used` notes which
 * approval card tried it, and `settle` writes the outcome: approval activates the lesson,
 * replacement retires it. `promotedRules` then serves the activated rules. All state lives in the
 * store, and each change writes the `staged` record back as a whole, so a patch has to spread the
 * old one.
 */
import { cutText } from "@plenvaro/contracts/text";
import { type FactCard, type Knowledge, MAX_STATEMENT_CHARS, type StagedRecord } from "@plenvaro/knowledge";
import type { Brand } from "../../assembly/brand.ts";
import type { NoteInput, NoteUse, StagedNote } from "../../cards/revision/staged-notes.ts";

/** The subject types of the cards that hold lessons. */
export const STAGED_SUBJECT = { rule: "taught_rule", fact: "taught_fact" } as const;

export interface KeptNote extends StagedNote, Pick<StagedRecord, "scope" | "said"> {
  id: string;
}

export interface DraftScope {
  role_id?: string | undefined;
  /** Without it, every channel of the role: a run doesn't know yet which it will write for. */
  channel?: string | undefined;
  product?: string | undefined;
  exclude?: readonly string[];
}

/** What people taught while having drafts rewritten. Later drafts try a lesson out, and an approved one makes it knowledge. */
export interface StagedKnowledge {
  /** Nothing for a blank lesson. One that is staged already is not staged twice. */
  record(note: NoteInput): KeptNote | undefined;
  /** Newest first. */
  forDraft(scope: DraftScope): KeptNote[];
  /** Newest first. */
  promotedRules(scope: DraftScope): KeptNote[];
  used(ids: readonly string[], card_id: string): void;
  settle(use: NoteUse): void;
  drop(id: string, by: string): void;
}

type StagedCard = FactCard & { staged: StagedRecord };
type Use = StagedRecord["used"][number];

const MOST_STAGED_IN_DRAFT = 12;
const MOST_PROMOTED_IN_DRAFT = 20;
const MOST_USES = 20;
const TITLE_CHARS = 60;
const SAID_CHARS = 2000;

export function createStagedKnowledge({ clock, server }: Brand, { db, store }: Knowledge): StagedKnowledge {
  // Exclusions and reach are checked before callers cut to their limits, so lessons that don't fit
  // a draft take no places from those that do. Reversing puts the store's latest entries first.
  function lessons(kind: StagedRecord["kind"], status: "proposed" | "active", scope: DraftScope): StagedCard[] {
    return store
      .listUnchecked({ subject_type: STAGED_SUBJECT[kind], status, enabled: true })
      .filter(isStaged)
      .filter(({ id, staged }) => !scope.exclude?.includes(id) && reaches(staged, scope))
      .reverse();
  }

  function forEach(ids: readonly string[], step: (card: StagedCard) => void): void {
    // Repeated ids are handled once. Each id has its own try, so a failing card is reported and
    // the rest still get their turn.
    for (const id of new Set(ids)) {
      try {
        const card = store.getUnchecked(id);
        if (card && isStaged(card)) step(card);
      } catch (error) {
        server.report(`[staged] ${id} 没处理成`, error);
      }
    }
  }

  function settleOne(card: StagedCard, { card_id, outcome, by, replaced_by }: NoteUse): void {
    const at = clock.now();
    const staged = { ...card.staged, used: withOutcome(card.staged.used, { card_id, at, outcome }) };
    // The outcome is kept whatever the card's status. A lesson that was already activated or
    // retired gets its use updated and then stops at the next line.
    store.patch(card.id, { staged });
    // A dropped draft says nothing against the lesson, which stays proposed for later drafts.
    if (card.status !== "proposed" || outcome === "dropped") return;
    db.transaction(() => {
      if (outcome === "approved") {
        store.activate(card.id, by, { by_agent: by === "mandate" || by === "system" });
        // Builds on the local `staged`, not on `card.staged`: the card was read before the outcome
        // was written, and spreading its old record would undo that.
        store.patch(card.id, { staged: { ...staged, promoted_at: at } });
      } else {
        // Reached by any outcome but approved and dropped. Only the first of the replacing ids is
        // kept as the successor.
        store.patch(card.id, { staged: { ...staged, superseded_at: at, superseded_by: replaced_by?.[0] } });
        store.retire(card.id, by);
      }
    });
  }

  return {
    record({ statement: taught, said, by, from_card, from_label, kind, scope, product, channel, role_id }) {
      // Cut before the comparison below, so that an overlong lesson is compared in the form in
      // which it is stored.
      const statement = cutText(taught.trim(), MAX_STATEMENT_CHARS);
      if (statement === "") return undefined;
      const same = lessons(kind, "proposed", { channel, role_id, product }).find(
        (card) => card.statement === statement && card.staged.scope === scope,
      );
      if (same) return noteOf(same);

      const at = clock.now();
      const taught_on = { card_id: from_card, label: from_label };
      const words = cutText(said, SAID_CHARS);
      const staged = { kind, scope, said: words, at, product, channel, role_id, taught_on, used: [] };
      const card = store.propose({
        layer: kind === "rule" ? "phrasing" : "fact",
        domain: "knowledge",
        scope: [],
        sensitivity: "internal",
        subject: { type: STAGED_SUBJECT[kind], key: cutText(statement, TITLE_CHARS) },
        statement,
        ...(product && { structured: { product } }),
        provenance: [{ source: "human", ref: `approval:${from_card}`, at }],
        confidence: { value: 0.8, state: "probable" },
        // What held for one reply is over, so no search finds it once it is promoted.
        valid: scope === "single_reply" ? { until: new Date(Date.parse(at) - 1).toISOString() } : {},
        staged,
        owner: by,
        created_by: { kind: "person", id: by },
      });
      // Adds the record just written, since the type of a proposed card doesn't promise one.
      return noteOf({ ...card, staged });
    },

    // Each list is ordered by itself, but rules and facts have to be mixed by time before the cut,
    // or twelve rules would push out every newer fact.
    forDraft: (scope) =>
      [...lessons("rule", "proposed", scope), ...lessons("fact", "proposed", scope)]
        .sort((a, b) => b.staged.at.localeCompare(a.staged.at))
        .slice(0, MOST_STAGED_IN_DRAFT)
        .map(noteOf),

    promotedRules: (scope) =>
      lessons("rule", "active", scope)
        .filter(({ staged }) => staged.promoted_at !== undefined)
        .slice(0, MOST_PROMOTED_IN_DRAFT)
        .map(noteOf),

    used: (ids, card_id) =>
      forEach(ids, ({ id, staged }) => {
        // One approval card has one entry. Using the lesson again moves that entry to the end with
        // a new time and no outcome, and beyond 20 entries the oldest fall off.
        const others = staged.used.filter((use) => use.card_id !== card_id);
        store.patch(id, { staged: { ...staged, used: [...others, { card_id, at: clock.now() }].slice(-MOST_USES) } });
      }),

    settle: (use) => forEach(use.ids, (card) => settleOne(card, use)),
    // Only a proposed lesson can be dropped; an active one is left as it is.
    drop: (id, by) => forEach([id], (card) => card.status === "proposed" && store.retire(id, by)),
  };
}

function isStaged(card: FactCard): card is StagedCard {
  return card.staged !== undefined;
}

/**
 * A scope without a channel takes the lesson's own, so the comparison always holds. The role has
 * no such default: a lesson without a role reaches only drafts without one.
 */
function reaches(staged: StagedRecord, { role_id, channel = staged.channel, product }: DraftScope): boolean {
  if (staged.role_id !== role_id || staged.channel !== channel) return false;
  const plain = (name = ""): string => name.trim().toLowerCase();
  // Rules ignore the product but must be meant for similar cases. Facts need the same product
  // apart from case and outer spaces, so " Tea " matches "tea", and a fact without a product
  // reaches only drafts without one.
  return staged.kind === "rule" ? staged.scope === "similar_cases" : plain(staged.product) === plain(product);
}

/**
 * If the use was never noted, or has fallen off the list, it is appended together with its
 * outcome. Otherwise only the outcome changes, and the time of the use stays.
 */
function withOutcome(uses: readonly Use[], last: Use): Use[] {
  if (!uses.some(({ card_id }) => card_id === last.card_id)) return [...uses, last].slice(-MOST_USES);
  return uses.map((use) => (use.card_id === last.card_id ? { ...use, outcome: last.outcome } : use));
}

function noteOf({ id, statement, staged: { kind, scope, said, at, product } }: StagedCard): KeptNote {
  return { id, kind, scope, statement, said, at, ...(product && { product }) };
}
