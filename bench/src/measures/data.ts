/*
 * Measures what the data store adds to a read by id, beyond SQLite and the parsing of JSON. A
 * temporary database is filled through the store itself, then the floor reads the same rows over a
 * connection of its own and parses three columns. Both sides go through the ids in the same order.
 */
import { systemClock } from "@plenvaro/core";
import { SqliteDataStore, type Actor } from "@plenvaro/data";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import type { Measure } from "../measure.ts";

/**
 * Five reads of each of the 1,000 records in a round.
 */
const READS = 5_000;
const RECORDS = 1_000;

/**
 * Holds two grants for contacts with different ranges and sensitivities, so that access is not
 * settled by a single grant.
 */
const actor: Actor = {
  assignment_id: "as_1",
  person_id: "p_1",
  workspace_id: "w1",
  ranges: [{ kind: "market", id: "de" }],
  grants: [
    { domain: "crm", ops: ["read"], range: "workspace", max_sensitivity: "internal" },
    { domain: "crm", ops: ["read", "write"], range: "own", max_sensitivity: "restricted" },
    { domain: "orders", ops: ["read"], range: "workspace", max_sensitivity: "internal" },
  ],
};

const FIELDS = ["company", "title", "stage", "language", "country", "channel", "notes", "next_step", "tags", "history"];

export const measures: Measure[] = [
  {
    name: "get of the data store, against SELECT and JSON.parse",
    limit: 2,
    async prepare() {
      const directory = mkdtempSync(join(tmpdir(), "plenvaro-bench-"));
      const dbPath = join(directory, "data.db");
      const fields = Object.fromEntries(FIELDS.map((field) => [field, { sensitivity: "internal" as const }]));
      const collections = [{ name: "contacts", domain: "crm", fields }];
      const store = new SqliteDataStore({ dbPath, clock: systemClock, env: {}, collections });
      const text = "Asked for a sample and the price list for retailers.";
      const values = Object.fromEntries(FIELDS.map((field) => [field, text]));
      // Five entries with equal text. Spread after the plain values below, this list replaces the
      // string that the history field got there.
      const history = Array.from({ length: 5 }, (_, n) => ({ at: systemClock.now(), kind: "mail", no: n, text }));
      for (let n = 0; n < RECORDS; n += 1) {
        await store.create("contacts", { id: `c${n}`, scope: actor.ranges, ...values, history }, actor);
      }
      const bare = new DatabaseSync(dbPath);
      const select = bare.prepare("SELECT * FROM contacts WHERE id = ?");
      return {
        floor() {
          for (let n = 0; n < READS; n += 1) {
            const row = select.get(`c${n % RECORDS}`);
            // A missing row would give the text "undefined", which JSON.parse rejects, so the
            // floor can't pass by reading nothing.
            for (const column of ["owners", "scope", "body"]) JSON.parse(String(row?.[column]));
          }
        },
        async work() {
          for (let n = 0; n < READS; n += 1) {
            // A refused or missing record might come back sooner than a real one, so it ends the
            // measure.
            if (!(await store.get("contacts", `c${n % RECORDS}`, actor))) throw new Error("A record was not read.");
          }
        },
        end() {
          bare.close();
          store.close();
          // Removed last, once both connections to the file are closed.
          rmSync(directory, { recursive: true });
        },
      };
    },
  },
];
