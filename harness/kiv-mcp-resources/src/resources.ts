/*
 * Keeps the connected servers' resource access by scope and routes the resource tools' requests to
 * it. Servers are registered in layers; a request is resolved through the layers that the calling
 * agent sees, and the same lookup decides whether that agent is offered the tools at all.
 */
import { HarnessError } from "@quorvane-ai/kiv-error";
import { NamedEntries, type ScopeKey, ScopedLayers } from "@quorvane-ai/kiv-scope";
import type { ToolExecution } from "@quorvane-ai/kiv-tools";
import type { JsonObject } from "@quorvane-ai/kiv-util-values";
import { type Context, Service } from "@quorvane-ai/trellon";
import { registerResourceTools } from "./tools.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    mcpResources: McpResources;
  }
}

export type ResourceRequest =
  | { readonly method: "resources/list" | "resources/templates/list"; readonly cursor?: string }
  | { readonly method: "resources/read"; readonly uri: string };

/**
 * The flag is read at each check of the tools' condition, so an implementation must keep it
 * current.
 */
export interface ResourceAccess {
  readonly isConnected: boolean;
  requestResource(request: ResourceRequest, execution: ToolExecution): Promise<JsonObject>;
}

/** The resources of MCP servers. An agent has the tools for them while one of its servers is connected. */
export class McpResources extends Service {
  static readonly inject = ["tools"];

  /**
   * A name must be unique within its layer only. The same name in another layer is allowed and is
   * settled in serversOf.
   */
  private readonly layers = new ScopedLayers(
    () => new NamedEntries<ResourceAccess>((name) => new Error(`MCP server "${name}" is already registered`)),
  );

  constructor(ctx: Context) {
    super(ctx, "mcpResources");
    registerResourceTools(ctx, (server, request, execution) => this.request(server, request, execution), {
      when: (agent) =>
        this.serversOf(agent)
          .values()
          .some(({ isConnected }) => isConnected),
    });
  }

  /** Files a server for the calling context's scope, for as long as its plugin lives. */
  register(server: string, access: ResourceAccess): () => Promise<void> {
    return this.layers.effect(this.ctx, (layer) => layer.insert(server, access), { label: "mcpResources.register()" });
  }

  private request(server: string, request: ResourceRequest, execution: ToolExecution): Promise<JsonObject> {
    const servers = this.serversOf(execution.agent);
    const access = servers.get(server);
    // A disconnected server is still asked, so its own access must deal with that state.
    if (access) return access.requestResource(request, execution);
    const known = [...servers.keys()].join(", ");
    throw new HarnessError(`MCP server "${server}" is unknown; there are: ${known}`, "MCP_SERVER_NOT_FOUND");
  }

  private serversOf(scope: ScopeKey | undefined): Map<string, ResourceAccess> {
    // A later pair replaces an earlier one in the Map, so the narrower scope wins: with "docs" in
    // the global layer and in the agent's own, the agent gets its own.
    const widestFirst = [this.layers.global, ...this.layers.chainLayers(scope).toReversed()];
    return new Map(widestFirst.flatMap((layer) => layer.values().map(({ name, value }) => [name, value] as const)));
  }
}
