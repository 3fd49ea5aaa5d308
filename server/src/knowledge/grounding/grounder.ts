/*
 * Gathers what a draft may rest on into one prompt, then records what the finished draft did rest
 * on. `ground` merges a person's answers, staged notes, fact cards and profile values into a
 * tagged library. Its `finish` reads a written draft against that same library, and `placed` books
 * citations, notes and an open question once the draft has a card. These steps share the closure
 * of one `ground` call. `noteEdit` works later from the stored card alone, so it relies on the
 * grounding that the draft left in the payload.
 */
import type { ApprovalItem } from "@plenvaro/contracts";
import { draftGroundingOf } from "@plenvaro/contracts/text";
import { detectLanguage } from "@plenvaro/support-core/chat";
import type { Brand } from "../../assembly/brand.ts";
import { zoneOf } from "../../assembly/brand-zone.ts";
import type { DraftBasis, DraftingActor, Grounder, GroundRequest } from "../../cards/draft-grounder.ts";
import { revisionRulesText } from "../../cards/index.ts";
import { profile } from "../../onboarding/profile/feature.ts";
import { leakedLocalFacts } from "../../setup/index.ts";
import { knowledge as knowledgeFeature } from "../feature.ts";
import { gapQuestions } from "../gaps/feature.ts";
import { stagedKnowledge } from "../staged/feature.ts";
import type { KeptNote } from "../staged/staged-knowledge.ts";
import { libraryPrompt, tagged } from "./cite-lines.ts";
import { cardFacts, profileFacts } from "./collecting.ts";
import { leakRewriteText, type ReadDraft, readDraft } from "./finishing.ts";
import { type LibraryFact, pickLibrary } from "./library.ts";
import { type ReplyKnowledge, replyKnowledgeOf, type StageFor } from "./reply-knowledge.ts";
import type { MediaLookup } from "./used-sources.ts";

export interface GroundingSlots {
  /** Without it a source's uploaded images are no evidence. */
  assetOf?(brand: Brand, asset_id: string): ReturnType<MediaLookup["assetOf"]>;
  /** Without it replies draw on the facts of every stage. */
  stageFor?(brand: Brand, ...asked: Parameters<StageFor>): ReturnType<StageFor>;
}

export interface BrandGrounder extends Grounder {
  supportKnowledge: ReplyKnowledge;
  liveChatKnowledge: ReplyKnowledge;
  /** For a decided card: counts it against its sources, once, when the person had to edit it. */
  noteEdit(card_id: string): void;
}

/**
 * Holds for card facts. Answers, staged facts and profile values are added after the pick and
 * don't count against it.
 */
const LIBRARY_BUDGET_CHARS = 6000;
const MOST_QUERY_CHARS = 4000;
const NOTHING_ASKED = { answers: [], declined: [] };
const NO_CARDS = { facts: [], whole: true };

