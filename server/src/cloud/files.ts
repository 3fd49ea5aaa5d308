/*
 * Names the files that a brand keeps for the cloud and defines the tables of the one that is a
 * database. The two JSON files have no schema here.
 */
import type { Migration } from "@plenvaro/core";

/** Credits spent on data, the results that were collected, and the service orders. */
export const CLOUD_FILE = "cloud.sqlite";
export const CLOUD_SETTINGS_FILE = "cloud-settings.json";
export const PAID_SERVICES_FILE = "paid-services.json";

/**
 * `task_id` and `idempotency_key` are unique but may be null, and SQLite lets many rows share a
 * null, so credits can be entered without a task id. The index on open credits holds just the rows
 * with `is_open = 1`; a query has to state that condition to make use of it.
 */
export const CLOUD_MIGRATIONS: readonly Migration[] = [
  {
    version: 1,
    sql: `
      CREATE TABLE data_credits (
        id INTEGER PRIMARY KEY,
        day TEXT NOT NULL,
        action_id TEXT,
        capability TEXT NOT NULL,
        credits REAL NOT NULL,
        is_open INTEGER NOT NULL,
        task_id TEXT UNIQUE,
        idempotency_key TEXT UNIQUE,
        at TEXT NOT NULL
      );
      CREATE INDEX data_credits_by_day ON data_credits (day);
      CREATE INDEX data_credits_by_action ON data_credits (action_id) WHERE action_id IS NOT NULL;
      CREATE INDEX open_data_credits ON data_credits (at) WHERE is_open = 1;

      CREATE TABLE data_results (id TEXT PRIMARY KEY, at TEXT NOT NULL, json TEXT NOT NULL);
      CREATE INDEX data_results_by_time ON data_results (at);

      CREATE TABLE service_orders (
        id TEXT PRIMARY KEY,
        position_id TEXT,
        is_over INTEGER NOT NULL,
        updated_at TEXT NOT NULL,
        json TEXT NOT NULL
      );
      CREATE INDEX service_orders_by_position ON service_orders (position_id, updated_at);
      CREATE INDEX service_orders_by_time ON service_orders (is_over, updated_at);
    `,
  },
];
