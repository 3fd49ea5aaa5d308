/*
 * Declares a small feature whose hooks all lead to one journal-backed module. `start` gives a
 * value for the whole server, which its own route reads back through `server.shared`, while
 * `install` builds the module of one brand. The tool, executor, deliverer, job and listener get
 * that module as their first argument, and the routes get a function that finds it.
 */
import { HOUR_MS } from "@plenvaro/contracts/durations";
import { mandateHash } from "@plenvaro/txn";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import { defineFeature } from "../../assembly/feature.ts";
import type { Sample } from "./sample.ts";

/** For `startChildServer`. */
export const SAMPLE_MODULE = import.meta.url;

/** A feature in small, with every member that the assembly serves. It writes what happens to it into a journal. */
export const sample = defineFeature<Sample, { startedAt: string }>({
  name: "sample",
  files: {
    "sample.sqlite": {
      of: "brand",
      migrations: [{ version: 1, sql: "CREATE TABLE journal (kind TEXT NOT NULL, detail TEXT NOT NULL)" }],
    },
    "sample-peer.json": { of: "brand" },
  },
  problemWithSettings: (env) => (env.PLENVARO_SAMPLE === "wrong" ? "PLENVARO_SAMPLE 不对。" : undefined),
  start(server) {
    // `shared` is asked at each request and not while `start` runs, because the value it gives is
    // the one that `start` has yet to return.
    server.app.get("/sample/started", (context) => context.json({ data: server.shared(sample) }));
    return { startedAt: server.clock.now() };
  },
  async install(brand) {
    // Loaded here and not at the top, where only the type is imported, so that declaring the
    // feature doesn't load the module's code.
    const { createSample } = await import("./sample.ts");
    return createSample(brand);
  },
  isWantedAtStart: (brand) => brand.secrets.record("sample:mailbox") !== undefined,
  paths: ["/v1/sample"],
  async routes(sampleOf) {
    const { sampleRoutes } = await import("./routes.ts");
    return sampleRoutes(sampleOf);
  },
  tools: { read_sample_journal: async (module) => ({ status: "ok", data: module.journal() }) },
  offers: { read_sample_journal: { isFor: () => true } },
  executors: {
    sample_price: {
      spec: { id: "sample", readback: "verified" },
      // Hashes the same empty caps that `stage` puts into its change. With other caps here the two
      // mandates would no longer match.
      currentOf: () => ({ mandate_hash: mandateHash({ caps: {} }) }),
      apply: (module, change) => module.apply(change),
    },
  },
  deliverers: {
    channels: {
      // The payload has no known shape, so it is checked before `channel` is read. A draft for the
      // channel "email" gives false.
      takes: ({ payload }) => isRecord(payload) && payload.channel === "sample",
      deliver: (module, card) => module.send(card),
    },
  },
  jobs: { sweep: { everyMs: HOUR_MS, run: (module) => module.sweep() } },
  listeners: { "sample.noted": (module, event) => module.hear(event) },
});
