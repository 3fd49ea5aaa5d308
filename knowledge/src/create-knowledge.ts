import { type Clock, type SyncDb, systemClock } from "@plenvaro/core";
import { SqliteKnowledgeStore } from "./cards/card-store.ts";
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
}

export function createKnowledge(options: KnowledgeOptions): Knowledge {
  const { db, workspace_id, clock = systemClock, emit, budgetChars } = options;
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
  };
}
