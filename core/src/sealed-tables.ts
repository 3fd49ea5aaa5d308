/** The cells of a table that are sealed at rest. */
export interface SealedTable {
  table: string;
  /** The key columns, in the order in which callers name a row. */
  id: readonly string[];
  cols: readonly string[];
  /** Given these, a cell stays a JSON object that can be queried, and only the members named here are sealed. */
  hide?: readonly string[];
}

/**
 * By store file. No foreign key may lead to or from one of these tables, since their rows can be set aside for as long
 * as their key is missing.
 */
export const RECORDS_SEALED_SPECS: Readonly<Record<string, readonly SealedTable[]>> = {
  "txn.sqlite": [
    { table: "approvals", id: ["id"], cols: ["json"] },
    { table: "approval_contexts", id: ["id"], cols: ["json"] },
    { table: "approval_revisions", id: ["id", "revision"], cols: ["json"] },
    { table: "changes", id: ["id"], cols: ["json"] },
    { table: "event_outbox", id: ["id"], cols: ["json"] },
  ],
  "idempotency.sqlite": [{ table: "responses", id: ["id"], cols: ["body"] }],
  "work.sqlite": [
    { table: "matters", id: ["id"], cols: ["json"] },
    { table: "matter_events", id: ["id"], cols: ["json"] },
    { table: "todos", id: ["id"], cols: ["json"] },
    { table: "plans", id: ["id"], cols: ["json"] },
    { table: "reviews", id: ["id"], cols: ["json"] },
  ],
  "free-chat.sqlite": [
    { table: "sessions", id: ["id"], cols: ["json"] },
    { table: "segments", id: ["id"], cols: ["json"] },
    { table: "messages", id: ["id"], cols: ["json"] },
    { table: "images", id: ["id"], cols: ["json"] },
    { table: "dispatches", id: ["id"], cols: ["json"] },
  ],
  "channels.sqlite": [
    { table: "queue", id: ["id"], cols: ["event"] },
    { table: "dead_letters", id: ["id"], cols: ["event"] },
    { table: "dedupe", id: ["key"], cols: ["event"] },
  ],
  "invites.sqlite": [
    { table: "onboarding_invites", id: ["code"], cols: ["json"] },
    { table: "onboarding_requests", id: ["id"], cols: ["json"], hide: ["remote"] },
  ],
  "secretary.sqlite": [{ table: "asked", id: ["id"], cols: ["json"] }],
  "reports.sqlite": [
    { table: "saved_reports", id: ["id"], cols: ["json"] },
    { table: "report_drafts", id: ["id"], cols: ["json"] },
    { table: "report_snapshots", id: ["id"], cols: ["json"] },
  ],
  "learning.sqlite": [{ table: "learning_lessons", id: ["id"], cols: ["text", "evidence"] }],
};
