/*
 * Gives the stored form of the setup cards, with the matters that wait for them, and of cached
 * research. Parsing is strict about the version and lenient about the entries. Both writers read
 * the whole state, build a new one and write it back without awaiting in between, and both drop
 * old entries so that the file stays bounded.
 */
import { recordOf, recordsOf, textOf } from "@plenvaro/contracts/lenient";
import type { JsonFile, JsonFileForm } from "@plenvaro/core";
import type { ResearchCache } from "./research.ts";

/** A matter that goes on once the card is settled. */
export interface WaitingMatter {
  matter_id: string;
  person_id: string;
  assignment_id: string;
  /** The run that stopped. */
  run_id: string;
  since: string;
}

export interface CardRecord {
  /** Nothing waits for it any more. */
  done: boolean;
  waiting: readonly WaitingMatter[];
}

export interface SetupState {
  version: 1;
  /** By card. */
  cards: Readonly<Record<string, CardRecord>>;
  research: Readonly<Record<string, { at: string; value: unknown }>>;
  migrations?: readonly string[];
}

const RESEARCH_MAX = 50;
/** Of cards that are done. */
const KEPT_CARDS = 200;

export const SETUP_FORM: JsonFileForm<SetupState> = {
  initial: { version: 1, cards: {}, research: {} },
  parse(json) {
    const { version, cards, research, migrations } = recordOf(json);
    if (version !== 1) throw new Error("The file is of an unknown version.");
    return {
      version: 1,
      cards: Object.fromEntries(Object.entries(recordOf(cards)).map(([id, card]) => [id, cardIn(card)])),
      research: Object.fromEntries(
        Object.entries(recordOf(research)).map(([key, entry]) => {
          const { at, value } = recordOf(entry);
          return [key, { at: textOf(at), value }];
        }),
      ),
      ...(Array.isArray(migrations) && { migrations: migrations.filter((name) => typeof name === "string") }),
    };
  },
};

export function researchCacheIn(file: JsonFile<SetupState>, now: () => string): ResearchCache {
  return {
    // The own-key check keeps a key such as "toString" from finding something inherited.
    get: (key) => (Object.hasOwn(file.read().research, key) ? file.read().research[key]?.value : undefined),
    set(key, value) {
      const state = file.read();
      const entries = Object.entries({ ...state.research, [key]: { at: now(), value } });
      // Times are compared as strings, so `now` has to give a format that sorts by time. With 50
      // entries stored, a new key makes 51 and the oldest one goes.
      const newest = entries.toSorted(([, a], [, b]) => (a.at < b.at ? 1 : -1)).slice(0, RESEARCH_MAX);
      file.write({ ...state, research: Object.fromEntries(newest) });
    },
  };
}

export function putCard(file: JsonFile<SetupState>, card_id: string, record: CardRecord): void {
  const state = file.read();
  // Taking the card out first puts it back at the end, so the order of the keys tells which card
  // was written last. The pruning below relies on that.
  const { [card_id]: _, ...others } = state.cards;
  const entries = Object.entries({ ...others, [card_id]: record });
  const done = entries.filter(([, card]) => card.done);
  // With 203 cards done, the three at the front are forgotten; open cards are neither counted nor
  // dropped. Without the `Math.max`, 150 done cards would give `slice(0, -50)` and lose 100 of
  // them.
  const forgotten = new Set(done.slice(0, Math.max(0, done.length - KEPT_CARDS)).map(([id]) => id));
  file.write({ ...state, cards: Object.fromEntries(entries.filter(([id]) => !forgotten.has(id))) });
}

/**
 * Anything but a literal `true` reads as not done, so a damaged flag doesn't close a card that
 * matters still wait for.
 */
function cardIn(value: unknown): CardRecord {
  const { done, waiting } = recordOf(value);
  return {
    done: done === true,
    waiting: recordsOf(waiting).map(({ matter_id, person_id, assignment_id, run_id, since }) => ({
      matter_id: textOf(matter_id),
      person_id: textOf(person_id),
      assignment_id: textOf(assignment_id),
      run_id: textOf(run_id),
      since: textOf(since),
    })),
  };
}
