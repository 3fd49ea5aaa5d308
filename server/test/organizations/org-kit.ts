/*
 * Starts a server with the sample feature for the org tests and bundles their shortcuts for
 * granting as the owner, reading logged payloads and reaching the brand's org port.
 */
import type { TestContext } from "node:test";
import type { AssignmentView } from "@plenvaro/api";
import { organizations } from "../../src/organizations/feature.ts";
import { dataOf, sample, startTestServer, type Answer, type Person } from "../../src/testing/index.ts";

export async function startOrg(t: TestContext) {
  const server = await startTestServer(t, { features: [sample] });
  const { owner } = server;
  // Looked up at each call, so a test that restarts its server does not go on with a brand object
  // from before.
  const brand = () => server.inside.brands.forWorkspace(owner.workspace_id);
  return {
    server,
    owner,
    brand,
    org: () => brand().use(organizations),
    assign: ({ person_id }: Person, what: object) =>
      dataOf(owner.post<[AssignmentView, ...AssignmentView[]]>("/v1/org/assignments", { person_id, ...what })),
    logged: (...types: string[]) =>
      brand()
        .events.read({ types })
        .map(({ payload }) => payload),
  };
}

/**
 * A request that succeeds gives [undefined, undefined], so comparing with a code and message also
 * proves the refusal.
 */
export async function refusalOf(request: Promise<Answer<unknown>>): Promise<[string?, string?]> {
  const { error } = await request;
  return [error?.code, error?.message];
}
