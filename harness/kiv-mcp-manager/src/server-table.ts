/*
 * Runs one client bridge for each enabled entry and keeps the latest status under each server's
 * name. Reconciling and remounting go through a promise queue, so one finishes before the next
 * looks at the entries. Mounting only starts a bridge, which later reports through a callback into
 * the same status map. Unmounting aborts the instance's signal, waits for the probes tied to it,
 * disposes the fiber and only then judges the closure. An instance that fails this judgement stays
 * in the map, and its presence there is what blocks the name.
 */
import { errorChain } from "@quorvane-ai/kiv-llm";
import type { ClosureResult, McpConnection, McpStatus, ProbeOutcome } from "@quorvane-ai/kiv-mcp-client";
import { deepEqualJson } from "@quorvane-ai/kiv-util-values";
import type { Context, Fiber } from "@quorvane-ai/trellon";
import { type ServerEntry, toClientConfig, validateEntry } from "./entry.ts";

/**
 * The state "failed" needs its reason to be understood: "mount" carries the text of an error from
 * starting the bridge, "cleanup" the closure result that unmount didn't accept.
 */
export type ServerStatus =
  | McpStatus
  | { readonly state: "disabled" }
  | { readonly state: "failed"; readonly reason: "mount"; readonly lastError: string }
  | { readonly state: "failed"; readonly reason: "cleanup"; readonly result: ClosureResult };

export interface ServerView {
  readonly name: string;
  /** False for a server that was removed and may have left something running. */
  readonly configured: boolean;
  readonly status: ServerStatus;
}

export interface StartFailure {
  readonly name: string;
  readonly error: string;
}

interface Instance {
  readonly entry: ServerEntry;
  /** Once it fires, the instance only waits to be forgotten, which it never is after a failed cleanup. */
  readonly retirement: AbortController;
  /**
   * Missing until the library has loaded, and missing for good if the instance was retired before
   * that, so unmount must cope without it.
   */
  fiber?: Fiber;
  connection?: McpConnection;
  /** What went wrong at the first attempt, if anything. */
  started?: Promise<string | undefined>;
}

export interface TableSite {
  readonly ctx: Context;
  readonly entries: () => ReadonlyMap<string, ServerEntry>;
  readonly onListChange: () => void;
  readonly onStatus: (name: string, status: ServerStatus) => void;
}

/** The protocol library takes long to load, and most runs have no server. */
const loadBridge = () => import("@quorvane-ai/kiv-mcp-client");

/** The mounted servers and their statuses. Whatever mounts or unmounts waits for its turn. */
export class ServerTable {
  private readonly site: TableSite;
  private readonly instances = new Map<string, Instance>();
  /**
   * Can hold a name that has no instance: a disabled server has a status only.
   */
  private readonly statuses = new Map<string, ServerStatus>();
  /** Those under way, each with the instance that its server had, if any. */
  private readonly probes = new Map<Promise<unknown>, Instance | undefined>();
  /**
   * Never rejects, because inTurn stores the caught promise here. So whenStarted and stop can
   * await it without handling errors.
   */
  private queue: Promise<unknown> = Promise.resolve();
  private isStopped = false;

  constructor(site: TableSite) {
    this.site = site;
  }

  list(): ServerView[] {
    const entries = this.site.entries();
    // The union keeps a removed server visible while its instance remains after a failed cleanup.
    // Configured names come first.
    return Array.from(new Set([...entries.keys(), ...this.instances.keys()]), (name) => {
      const initial = entries.get(name)?.enabled
        ? ({ state: "connecting", attempt: 0 } as const)
        : ({ state: "disabled" } as const);
      return { name, configured: entries.has(name), status: this.statuses.get(name) ?? initial };
    });
  }

  /** Makes the mounted servers those of the current entries. It doesn't wait for them to connect. */
  reconcile(): Promise<void> {
    return this.inTurn(() => this.reconcileOnce());
  }

  remount(name: string): Promise<void> {
    return this.inTurn(async () => {
      const instance = this.instances.get(name);
      if (instance && !(await this.unmount(name, instance))) {
        throw new Error(`mcp-manager: cleanup for "${name}" is incomplete; restart the Host`);
      }
      // Read after the unmount, so an edit made during that wait counts.
      const entry = this.site.entries().get(name);
      if (entry) this.mount(name, entry);
    });
  }

  async whenStarted(): Promise<StartFailure[]> {
    await this.queue;
    const outcomes = Array.from(this.instances, async ([name, { started }]) => {
      const error = await started;
      // A server that failed at first but has connected since is no failure. The promise in
      // started doesn't reject for a failed start, as mount turns the error into text.
      return error === undefined || this.statuses.get(name)?.state === "connected" ? [] : [{ name, error }];
    });
    return (await Promise.all(outcomes)).flat();
  }

