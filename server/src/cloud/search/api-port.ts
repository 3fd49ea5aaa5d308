/*
 * Puts the search data service behind the API's port. Each call finds the service by the actor's
 * workspace, runs one method on it and turns a search error into an API error on the way out.
 */
import type { SearchDataPort } from "@plenvaro/api/routes/cloud/search";
import type { SearchDataService } from "./search-data.ts";
import { searchDataApiError } from "./search-data-error.ts";

/** The search data of each caller's brand. */
export function searchDataApiPort(of: (workspace_id: string) => Promise<SearchDataService>): SearchDataPort {
  const inBrand = async <Value>(
    { workspace_id }: { workspace_id: string },
    work: (service: SearchDataService) => Value | Promise<Value>,
  ): Promise<Value> => {
    // This stands before the `try`, so a failure to open the service isn't translated.
    const service = await of(workspace_id);
    try {
      // With a bare `return work(service)`, a rejected promise would leave without passing the
      // `catch`.
      return await work(service);
    } catch (error) {
      throw searchDataApiError(error);
    }
  };
  return {
    settings: (actor) => inBrand(actor, (service) => service.settings()),
    setChoice: (actor, choice) => inBrand(actor, (service) => service.setChoice(choice)),
    setByo: (actor, input) => inBrand(actor, (service) => service.setByo(input)),
    clearByo: (actor) => inBrand(actor, (service) => service.clearByo()),
    testByo: (actor, input) => inBrand(actor, (service) => service.testByo(input)),
    serp: (actor, query) => inBrand(actor, (service) => service.serp(query, actor)),
    aiAnswers: (actor, probe) =>
      inBrand(actor, async (service) => ({ results: await service.aiAnswers(probe, actor) })),
  };
}
