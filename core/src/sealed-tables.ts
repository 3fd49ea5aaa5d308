/** The cells of a table that are sealed at rest. */
export interface SealedTable {
  table: string;
  /** The key columns, in the order in which callers name a row. */
  id: readonly string[];
  cols: readonly string[];
  /** Given these, a cell stays a JSON object that can be queried, and only the members named here are sealed. */
  hide?: readonly string[];
  /** What its sealed cells begin with, where the store's file format has a mark of its own. */
  prefix?: string;
}

const MAIL_SEALED_PREFIX = "pvm1:";

const MAIL_SEALED_TABLES: readonly SealedTable[] = [
  "messages",
  "message_drafts",
  "message_held_sends",
  "message_rules",
  "message_sender_rules",
  "message_deleted_sender_rules",
  "message_trusted_senders",
  "message_corrections",
].map((table) => ({ table, id: ["id"], cols: ["json"], prefix: MAIL_SEALED_PREFIX }));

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
  "cloud.sqlite": [
    { table: "data_results", id: ["id"], cols: ["json"] },
    { table: "service_orders", id: ["id"], cols: ["json"] },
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
  "channels-raw.sqlite": [{ table: "raw_records", id: ["ref"], cols: ["subject_ref", "payload"] }],
  "messages.sqlite": MAIL_SEALED_TABLES,
  "messages-sandbox.sqlite": MAIL_SEALED_TABLES,
  "invites.sqlite": [
    { table: "onboarding_invites", id: ["code"], cols: ["json"] },
    { table: "onboarding_requests", id: ["id"], cols: ["json"], hide: ["remote"] },
  ],
  "notifications.sqlite": [{ table: "notifications", id: ["person_id", "key"], cols: ["json"] }],
  "schedule.sqlite": [
    { table: "scheduled_tasks", id: ["id"], cols: ["json"] },
    { table: "workflow_instances", id: ["id"], cols: ["json"] },
  ],
  "automation.sqlite": [{ table: "fire_log", id: ["id"], cols: ["json"] }],
  "autonomy-tags.sqlite": [{ table: "tag_decisions", id: ["id"], cols: ["sample_summary", "external_note"] }],
  "catalog.sqlite": [{ table: "catalog_notes", id: ["id"], cols: ["json"] }],
  "secretary.sqlite": [{ table: "asked", id: ["id"], cols: ["json"] }],
  "reports.sqlite": [
    { table: "saved_reports", id: ["id"], cols: ["json"] },
    { table: "report_drafts", id: ["id"], cols: ["json"] },
    { table: "report_snapshots", id: ["id"], cols: ["json"] },
  ],
  "support.sqlite": [{ table: "support_answers", id: ["id"], cols: ["json"] }],
  "shadow-qa.sqlite": [{ table: "shadow_evaluations", id: ["id"], cols: ["json"] }],
  "learning.sqlite": [{ table: "learning_lessons", id: ["id"], cols: ["text", "evidence"] }],
};
