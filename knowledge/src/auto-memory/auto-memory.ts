/*
 * Turns what was said in a turn into memory entries, and reports what became of each candidate.
 * `afterRun` draws the candidates from the messages and tags and hands them to `remember`, which
 * takes them one after another: screen the text, pick a layer, look for a reason to skip, then
 * add, replace or propose. When a write goes over the layer's byte limit, the candidate gets a
 * second attempt with a shorter text from the distiller. Skips come back as values in the outcome,
 * while a write that fails for another reason throws and ends the loop.
 */
import type { Actor } from "@plenvaro/contracts";
import { cutCharacters } from "@plenvaro/contracts/text";
import type { Clock } from "@plenvaro/core";
import type { NewEntry } from "../memory/entry-changes.ts";
import { MemoryLayerBudgetError } from "../memory/layer-budget.ts";
import type { MemoryBook } from "../memory/memory-book.ts";
import type { MemoryEntry, MemoryLayer, MemoryOrigin } from "../memory/memory-item.ts";
import type { TableMemory } from "../memory/table-memory.ts";
import { hasQuotedAsk } from "./asks.ts";
import { type AutoMemoryCandidate, memoryCandidates, type TurnWords } from "./candidates.ts";
import { ruleCovers } from "./clauses.ts";
import { placeAmong, repeats } from "./placement.ts";
import { datedObservation, screenMemoryText, type ScreenReason } from "./screen.ts";
import type { AutoMemorySettings } from "./settings.ts";
import { cleanText } from "./wording.ts";

export interface DistillRequest {
  workspace_id: string;
  candidate: string;
  context?: string;
  source: "chat" | "card";
  asked?: boolean;
  byteBudget?: { currentBytes: number; maxBytes: number; targetMaxChars: number };
}

/** Has a model judge and shorten a text. Nothing: it gave no judgement. */
export type MemoryDistiller = (
  request: DistillRequest,
) => Promise<{ keep: false } | { keep: true; text: string } | undefined>;

export interface AutoMemoryOptions {
  entries: TableMemory;
  book: Pick<MemoryBook, "tombstonesOf">;
  settings: AutoMemorySettings;
  clock: Clock;
  distill?: MemoryDistiller;
}

/** The turn in which a person taught something. */
export interface TaughtTurn {
  actor: Actor;
  brief?: string;
  layers: {
    /** Takes whatever names no layer, or one that this person may not write. */
    home: MemoryLayer;
    position?: MemoryLayer;
    brand?: MemoryLayer;
    /** Further layers that the agent reads: what stands there isn't written again. */
    seen?: readonly MemoryLayer[];
  };
  origin: MemoryOrigin;
  /** The person's words that became message rules in this turn. */
  ruleSentences?: readonly string[];
}

export type SkipReason =
  | ScreenReason
  | "quoted"
  | "message_rule"
  | "deleted_before"
  | "known"
  | "too_many"
  | "layer_byte_limit";

export interface AutoMemoryOutcome {
  written: MemoryEntry[];
  /**
   * For a candidate, `text` is what was given, before `screened` cleans or rewords it.
   */
  skipped: { text: string; reason: SkipReason; asked: boolean }[];
}

export interface AutoMemory {
  afterRun(
    turn: Omit<TaughtTurn, "brief"> & Pick<TurnWords, "brief" | "items" | "hasReadOthers">,
  ): Promise<AutoMemoryOutcome>;
  remember(candidates: readonly AutoMemoryCandidate[], turn: TaughtTurn): Promise<AutoMemoryOutcome>;
}

/** A pasted document can hold thousands of candidates, and each is compared with the whole layer. */
const MOST_CANDIDATES_A_TURN = 20;
const MOST_UNASKED_A_TURN = 3;
const OBSERVATION_LIFE_MS = 30 * 24 * 3_600_000;
const DISTILL_CONTEXT_CHARS = 300;
const DISTILLED_CHARS = 40;

/**
 * `expires_at` is set when a one-off fact became a dated observation, and `write` then keeps it
 * from replacing anything.
 */
type Screened = AutoMemoryCandidate & { expires_at?: string };

