import { errorChain } from "@quorvane-ai/kiv-llm";
import type { ProbeOutcome } from "@quorvane-ai/kiv-mcp-client";
import { credentialRefsOf } from "@quorvane-ai/kiv-mcp-client/config";
import { markRemote, Remote, RendixRemoteService } from "@quorvane-ai/kiv-rendix-protocol";
import { waitFor } from "@quorvane-ai/kiv-util-values";
import { type Resolved, Schema } from "@quorvane-ai/plaxen";
import type { Context } from "@quorvane-ai/trellon";
import type {} from "@quorvane-ai/trellon-plugin-loader";
import { Entry, type ServerEntry, type ServerEntryInput, validateEntry } from "./entry.ts";
import { type ServerStatus, ServerTable, type ServerView, type StartFailure } from "./server-table.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    mcpManager: McpServerManager;
  }
  interface Events {
    "mcp-manager/status"(name: string, status: ServerStatus): unknown;
  }
}

const Config = Schema.object({
  servers: Schema.dict(Entry).default({}).volatile().description("The MCP servers, by name."),
}).default({});

/** The MCP servers of a harness: those of its settings, and those that plugins bring along. */
export class McpServerManager extends RendixRemoteService {
  static readonly inject = ["credentials", "subprocess", "tools"];
  static readonly Config = Config;

  static {
    markRemote(McpServerManager, {
      list: Remote(),
      probe: Remote(),
      restart: Remote(),
      watch: Remote({ mode: "stream" }),
    });
  }

  private readonly config: Resolved<typeof Config>;
  private readonly registered = new Map<string, ServerEntry>();
  private readonly watchers = new Set<() => void>();
  private readonly lifetime = new AbortController();
  private readonly table: ServerTable;

  constructor(ctx: Context, config: Resolved<typeof Config>) {
    super(ctx, "mcpManager");
    this.config = config;
    this.table = new ServerTable({
      ctx,
      entries: () => this.entries(),
      onListChange: () => this.wakeWatchers(),
      onStatus: (name, status) => this.announce(name, status),
    });
    ctx.effect(() => () => this.stop(), "mcp-manager servers");
    ctx.on("loader/volatile-update", () => void this.entriesChanged("a change of the settings"));
    void this.entriesChanged("the start");
  }

  list(): ServerView[] {
    return this.table.list();
  }

  /** Adds a server for as long as the calling plugin lives. When the disposer has settled, its tools are gone. */
  register(name: string, input: ServerEntryInput): () => Promise<void> {
    const entry = Entry.parse({ ...structuredClone(input), enabled: true });
    validateEntry(name, entry);
    return this.ctx.effect(() => {
      this.lifetime.signal.throwIfAborted();
      if (this.entries().has(name))
        throw new Error(`mcp-manager: server "${name}" is already configured or registered`);
      this.registered.set(name, entry);
      void this.entriesChanged(`registration of "${name}"`);
      return () => {
        this.registered.delete(name);
        return this.entriesChanged(`removal of "${name}"`);
      };
    }, "mcpManager.register()");
  }

  /** Waits for the first attempt of each server, and names those that aren't connected. */
  whenStarted(signal?: AbortSignal): Promise<StartFailure[]> {
    return waitFor(this.table.whenStarted(), signal);
  }

  /** The list now, and after each change. A slow reader skips to the newest. */
  async *watch(signal: AbortSignal): AsyncGenerator<ServerView[]> {
    const ended = AbortSignal.any([signal, this.lifetime.signal]);
    let change = Promise.withResolvers<void>();
    const wake = (): void => change.resolve();
    this.watchers.add(wake);
    ended.addEventListener("abort", wake);
    try {
      while (!ended.aborted) {
        change = Promise.withResolvers();
        yield this.list();
        await change.promise;
      }
    } finally {
      this.watchers.delete(wake);
      ended.removeEventListener("abort", wake);
    }
  }

  remount(name: string): Promise<void> {
    return this.table.remount(name);
  }

  /** Remounts a server, and answers with how it stands then. */
  async restart(name: string): Promise<ServerView | null> {
    await this.remount(name);
    return this.list().find((view) => view.name === name) ?? null;
  }

  /** Tries a server on a connection of its own, also a disabled one. */
  probe(name: string): Promise<ProbeOutcome> {
    return this.table.probe(name, this.lifetime.signal);
  }

  /** A name that the settings take later stays the registering plugin's until that has gone. */
  private entries(): Map<string, ServerEntry> {
    return new Map([...Object.entries(this.config.servers.get()), ...this.registered]);
  }

  private async entriesChanged(reason: string): Promise<void> {
    if (this.lifetime.signal.aborted) return;
    // Before any server starts, and for disabled ones too: their credentials are no other program's to inherit.
    for (const entry of this.entries().values()) credentialRefsOf(entry);
    await this.table.reconcile().catch((error: unknown) => {
      this.ctx.logger.warn("%s", `mcp-manager: reconciling after ${reason} failed: ${errorChain(error)}`);
    });
  }

  private announce(name: string, status: ServerStatus): void {
    this.wakeWatchers();
    this.ctx.parallel("mcp-manager/status", name, status).catch((error: unknown) => {
      this.ctx.logger.warn("%s", `mcp-manager: a mcp-manager/status listener failed for "${name}"`, error);
    });
  }

  private wakeWatchers(): void {
    for (const wake of this.watchers) wake();
  }

  private stop(): Promise<void> {
    this.lifetime.abort(new Error("mcp-manager: the manager is disposed"));
    return this.table.stop();
  }
}
