import type { Route } from "@plenvaro/api";
import type { Actor, EventEnvelope } from "@plenvaro/contracts";
import type { ToolCall, ToolResult } from "@plenvaro/contracts/runs";
import type { Migration } from "@plenvaro/core";
import type { AssistantExtension } from "../assistant/ports.ts";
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
  /** What is wrong with its environment variables, in words for whoever started the server. The start then ends. */
  problemWithSettings?(env: Environment): string | undefined;
  /** Once, before the server listens: shared stores, mounts outside /v1, wrappers of the bus. */
  start?(server: Server): Shared | Promise<Shared>;
  /** Imports the feature's code and builds it for one brand, on first need. */
  install?(brand: Brand): Promise<Module>;
  /** True where it has to run without a request, as a mailbox does. */
  isWantedAtStart?(brand: Brand): boolean;
  /**
   * What all its routes lie below, such as "/v1/reports", without parameters. `routes` then imports its route modules,
   * and is called at the first request there. Without paths, or where others have routes too, it is called at the start.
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
  jobs?: Record<string, Job<Module>>;
  /** By event type. */
  listeners?: Record<string, Listener<Module>>;
  /** By port of the personal assistant. */
  assistant?: AssistantExtension;
  /** The sources that it connects for dashboards and reports, and the names of its records on cards. */
  dashboard?: DashboardPart<Module>;
}

export interface FeatureFile {
  /** "brand": each brand has its own. "shared": one holds the records of all. "machine": it never leaves this one. */
  of: "brand" | "shared" | "machine";
  /** For a store. */
  migrations?: readonly Migration[];
  /** For a store whose commits have to outlast a power cut, such as the record of an attempt to send. */
  fullSync?: boolean;
}

/**
 * Runs for every brand and never overlaps itself there. The first run comes `everyMs` after the server first met the
 * job, and a restart doesn't put the next one off. It may run again after a crash.
 */
export interface Job<Module> {
  everyMs: number;
  run(module: Module, signal: AbortSignal): unknown;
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