export async function createGrounder(brand: Brand, slots: GroundingSlots): Promise<BrandGrounder> {
  const [knowledge, staged] = await Promise.all([brand.use(knowledgeFeature), brand.use(stagedKnowledge)]);
  const { db, meta, store, retrieval } = knowledge;
  const media: MediaLookup = {
    // A card that can't be found gives an empty list, so its source merely has no media to show.
    mediaOf: (id) => store.getUnchecked(id)?.media ?? [],
    assetOf: (id) => slots.assetOf?.(brand, id),
  };

  async function ground(actor: DraftingActor, request: GroundRequest): Promise<DraftBasis> {
    const { inbound, product, rewriting, run_id } = request;
    // Every run comes through here, so a brand that has no cards pays for this one read only.
    const hasCards = store.listUnchecked({ limit: 1 }).length > 0;
    const scope = { role_id: actor.role_id, product };
    // A rewrite takes neither staged notes nor promoted rules. It gets the answers that wait for
    // it instead.
    const takesNotes = hasCards && rewriting === undefined;
    const notes = takesNotes ? staged.forDraft(scope) : [];
    const rules = notes.filter(({ kind }) => kind === "rule");
    const promoted = takesNotes ? staged.promotedRules(scope) : [];
    const { answers, declined } = rewriting ? (await brand.use(gapQuestions)).needs.waiting(rewriting) : NOTHING_ASKED;

    const query = request.query.slice(0, MOST_QUERY_CHARS);
    const cards = hasCards ? cardFacts(knowledge, actor, query) : NO_CARDS;
    const picked = pickLibrary(cards.facts, { budget: LIBRARY_BUDGET_CHARS, query, product });
    // Only `picked.facts` went through the budget, so an answer or a staged fact can't be dropped
    // for lack of room. Staged notes of kind "rule" are left out here because they reach the
    // prompt through `revisionRulesText`.
    const own: LibraryFact[] = [
      ...answers.map((text) => ({ kind: "user_said" as const, text })),
      ...notes.flatMap(({ kind, id, statement: text }) =>
        kind === "fact" ? { kind: "staged" as const, id, text } : [],
      ),
      ...picked.facts,
    ];
    // Without an inbound message there is no language to detect. "zh" makes `profileFacts` give
    // the stored values as they are.
    const lang = inbound === undefined ? "zh" : detectLanguage(inbound);
    // An inbound message gets a library prompt even where nothing was found. Without one, profile
    // values alone are no reason to show a library.
    const isShown = own.length > 0 || inbound !== undefined;
    const library = isShown ? tagged([...own, ...profileFacts(brand, lang)]) : [];
    // Counts the cards that survived the pick, not everything the search found.
    retrieval.markRecalled(picked.facts.flatMap(({ id }) => id ?? []));

    // The library is called whole only if neither step cut it: a search that fills its limit of
    // 120 makes it partial even where the pick then keeps every card.
    const parts = [
      isShown && libraryPrompt(library, { whole: cards.whole && picked.whole }),
      promoted.length + rules.length > 0 && revisionRulesText({ promoted, staged: rules }, zoneOf(brand)),
    ];
    // Outlives a single draft: if the first version cites A and B and the next one B and C, `cite`
    // runs once each for A, B and C.
    const cited = new Set<string>();

    async function placed(draft: ReadDraft, card: ApprovalItem): Promise<void> {
      // A draft that is handed in again is the same use of its facts.
      for (const { fact_card_id: id } of draft.citations) {
        if (!cited.has(id)) retrieval.cite(id, run_id);
        cited.add(id);
      }
      // Must come before the return below, or a draft that misses nothing would leave its notes
      // unrecorded.
      recordNotes(card, rules, draft);
      if (draft.missing === undefined || rewriting) return;
      await (await brand.use(gapQuestions)).needs.ask(actor, { missing: draft.missing, inbound, product }, card);
    }

    return {
      prompt: parts.filter(Boolean).join("\n\n") || undefined,
      facts: library.flatMap(({ text, caveat }) => (caveat ? [] : text)),
      // May run several times for one `ground` call, each time against the same library and
      // declined facts.
      finish(written) {
        const draft = readDraft(written, { library, declined }, media);
        const report = (error: unknown) => brand.server.report("recording what a draft rests on", error);
        const leaked = leakedLocalFacts(draft.text, brand.server.shared(profile).of(brand.id).companyFacts(), lang);
        // Spread after the draft so that a leak overrides its `isIncomplete`. Without a leak this
        // is `false`, which spreads to nothing.
        const rewrite = leaked.length > 0 && { rewrite: leakRewriteText(leaked), isIncomplete: true };
        // A failure to record is reported and swallowed, so the caller's promise still resolves.
        return { ...draft, ...rewrite, placed: (card) => placed(draft, card).catch(report) };
      },
    };
  }

  /** A rule shapes the whole draft, so every one that was shown counts. A fact counts where it was used. */
  function recordNotes(card: ApprovalItem, rules: readonly KeptNote[], { sources }: ReadDraft): void {
    const ids = [...rules, ...sources.filter(({ kind }) => kind === "staged")].flatMap(({ id }) => id ?? []);
    if (ids.length === 0) return;
    staged.used(ids, card.id);
    brand.cards.setReviseNotes(card.id, ids);
  }

  function noteEdit(card_id: string): void {
    const card = brand.cards.get(card_id);
    if (card?.decision?.edited_payload === undefined) return;
    // Read from `payload`, not from `edited_payload`: what counts is the sources of the draft as
    // it was before the edit. Sources without an id, such as profile values, drop out.
    const ids = draftGroundingOf(card.payload)?.sources.flatMap(({ id }) => (typeof id === "string" ? id : [])) ?? [];
    const key = `draft_edited:${brand.id}:${card_id}`;
    if (ids.length === 0 || meta.get(key) !== undefined) return;
    // The marks and the key are written together. The key makes a second event for the same card
    // return early, so no source is counted twice.
    db.transaction(() => {
      for (const id of ids) retrieval.markDraftEdited(id);
      meta.set(key, brand.clock.now());
    });
  }

  // The slot is looked up at each call, so one that is filled after the grounder was created still
  // takes effect.
  const stageFor: StageFor = async (...asked) => slots.stageFor?.(brand.server.brands.forWorkspace(brand.id), ...asked);
  return {
    ground,
    noteEdit,
    supportKnowledge: replyKnowledgeOf(brand, knowledge, { role: "dtc.support", stageFor }),
    liveChatKnowledge: replyKnowledgeOf(brand, knowledge, { role: "dtc.live-chat", stageFor }),
  };
}