  async probe(name: string, lifetime: AbortSignal): Promise<ProbeOutcome> {
    const { probeServer } = await loadBridge();
    const entry = this.site.entries().get(name);
    if (!entry) throw new Error(`mcp-manager: server "${name}" is not configured`);
    validateEntry(name, entry);
    // From here to the entry in the probes map nothing awaits, so an unmount can't slip in between
    // and miss this probe.
    const instance = this.instances.get(name);
    const signal = instance ? AbortSignal.any([lifetime, instance.retirement.signal]) : lifetime;
    const options = { signal, timeoutMs: entry.startupTimeoutMs };
    const probe = probeServer(this.site.ctx, toClientConfig(name, entry), options);
    this.probes.set(probe, instance);
    return probe.finally(() => this.probes.delete(probe));
  }

  async stop(): Promise<void> {
    // Set before waiting, so that turns still in the queue can unmount but no longer mount
    // anything.
    this.isStopped = true;
    await this.queue;
    await Promise.all(Array.from(this.instances, ([name, instance]) => this.unmount(name, instance)));
    // Unmounting waited only for probes tied to an instance. Those of disabled servers are left,
    // and nothing here aborts them: they end by their own signal or timeout.
    await Promise.allSettled(this.probes.keys());
  }

  private async reconcileOnce(): Promise<void> {
    for (const [name, instance] of this.instances) {
      // Compares by value, so an equal entry leaves its server running, while a removed one
      // compares with undefined and is unmounted. The entries are read anew each time because they
      // may change during an unmount.
      if (!deepEqualJson(instance.entry, this.site.entries().get(name))) await this.unmount(name, instance);
    }
    // No await follows, so the clean-up of statuses and the mounting see the same entries.
    const entries = this.site.entries();
    for (const name of this.statuses.keys()) {
      if (!entries.has(name) && !this.instances.has(name)) this.statuses.delete(name);
    }
    this.site.onListChange();
    for (const [name, entry] of entries) if (!this.instances.has(name)) this.mount(name, entry);
  }

  private mount(name: string, entry: ServerEntry): void {
    if (this.isStopped) return;
    if (!entry.enabled) return this.setStatus(name, { state: "disabled" });
    const instance: Instance = { entry, retirement: new AbortController() };
    this.instances.set(name, instance);
    this.setStatus(name, { state: "connecting", attempt: 0 });
    instance.started = this.startBridge(name, instance).catch((error: unknown) => {
      const lastError = errorChain(error);
      // A retired instance may fail late, when its name already has a newer status that must not
      // be overwritten.
      if (!instance.retirement.signal.aborted) this.setStatus(name, { state: "failed", reason: "mount", lastError });
      return lastError;
    });
  }

  private async startBridge(name: string, instance: Instance): Promise<string | undefined> {
    validateEntry(name, instance.entry);
    const bridge = await loadBridge();
    // The unmount may have finished while the library loaded, with no fiber to dispose. Going on
    // would start a server that the table no longer tracks.
    if (instance.retirement.signal.aborted) return undefined;
    const config = toClientConfig(name, instance.entry);
    instance.fiber = this.site.ctx.plugin({
      name: bridge.name,
      inject: bridge.inject,
      apply: (ctx: Context) => {
        instance.connection = bridge.mountBridge(ctx, config, (status) => this.setStatus(name, status));
      },
    });
    await instance.fiber.await();
    return instance.connection?.firstAttempt;
  }

  /** False when something may be left running. The name is then never mounted again. */
  private async unmount(name: string, instance: Instance): Promise<boolean> {
    // Must come before the wait below: the signal of these probes includes this one, so the abort
    // is what ends them early.
    instance.retirement.abort(new Error(`mcp-manager: server "${name}" is being unmounted`));
    await Promise.allSettled(this.probes.keys().filter((probe) => this.probes.get(probe) === instance));
    await instance.fiber?.dispose();
    const result = instance.connection?.closure;
    if (result && !(await loadBridge()).isCleanClosure(result)) {
      this.setStatus(name, { state: "failed", reason: "cleanup", result });
      return false;
    }
    this.instances.delete(name);
    return true;
  }

  private setStatus(name: string, status: ServerStatus): void {
    if (deepEqualJson(status, this.statuses.get(name))) return;
    this.statuses.set(name, status);
    if (!this.isStopped) this.site.onStatus(name, status);
  }

  /**
   * Calls run in the order they were made. Work must not await another inTurn call, since that
   * turn would wait for the work itself to end.
   */
  private inTurn(work: () => Promise<void>): Promise<void> {
    const turn = this.queue.then(work);
    // The failure is the caller's; later turns go on.
    this.queue = turn.catch(() => {});
    return turn;
  }
}
