import { SessionId } from "@quorvane-ai/kiv-brand";
import type { Context } from "@quorvane-ai/trellon";
import type { Agent } from "./agent.ts";

interface Declaration<Value> {
  readonly wire: string;
  readonly wireTypeSymbol: string;
  readonly resource: string;
  resolve(id: string): Value | undefined;
}

/** What the registry of remote types offers here. Its package is above this one. */
interface RemoteTypeRegistry {
  readonly lookups: {
    register(
      name: string,
      declaration: Declaration<Agent> & { readonly parameter: string; readonly hostTypeSymbol: string },
    ): (() => unknown) | undefined;
  };
  readonly contexts: { registerHost(name: string, declaration: Declaration<Context>): (() => unknown) | undefined };
}

/** Lets remote methods take a live agent, or run in its context, where their callers send the id of its session. */
export function registerAgentLookups(ctx: Context, get: (id: SessionId) => Agent | undefined): void {
  ctx.inject(["rendix"], function* (remote) {
    const registry = (remote as unknown as { readonly rendix: RemoteTypeRegistry }).rendix;
    const wire = {
      wire: "agentId",
      wireTypeSymbol: "@quorvane-ai/kiv-session/types#SessionId",
      resource: "session",
    };
    yield registry.lookups.register("agent", {
      ...wire,
      parameter: "agent",
      hostTypeSymbol: "@quorvane-ai/kiv-agent#Agent",
      resolve: (id) => get(SessionId(id)),
    });
    yield registry.contexts.registerHost("agent", { ...wire, resolve: (id) => get(SessionId(id))?.ctx });
  });
}
