import { type Clock, type SyncDb, systemClock } from "@plenvaro/core";
import { SqliteKnowledgeStore } from "./cards/card-store.ts";
import {
  type ChunkedSource,
  type ChunkOptions,
  type DocumentInput,
  type DocumentParser,
  ingestDocument,
  ingestMarkdown,
  type KnowledgeChunk,
} from "./imports/packs/ingest.ts";
import { SqliteIntakeStore } from "./intake/intake-store.ts";
import { type KnowledgeMeta, knowledgeMeta } from "./knowledge-meta.ts";
import { SqliteMemoryStore } from "./memory/subject-facts.ts";
import { SqliteRecheckStore } from "./rechecks/recheck-store.ts";
import { SqliteRetrieval } from "./retrieval/retrieval.ts";
import type { KnowledgeEvent, StoreContext } from "./store-context.ts";

export interface KnowledgeOptions {
  /** Opened with `KNOWLEDGE_MIGRATIONS`, and closed by whoever opened it. */
  db: SyncDb;
  workspace_id: string;
  clock?: Clock;
  emit?: (event: KnowledgeEvent) => void;
  /** How many characters of statements a search gives when it names no budget. */
  budgetChars?: number;
  /** Turns a document into Markdown, for `ingestDocument`. */
  parser?: DocumentParser;
}

/** What one brand knows. An id of another brand's card, source, gap or recheck is an unknown id here. */
export interface Knowledge {
  workspace_id: string;
  db: SyncDb;
  meta: KnowledgeMeta;
  store: SqliteKnowledgeStore;
  retrieval: SqliteRetrieval;
  intake: SqliteIntakeStore;
  recheck: SqliteRecheckStore;
  memory: SqliteMemoryStore;
  ingestMarkdown: typeof ingestMarkdown;
  ingestDocument(input: DocumentInput, source: ChunkedSource, options?: ChunkOptions): Promise<KnowledgeChunk[]>;
}

export function createKnowledge(options: KnowledgeOptions): Knowledge {
  const { db, workspace_id, clock = systemClock, emit, budgetChars, parser } = options;
  const context: StoreContext = {
    db,
    clock,
    workspace_id,
    announce: (type, payload) => emit?.({ type, workspace_id, at: clock.now(), payload }),
  };
  const store = new SqliteKnowledgeStore(context);
  return {
    workspace_id,
    db,
    meta: knowledgeMeta(db),
    store,
    retrieval: new SqliteRetrieval(context, budgetChars),
    intake: new SqliteIntakeStore(context),
    recheck: new SqliteRecheckStore(context, store),
    memory: new SqliteMemoryStore(db, { clock, workspace_id }),
    ingestMarkdown,
    ingestDocument: (input, source, chunking) => ingestDocument(input, source, parser, chunking),
  };
}
