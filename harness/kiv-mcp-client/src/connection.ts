/*
 * Keeps one MCP server connected and offers its tools for as long as it is. refreshCredentials
 * starts everything: it expands the settings, and if they changed, bind ends the old run and
 * starts stayConnected, which serves one generation after another with growing pauses. Requests
 * and tool calls go through send to the current generation. Three things steer the whole: the
 * lifetime signal that dispose aborts, the release signal of each binding, and closureFailure,
 * which stops further starts. Status goes out through the report callback, and the first outcome
 * also settles firstAttempt.
 */
import { once } from "node:events";
import { setTimeout as delay } from "node:timers/promises";
import type { ClientRequest, Result } from "@modelcontextprotocol/sdk/types.js";
import type { ResourceAccess, ResourceRequest } from "@quorvane-ai/kiv-mcp-resources";
import type { ToolExecution } from "@quorvane-ai/kiv-tools";
import { deepEqualJson, type JsonObject, waitFor } from "@quorvane-ai/kiv-util-values";
import { type ClientConfig, type ReconnectPolicy, resolveReconnectPolicy } from "./config.ts";
import { McpLocalError, withDeadline } from "./errors.ts";
import { Generation } from "./generation.ts";
import type { ServerSite } from "./server-site.ts";
import { type ClosureResult, isCleanClosure, type McpStatus } from "./status.ts";
import { ToolTable } from "./tool-table.ts";

/** The generations that follow each other under one set of credentials. */
interface Binding {
  /**
   * With the credentials put in, so bind can tell by comparison whether anything has changed.
   */
  readonly config: ClientConfig;
  /** Settles when the last generation is closed and its tools are withdrawn. */
  release(): Promise<void>;
}

/** Stays connected to one server, across failures and changes of its credentials. Two generations never overlap. */
export class McpConnection implements ResourceAccess {
  /** Settles within the start-up budget: with nothing when the tools are there, or with what went wrong. */
  readonly firstAttempt: Promise<string | undefined>;
  /** How the connection ended, once it is disposed. */
  closure: ClosureResult | undefined;
  private readonly site: ServerSite;
  private readonly policy: ReconnectPolicy;
  private readonly tools: ToolTable;
  private readonly report: (status: McpStatus) => void;
  /**
   * A promise settles once, so the first outcome counts and later calls to resolve do nothing.
   * That is why several methods may resolve it without asking whether another already has.
   */
  private readonly readiness = Promise.withResolvers<string | undefined>();
  private readonly lifetime = new AbortController();
  private binding: Binding | undefined;
  /** Only while it is connected. */
  private current: Generation | undefined;
  /**
   * The one refresh loop that is running, if any; dispose waits for it too.
   */
  private refreshRun: Promise<void> | undefined;
  private areCredentialsDirty = false;
  /** Once something may be left running, nothing is started again. */
  private closureFailure: ClosureResult | undefined;

  constructor(site: ServerSite, onStatus: (status: McpStatus) => void) {
    const { reconnect, serverName } = site.config;
    this.site = site;
    this.report = onStatus;
    this.policy = resolveReconnectPolicy(reconnect, `servers.${serverName}.reconnect`);
    // The table gets no generation to hold on to. Each call looks up the current one through send,
    // so tools work across a reconnect.
    this.tools = new ToolTable(site, (name, args, signal) =>
      this.send({ method: "tools/call", params: { name, arguments: args } }, signal),
    );
    // A missed deadline is turned into text as well, so callers get a message rather than a
    // rejection. Nothing connects yet; that takes a call to refreshCredentials.
    this.firstAttempt = this.withinBudget(this.readiness.promise).catch((error: unknown) => site.diagnose(error));
  }

  get instructions(): string {
    return this.current?.instructions ?? "";
  }

  get isConnected(): boolean {
    return this.current !== undefined;
  }

  async requestResource(request: ResourceRequest, { signal }: ToolExecution): Promise<JsonObject> {
    // Compared with false on purpose: without a connection the result is undefined, and the
    // request must go on to send and fail as disconnected instead of looking like an empty list.
    if (this.current?.offers("resources") === false) {
      if (request.method === "resources/list") return { resources: [] };
      if (request.method === "resources/templates/list") return { resourceTemplates: [] };
    }
    const { method, ...params } = request;
    return (await this.send({ method, params } as ClientRequest, signal)) as JsonObject;
  }

