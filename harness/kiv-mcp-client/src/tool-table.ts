import { type Tool, ToolSchema } from "@modelcontextprotocol/sdk/types.js";
import { deepEqualJson, isRecord } from "@quorvane-ai/kiv-util-values";
import { McpLocalError } from "./errors.ts";
import type { Generation } from "./generation.ts";
import type { ServerSite } from "./server-site.ts";
import { createMcpToolDefinition, type McpToolOptions } from "./tool-definition.ts";

/** Only a server whose cursors lead in a circle gets here. */
const MAX_PAGES = 1000;

/** A server's tools as they stand in the tool registry. */
export class ToolTable {
  private readonly site: ServerSite;
  private readonly call: McpToolOptions["call"];
  private readonly registered = new Map<string, { readonly tool: Tool; readonly dispose: () => Promise<void> }>();
  private chain: Promise<unknown> = Promise.resolve();

  constructor(site: ServerSite, call: McpToolOptions["call"]) {
    this.site = site;
    this.call = call;
  }

  get size(): number {
    return this.registered.size;
  }

  /** Makes the table what the server lists now. When listing fails, it stays as it is. */
  sync(generation: Generation): Promise<void> {
    return this.inTurn(async () => {
      if (generation.signal.aborted) return;
      const { tools, complete } = await generation.listTools(MAX_PAGES);
      if (!complete) throw new McpLocalError(`the server's list of tools has more than ${MAX_PAGES} pages`);
      const listed = this.readable(tools);
      // An unchanged tool keeps its registration, or a call of the step under way would not find it.
      for (const [name, { tool, dispose }] of this.registered) {
        if (deepEqualJson(tool, listed.get(name))) continue;
        this.registered.delete(name);
        await dispose();
      }
      for (const [name, tool] of listed) if (!this.registered.has(name)) this.register(tool);
    });
  }

  /** Withdraws all tools, whatever becomes of each. Fails with the first failure. */
  clear(): Promise<void> {
    return this.inTurn(async () => {
      const disposals = Array.from(this.registered.values(), ({ dispose }) => dispose());
      this.registered.clear();
      await Promise.all(disposals);
    });
  }

  private readable(tools: readonly unknown[]): Map<string, Tool> {
    const byName = new Map<string, Tool>();
    for (const tool of tools) {
      const { data, error } = ToolSchema.safeParse(tool);
      if (!data) this.skip(isRecord(tool) ? tool.name : tool, error.issues.map(({ message }) => message).join("; "));
      else if (byName.has(data.name)) this.skip(data.name, "it is listed twice");
      else byName.set(data.name, tool as Tool);
    }
    return byName;
  }

  private register(tool: Tool): void {
    const { site, call } = this;
    const options = { serverName: site.config.serverName, tool, call, redact: (text: string) => site.redact(text) };
    try {
      const dispose = site.ctx.tools.register(createMcpToolDefinition(site.ctx, options));
      this.registered.set(tool.name, { tool, dispose });
    } catch (error) {
      this.skip(tool.name, site.diagnose(error));
    }
  }

  private skip(name: unknown, reason: string): void {
    this.site.log("warn", `tool ${JSON.stringify(name)} skipped: ${reason}`);
  }

  private inTurn(work: () => Promise<void>): Promise<void> {
    const turn = this.chain.then(work);
    // The failure is the caller's; later turns go on.
    this.chain = turn.catch(() => {});
    return turn;
  }
}
