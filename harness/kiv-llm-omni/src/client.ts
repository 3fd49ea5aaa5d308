import { createLazyRequire } from "@quorvane-ai/kiv-lazy-require";
import type * as Client from "@quorvane-ai/kiv-llm-client";
import type * as Catalog from "@quorvane-ai/kiv-llm-client/catalog";

// This plugin is mounted in every run, and most runs use no other provider. They load neither of the two.
export const client = createLazyRequire<typeof Client>("@quorvane-ai/kiv-llm-client", import.meta.url);
export const catalog = createLazyRequire<typeof Catalog>("@quorvane-ai/kiv-llm-client/catalog", import.meta.url);

/** The wire protocols that this build serves. */
export function supportedProtocols(): readonly Client.ProtocolId[] {
  return catalog().PROTOCOL_IDS;
}