export function createAutoMemory({ entries, book, settings, clock, distill }: AutoMemoryOptions): AutoMemory {
  async function remember(candidates: readonly AutoMemoryCandidate[], turn: TaughtTurn): Promise<AutoMemoryOutcome> {
    const outcome: AutoMemoryOutcome = { written: [], skipped: [] };
    for (const [index, candidate] of candidates.entries()) {
      // `index` counts skipped candidates too, and `written` counts asked ones too. Of 25
      // candidates the last five are refused even when asked for. After three asked ones are
      // written, an unasked fourth is refused, but an asked fourth goes on.
      const hasRoom =
        index < MOST_CANDIDATES_A_TURN && (candidate.asked || outcome.written.length < MOST_UNASKED_A_TURN);
      const result = hasRoom ? await rememberOne(candidate, turn) : { skipped: "too_many" as const };
      if ("skipped" in result)
        outcome.skipped.push({ text: candidate.text, reason: result.skipped, asked: candidate.asked });
      else outcome.written.push(result);
    }
    return outcome;
  }

  async function rememberOne(
    given: AutoMemoryCandidate,
    turn: TaughtTurn,
  ): Promise<MemoryEntry | { skipped: SkipReason }> {
    const candidate = screened(given, clock.now());
    if ("skipped" in candidate) return candidate;
    const { home, ...others } = turn.layers;
    // A turn has no layer for `role`, so that goes to `home`, as does `brand` when `layers.brand`
    // is missing.
    const layer = (candidate.layer && candidate.layer !== "role" && others[candidate.layer]) || home;
    const skipped = reasonToSkip(candidate, layer, turn);
    if (skipped) return { skipped };

    const first = await attempt(candidate, layer, turn);
    if (!(first instanceof MemoryLayerBudgetError)) return first;
    const text = await shortened(candidate, first, turn);
    // The shorter text is placed anew, but `reasonToSkip` doesn't see it again. Without a shorter
    // text the first error stands, so either way a layer that stays too full ends as
    // `layer_byte_limit`.
    const second = text === undefined ? first : await attempt({ ...candidate, text }, layer, turn);
    return second instanceof MemoryLayerBudgetError ? { skipped: "layer_byte_limit" } : second;
  }

  function reasonToSkip(
    candidate: Screened,
    layer: MemoryLayer,
    { layers, ruleSentences = [] }: TaughtTurn,
  ): SkipReason | undefined {
    if (ruleCovers(candidate, ruleSentences)) return "message_rule";
    const around = [layer, ...(layers.seen ?? [])];
    const known = around.flatMap((each) => entries.inForce(each));
    if (known.some(({ body }) => repeats(candidate, body))) return "known";
    // An ask may bring back what was deleted or repeat what is still pending, so the two checks
    // below are for unasked candidates.
    if (candidate.asked) return undefined;
    if (entries.at(layer, "pending").some(({ body }) => repeats(candidate, body))) return "known";
    const deleted = around.flatMap((each) => book.tombstonesOf(each));
    return deleted.some(({ text }) => repeats(candidate, text)) ? "deleted_before" : undefined;
  }

  async function attempt(
    candidate: Screened,
    layer: MemoryLayer,
    turn: TaughtTurn,
  ): Promise<MemoryEntry | MemoryLayerBudgetError> {
    try {
      return await write(candidate, layer, turn);
    } catch (error) {
      // A full layer is handed back as a value so that `rememberOne` can try a shorter text. Other
      // errors go on to the caller.
      if (error instanceof MemoryLayerBudgetError) return error;
      throw error;
    }
  }

  async function write(
    candidate: Screened,
    layer: MemoryLayer,
    { actor, brief = "", origin }: TaughtTurn,
  ): Promise<MemoryEntry> {
    const { kind, asked, expires_at } = candidate;
    // Something seen once replaces nothing.
    const placement = placeAmong(expires_at === undefined ? entries.inForce(layer) : [], candidate, brief);
    const isMerged = placement.as !== "addition" && placement.isMerged;
    // Being asked for outranks a merge, and a merge outranks the kind. An unasked tag without a
    // kind gets the reason `preference`, while its `kind` stays undefined.
    const reason = asked ? "asked" : isMerged ? "merge" : (kind ?? "preference");
    const entry: NewEntry = {
      body: placement.body,
      source: "ai",
      reason,
      kind,
      by: actor.person_id,
      origin,
      expires_at,
    };
    if (placement.as === "addition") return entries.add(layer, entry);
    if (placement.as === "replacement") return entries.replace(layer.workspace_id, placement.old.id, entry);
    // A proposal doesn't touch the old entry here. It carries that entry's id, so the pending one
    // still tells what it would replace.
    return entries.add(layer, { ...entry, status: "pending", origin: { ...origin, replaces: placement.old.id } });
  }

  async function shortened(
    { text, asked }: Screened,
    full: MemoryLayerBudgetError,
    turn: TaughtTurn,
  ): Promise<string | undefined> {
    const request: DistillRequest = {
      workspace_id: turn.actor.workspace_id,
      candidate: text,
      context: cutCharacters(turn.brief ?? "", DISTILL_CONTEXT_CHARS),
      source: "chat",
      asked,
      byteBudget: { currentBytes: full.actualBytes, maxBytes: full.maxBytes, targetMaxChars: DISTILLED_CHARS },
    };
    // A distiller that fails must not fail the run: the candidate is reported as skipped.
    const answer = await distill?.(request).catch(() => undefined);
    // The distiller's wording has to pass the same screen as the candidate did. The 40 characters
    // are a target passed along in the request, not a limit here: an answer of 60 can still pass.
    const result = answer?.keep ? screenMemoryText(answer.text, { asked }) : undefined;
    return result?.ok ? result.text : undefined;
  }

  return {
    remember,
    async afterRun(turn) {
      const isAutoOn = settings.get(turn.actor.workspace_id, turn.actor.person_id);
      const messages = [turn.brief].flat();
      // The candidates are drawn from the messages as given. The joined form is for `placeAmong`,
      // which looks in it for requests to remove something, and for the distiller's context.
      const outcome = await remember(memoryCandidates({ ...turn, isAutoOn }), { ...turn, brief: messages.join("\n") });
      // These are added after `remember` is done, with the whole message as their text, so they
      // don't use up the limits on candidates.
      for (const text of messages.filter(hasQuotedAsk)) outcome.skipped.push({ text, reason: "quoted", asked: true });
      return outcome;
    },
  };
}

/** A fact about one occasion is kept as just that, and only for a while. */
function screened(candidate: AutoMemoryCandidate, now: string): Screened | { skipped: ScreenReason } {
  const result = screenMemoryText(candidate.text, candidate);
  if (result.ok) return { ...candidate, text: result.text };
  // One-off wording is tested last and just for unasked text, so a fact that gets past this line
  // has already passed the checks on length, secrets and sensitive data. A one-off preference or
  // correction is dropped, since it would otherwise be read as a lasting rule.
  if (result.reason !== "one_off" || candidate.kind !== "fact") return { skipped: result.reason };
  const expires_at = new Date(Date.parse(now) + OBSERVATION_LIFE_MS).toISOString();
  return { ...candidate, text: datedObservation(cleanText(candidate.text), now), expires_at };
}