  /** Connects with the present credentials, unless they are the ones in use. Requests that pile up count as one. */
  refreshCredentials(): void {
    if (this.isStopped) return;
    // Set before the loop is started or found running. A running loop sees the flag after its
    // present pass and goes round again, so ten calls during one pass cause one more.
    this.areCredentialsDirty = true;
    this.refreshRun ??= this.refreshWhileDirty();
  }

  async dispose(): Promise<void> {
    const reason = new McpLocalError("MCP client disposed");
    // Comes before the abort, so that whoever still waits for the first attempt learns of the
    // disposal and not of an error that follows from it.
    this.readiness.resolve(reason.message);
    this.lifetime.abort(reason);
    // Both are needed: the binding may have a generation to close, and the refresh may be in the
    // middle of replacing it.
    const cleanup = Promise.all([this.binding?.release(), this.refreshRun]);
    await withDeadline(cleanup, this.site.config.closeTimeoutMs, "MCP cleanup did not settle").catch(
      (error: unknown) => {
        // An earlier failure is kept, as it is nearer the cause. After a timeout the close counts
        // as unconfirmed.
        this.closureFailure ??= { closeConfirmed: false, cleanupError: this.site.diagnose(error) };
      },
    );
    // Runs even if the wait above timed out, so the tools are withdrawn in that case too.
    await this.clearTools();
    this.closure = this.closureFailure ?? { closeConfirmed: true };
    this.report({ state: "closed", result: this.closure });
    if (this.closureFailure) this.site.log("warn", "cleanup incomplete");
  }

  private get isStopped(): boolean {
    return this.lifetime.signal.aborted || this.closureFailure !== undefined;
  }

  private async send(request: ClientRequest, signal: AbortSignal): Promise<Result> {
    const { site, current } = this;
    if (!current) throw new McpLocalError(`${site.label}: server is disconnected`, "MCP_DISCONNECTED");
    try {
      return await current.request(request, signal);
    } catch (error) {
      // If the caller cancelled, its own reason is thrown, not a server failure. Everything else
      // is wrapped with the server's label and a diagnosed text.
      signal.throwIfAborted();
      throw new McpLocalError(`${site.label}: ${request.method} failed: ${site.diagnose(error)}`);
    }
  }

  private async refreshWhileDirty(): Promise<void> {
    while (this.areCredentialsDirty && !this.isStopped) {
      // Cleared before the credentials are read. Cleared afterwards, it would swallow a change
      // that came in during the reading.
      this.areCredentialsDirty = false;
      try {
        await this.bind(await waitFor(this.site.expand(), this.lifetime.signal));
      } catch (error) {
        await this.goWithoutCredentials(error);
      }
    }
    this.refreshRun = undefined;
  }

  /** A credential that was removed ends the connection. One that only can't be read now leaves it as it is. */
  private async goWithoutCredentials(error: unknown): Promise<void> {
    if (this.isStopped) return;
    const lastError = this.site.diagnose(error);
    if (error instanceof McpLocalError && error.code === "MCP_CREDENTIAL_MISSING") await this.unbind();
    else this.site.log("warn", `credential refresh failed: ${lastError}`);
    // A binding that is still there goes on under its old credentials, so the failed state is
    // reported only when there is none.
    if (!this.binding && !this.isStopped) this.fail("credential", lastError);
  }

  private async bind(config: ClientConfig): Promise<void> {
    // Equal settings leave the run alone, even one that has given up trying.
    if (deepEqualJson(config, this.binding?.config)) return;
    // Waits until the old run has closed its generation, which keeps two from overlapping. A
    // disposal or a failed close may happen during that wait, hence the check after it.
    await this.unbind();
    if (this.isStopped) return;
    const released = new AbortController();
    const run = this.stayConnected(config, released.signal);
    this.binding = {
      config,
      // May be called again, as unbind and dispose can both do: a second abort has no effect, and
      // the promise is the same.
      release() {
        released.abort();
        return run;
      },
    };
  }

  private async unbind(): Promise<void> {
    await this.binding?.release();
    this.binding = undefined;
  }

