import { SessionId } from "@quorvane-ai/kiv-brand";
import type { Context } from "@quorvane-ai/trellon";
import type { Session } from "./session.ts";

/** What the registry of remote types offers here. Its package is above this one. */
interface RemoteTypeRegistry {
  readonly lookups: {
    register(
      name: string,
      declaration: {
        readonly parameter: string;
        readonly wire: string;
        readonly resource: string;
        readonly hostTypeSymbol: string;
        readonly wireTypeSymbol: string;
        resolve(id: string): Session | undefined;
      },
    ): (() => unknown) | undefined;
  };
}

/** Lets remote methods take a live session where their callers send its id. */
export function registerSessionLookup(ctx: Context, get: (id: SessionId) => Session | undefined): void {
  ctx.inject(["rendix"], (remote) => {
    const registry = (remote as unknown as { readonly rendix: RemoteTypeRegistry }).rendix;
    return registry.lookups.register("session", {
      parameter: "session",
      wire: "sessionId",
      resource: "session",
      hostTypeSymbol: "@quorvane-ai/kiv-session#Session",
      wireTypeSymbol: "@quorvane-ai/kiv-session/types#SessionId",
      resolve: (id) => get(SessionId(id)),
    });
  });
}
