/*
 * Builds a new catalogue entry from a base and the listing's facts, without changing the base. A
 * fact that the listing leaves out keeps the base's value, but the input modalities are replaced
 * in every case.
 */
import type { CatalogueModel } from "./catalogue.ts";
import type { ListingEntry } from "./listing.ts";
import type { ModelFacts } from "./listing-capabilities.ts";

/** A catalogue entry with what the provider's listing says laid over it. */
export function listed(
  base: CatalogueModel,
  entry: Pick<ListingEntry, "name">,
  facts: ModelFacts,
  routeMaxTokens: number,
): CatalogueModel {
  // Both modes are taken out of `rest` so that a listed "leading-only" can remove the base's mode.
  // Left in, the spread below would bring it back.
  const { systemPromptUpdate, toolUpdate, ...rest } = base;
  const { contextWindow, maxOutputTokens, inputModalities } = facts;
  const systemMode = facts.systemPromptUpdate ?? systemPromptUpdate;
  const toolMode = facts.toolUpdate ?? toolUpdate;
  return {
    ...rest,
    ...(entry.name !== undefined && { name: entry.name }),
    ...(contextWindow !== undefined && { contextWindow }),
    ...(maxOutputTokens !== undefined && { maxTokens: Math.min(routeMaxTokens, maxOutputTokens) }),
    ...(systemMode === "in-history" && { systemPromptUpdate: systemMode }),
    ...(toolMode !== undefined && toolMode !== "leading-only" && { toolUpdate: toolMode }),
    inputModalities: [...inputModalities],
  };
}
