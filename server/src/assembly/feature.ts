import type { Route } from "@plenvaro/api";
import type { Actor, EventEnvelope } from "@plenvaro/contracts";
import type { ToolCall, ToolResult } from "@plenvaro/contracts/runs";
import type { Migration } from "@plenvaro/core";
import type { CollectionDefinition } from "@plenvaro/data";
import type { FireContext, MisfirePolicy, TaskEffect } from "@plenvaro/schedule/scheduling";
import type { AssistantExtension } from "../assistant/ports.ts";
import type { CardPart } from "../cards/card-part.ts";
import type { ChangeExecutor } from "../cards/change-executor.ts";
import type { Deliverer, DeliveryStep } from "../cards/deliverer.ts";
import type { RunPart, ToolOffer } from "../runs/run-part.ts";
import type { DashboardPart } from "../workstation/dashboard-part.ts";
import type { Brand } from "./brand.ts";
import type { Environment, Server } from "./server.ts";

/**
 * All that one feature adds to the server. It has a `Module` in each brand that needs it, and may have something
 * `Shared` by all brands. The file that declares it is loaded at every start, so it imports its code only in `install`.
 */
export interface Feature<Module = unknown, Shared = unknown> {
  name: string;
  /** By file name. Read without loading the feature: by backups, the upgrade gate and key rotation. */
  files?: Record<string, FeatureFile>;
  /** Its business records, which it reaches through `server.shared(storage)`. They may lie in PostgreSQL. */
  collections?: readonly CollectionDefinition[];
  /** What is wrong with its environment variables, in words for whoever started the server. The start then ends. */
  problemWithSettings?(env: Environment): string | undefined;
  /** Once, before the server listens: shared stores, mounts outside /v1, wrappers of the bus. */
  start?(server: Server): Shared | Promise<Shared>;
  /** Imports the feature's code and builds it for one brand, on first need. */
  install?(brand: Brand): Promise<Module>;
  /**
   * After the brand's records came from a package, before anything works on them. The original may have gone on since
   * the package was made: what the records hold as "to be sent" may have been sent. It may run again after a crash.
   * `arrived` names the files of the data directory that the import wrote.
   */
  afterImport?(brand: Brand, arrived: readonly string[]): unknown;
  /** True where it has to run without a request, as a mailbox does. */
  isWantedAtStart?(brand: Brand): boolean;
  /**
   * What all its routes lie below, such as "/v1/reports" or "/v1/matters/:id/live". With a method before it, such as
   * "get /v1/matters", a path names one route and nothing below. `routes` then imports its route modules, and is called at
   * the first request near there. Without paths, or with one that others name or serve too, it is called at the start.
   */
  paths?: readonly string[];
  routes?(moduleOf: (actor: Actor) => Promise<Module>, server: Server): Route[] | Promise<Route[]>;
  /** By the name that a model calls. */
  tools?: Record<string, Tool<Module>>;
  /** For each of `tools`: how it is described, and which roles get it. */
  offers?: Record<string, ToolOffer>;
  /** What else it adds to the runs of agents. */
  runs?: RunPart<Module>;
  /** By change kind. */
  executors?: Record<string, ChangeExecutor<Module>>;
  deliverers?: Partial<Record<DeliveryStep, Deliverer<Module>>>;
  /** How its cards are rewritten, and how their sends stand. */
  cards?: CardPart<Module>;
  jobs?: Record<string, Job<Module>>;
  /** By the name that a scheduled task gives as its `handler`. */
  handlers?: Record<string, TaskHandler<Module>>;
  /** By event type. */
  listeners?: Record<string, Listener<Module>>;
  /**
   * Removes what it keeps about a data subject, and gives the number of records. It may be asked again. When it throws,
   * the erasure is partial and the other features are still asked.
   */
  erase?(module: Module, erasure: Erasure): number | Promise<number>;
  /** By port of the personal assistant. */
  assistant?: AssistantExtension;
  /** The sources that it connects for dashboards and reports, and the names of its records on cards. */
  dashboard?: DashboardPart<Module>;
}

/**
 * `of` alone has a file backed up, copied to the cloud and moved with its brand. A store that is "brand" needs nothing
 * more, nor does a "shared" one whose tables all have a `workspace_id`. A directory's name ends with "/".
 */
