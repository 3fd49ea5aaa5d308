import { APP_IDENTITY } from "./app-identity.ts";
import type { CatalogueModel } from "./catalogue.ts";
import { gateOf, type GateRefusal } from "./client-gate.ts";
import { listed } from "./listed-model.ts";
import type { ModelListing } from "./listing.ts";

/** What a provider's listing means for this harness. */
export interface ListedCatalogue {
  /** The models that it may use. */
  readonly models: readonly CatalogueModel[];
  /** The others, with the reason. */
  readonly refusals: ReadonlyMap<string, GateRefusal>;
}

/** `known` are the models that the harness has entries of its own for. */
export function listedCatalogue(
  listing: ModelListing,
  known: readonly CatalogueModel[],
  routeMaxTokens: number,
): ListedCatalogue {
  const models: CatalogueModel[] = [];
  const refusals = new Map<string, GateRefusal>();
  for (const entry of listing.entries) {
    const base = known.find((model) => model.id === entry.id);
    const refusal = gateOf(entry, base !== undefined, APP_IDENTITY.version, []);
    if (refusal === undefined && entry.capabilities.usable) {
      const start = base ?? { id: entry.id, inputModalities: ["text"] };
      models.push(listed(start, entry, entry.capabilities.facts, routeMaxTokens));
    } else {
      refusals.set(entry.id, refusal ?? { kind: "unsupported" });
    }
  }
  return { models, refusals };
}

/** What the provider should mend in its listing. */
export function listingProblems({ entries }: ModelListing): string[] {
  const problems: string[] = [];
  for (const entry of entries) {
    gateOf(entry, true, APP_IDENTITY.version, problems);
    if (entry.badge?.valid === false) problems.push(`model "${entry.id}" has no usable badge: ${entry.badge.reason}`);
  }
  return problems;
}
