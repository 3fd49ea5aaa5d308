/*
 * Builds a fetch whose connections all go through the public-host connector; the first call loads
 * undici and creates one agent, which later calls share and close destroys.
 */
import type { PublicHostOptions } from "@plenvaro/core";
import { createPublicConnector } from "@plenvaro/core/addresses";
import type { Agent } from "undici";
import type { PageFetch } from "./fetch-page.ts";

/** A fetch that connects to public hosts only. Whoever made it closes it. */
export function createPublicFetch(options?: PublicHostOptions): { fetch: PageFetch; close: () => Promise<void> } {
  let dispatcher: Agent | undefined;
  return {
    async fetch(url, request) {
      const undici = await import("undici");
      // Nothing is awaited between the test and the assignment, so parallel first calls still
      // share one agent.
      dispatcher ??= new undici.Agent({ connect: createPublicConnector(options) });
      return undici.fetch(url, { ...request, dispatcher });
    },
    // Before the first fetch there is no agent, and closing does nothing.
    close: async () => dispatcher?.destroy(),
  };
}