export interface FeatureFile {
  /** "brand": each brand has its own. "shared": one holds the records of all. "machine": it never leaves this one. */
  of: "brand" | "shared" | "machine";
  /** For a store. */
  migrations?: readonly Migration[];
  /** For a store whose commits have to outlast a power cut, such as the record of an attempt to send. */
  fullSync?: boolean;
  /**
   * For a directory. "media" moves in a brand's media package, apart from its records. A "browser-profile" holds
   * logins in the clear, and is in no copy at all.
   */
  holds?: "media" | "browser-profile";
  /**
   * What must not reach the cloud. False: the whole file, as for mail and credentials. Else, by table, a statement
   * that deletes or blanks it in the copy, where sealed cells are open by then.
   */
  cloud?: false | Readonly<Record<string, string>>;
  /**
   * For a shared store, by table: which rows are one brand's. A table with a `workspace_id` needs no entry; any other
   * stays behind without one. False for a store of which nothing moves with a brand.
   */
  brandRows?: false | Readonly<Record<string, BrandRows>>;
  /**
   * For a shared JSON file: how one brand's part is taken out and put in. A list of rows with a `workspace_id` needs
   * none, and of any other file nothing moves without one.
   */
  brandShare?: JsonShare;
  /** For a shared store that may lie in another database. */
  elsewhere?: RemoteStore;
}

/** In every package such a store is an SQLite file. */
export interface RemoteStore {
  /** Writes it to `path`. False while it lies in the data directory. */
  fetchInto(path: string, server: Server): Promise<boolean>;
  /** The same ahead of an upgrade: it migrates nothing, here or there. */
  fetchBeforeStart(path: string, stopped: StoppedServer): Promise<boolean>;
  /** Makes it hold what the file at `path` holds, all or nothing. */
  replaceWith(path: string, server: Server): Promise<void>;
}

export interface StoppedServer extends Pick<Server, "env" | "clock" | "report"> {
  dataDir: string;
  secretsKey: string;
}

/**
 * An SQL condition over `:ws`, such as "id IN (SELECT id FROM approvals WHERE workspace_id = :ws)". It may look at
 * tables that have no entry or an earlier one. `common` is such a condition for rows that other brands use too: they
 * are added where they are missing, and never replaced. An INTEGER PRIMARY KEY is counted anew where the brand arrives;
 * `indexOf` is for a full-text table whose rowids follow it. `recordIn` adds to `own` the rows in which that column names
 * one of the brand's records, as "<table>:<id>". False for rows that stay on this server, such as tokens.
 */
export type BrandRows = string | { common: string } | { indexOf: string } | { own: string; recordIn: string } | false;

export interface JsonShare {
  /** Nothing when the brand has no part in it. An import takes from what it was given too, so it trusts no shape. */
  take(json: unknown, workspace_id: string): unknown;
  /** `json` is undefined where the file doesn't exist yet. */
  put(json: unknown, share: unknown, workspace_id: string): unknown;
}

/**
 * Each brand has a scheduled task for it, which never overlaps itself and may run again after a crash. A run leaves an
 * event only when it fails, or answers a `work_done` above 0.
 */
export type Job<Module> = JobTime & {
  /** For the list of a brand's tasks. */
  title?: string;
  /** Without it, what was missed runs once, late. */
  misfire_policy?: MisfirePolicy;
  /** It is paused in a brand while nobody there holds one of these roles, or a role made from one. */
  forRoles?: readonly string[];
  /** For a job whose service a later feature brings. While that is missing, no brand has a task for it. */
  isServed?(server: Server): boolean;
  run(module: Module, signal: AbortSignal, fire: FireContext): unknown;
};

type JobTime =
  /** A minute at least. The first run comes that long after the server met the job, and a restart puts off none. */
  | { everyMs: number; cron?: never }
  /** Five fields, in the brand's zone. */
  | { cron: string; everyMs?: never };

/** Fires the scheduled tasks that name it. After a crash it may get the same fire again. */
export interface TaskHandler<Module> {
  /** Without it, no person can set up a task for it. */
  openToPeople?: { effect: TaskEffect };
  run(module: Module, fire: FireContext): unknown;
}

export interface Erasure {
  /** Who is to be forgotten, such as a mail address: trimmed, and in lower case. */
  subject: string;
  /** The meetings whose material is to go too. */
  meetings?: readonly string[] | undefined;
  by: Actor;
}

// Taken from methods, so that a list of features can hold features with different modules.
export type Tool<Module> = { call(module: Module, call: ToolCall): Promise<ToolResult> }["call"];
/**
 * Gets every event of its type at least once, in order: after a crash it may get the last ones again. Listeners to
 * different types don't wait for each other. One that throws is reported, and doesn't get that event again.
 */
export type Listener<Module> = { hear(module: Module, event: EventEnvelope): unknown }["hear"];

export function defineFeature<Module = undefined, Shared = undefined>(
  feature: Feature<Module, Shared>,
): Feature<Module, Shared> {
  return feature;
}