  private async stayConnected(config: ClientConfig, released: AbortSignal): Promise<void> {
    const { enabled, initialDelayMs, maxDelayMs, maxAttempts } = this.policy;
    this.report({ state: "connecting", attempt: 1 });
    for (let failures = 0; !released.aborted;) {
      const generation = new Generation(this.site, config);
      const lastError = await this.serve(generation, released);
      // After a release it stays open, so that the next binding can still answer for the first
      // attempt.
      if (!released.aborted) this.readiness.resolve(lastError);
      // A server that dies soon after each start would otherwise be started for ever.
      const wasStable = performance.now() - (generation.servingSince ?? Infinity) >= maxDelayMs;
      // A generation that never served has no start time, and Infinity makes it count as unstable.
      // With the default of 30 seconds, one that served for 40 resets the count, and one that
      // served for 5 adds to it.
      failures = wasStable ? 0 : failures + 1;
      // Must be finished before the next start, and may itself set closureFailure, which the next
      // line then sees.
      await this.retire(generation);
      if (released.aborted || this.isStopped) return;
      if (!enabled || failures >= maxAttempts) return this.fail("connection", lastError);
      this.report({ state: "connecting", attempt: failures + 1, lastError });
      // With the defaults the pauses are 500 ms after the first failure, 1000 after the second,
      // and from the seventh on 30000, where 32000 is capped. The inner maximum keeps a count of 0
      // from halving the first pause.
      const delayMs = Math.min(initialDelayMs * 2 ** Math.max(failures - 1, 0), maxDelayMs);
      // Only the release rejects it, and that ends the loop.
      await delay(delayMs, undefined, { signal: released, ref: false }).catch(() => {});
    }
  }

  /** Connects, and offers the tools until the generation ends. Answers with why it did. */
  private async serve(generation: Generation, released: AbortSignal): Promise<string> {
    // Registered before connecting, so a change announced during the first sync isn't missed.
    generation.onToolsChanged(() => void this.resync(generation));
    try {
      await waitFor(this.withinBudget(generation.connect().then(() => this.tools.sync(generation))), released);
      // The generation may have ended during the sync. Its abort event would then be over, and the
      // wait below would never see it.
      generation.signal.throwIfAborted();
      generation.servingSince = performance.now();
      // Set before the report, so a listener that asks isConnected gets the right answer.
      this.current = generation;
      this.report({ state: "connected", toolCount: this.tools.size });
      this.readiness.resolve(undefined);
      await once(generation.signal, "abort", { signal: released });
      return this.site.diagnose(generation.signal.reason);
    } catch (error) {
      return this.site.diagnose(error);
    } finally {
      // On every way out, requests are refused before retire begins to close the generation.
      this.current = undefined;
    }
  }

  private async resync(generation: Generation): Promise<void> {
    try {
      await this.tools.sync(generation);
      // During start-up the generation isn't current yet, and serve makes the report itself.
      if (generation === this.current) this.report({ state: "connected", toolCount: this.tools.size });
    } catch (error) {
      if (!generation.signal.aborted) this.site.log("warn", `tool sync failed: ${this.site.diagnose(error)}`);
    }
  }

  private async retire(generation: Generation): Promise<void> {
    const closure = await generation.close();
    await this.clearTools();
    if (!isCleanClosure(closure)) this.closureFailure ??= closure;
    // During a disposal the failure is only recorded, since dispose reports the final state.
    if (!this.closureFailure || this.lifetime.signal.aborted) return;
    this.fail("unclosed-generation", this.closureFailure.cleanupError ?? "the close was not confirmed");
  }

  private async clearTools(): Promise<void> {
    try {
      await this.tools.clear();
    } catch (error) {
      const cleanupError = this.site.diagnose(error);
      // Claims a confirmed close because only the tools failed here; if the close failed earlier,
      // that record stays.
      this.closureFailure ??= { closeConfirmed: true, cleanupError };
      this.site.log("warn", `tool cleanup failed: ${cleanupError}`);
    }
  }

  private fail(reason: Extract<McpStatus, { state: "failed" }>["reason"], lastError: string): void {
    this.report({ state: "failed", reason, lastError });
    this.readiness.resolve(lastError);
  }

  private withinBudget<T>(work: Promise<T>): Promise<T> {
    // Applies to each connection attempt together with its first tool sync, and separately to
    // firstAttempt as a whole.
    const { startupTimeoutMs } = this.site.config;
    return withDeadline(work, startupTimeoutMs, `the server was not ready within ${startupTimeoutMs} ms`);
  }
}
