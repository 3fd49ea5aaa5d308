/*
 * Sets up the company that the tests around it share, with three people in peers mode, and gives
 * them shortcuts for changing the mode, deciding a card and reading roles or events. Some
 * shortcuts go over HTTP as a person, others look directly into the running server.
 */
import type { TestContext } from "node:test";
import type { CardView, CompanyModeSetup, Page } from "@plenvaro/api";
import type { Feature } from "../../src/assembly/feature.ts";
import { dataOf, sample, startTestServer, type Person } from "../../src/testing/index.ts";
import { decide } from "../cards/card-kit.ts";

/** An owner and two colleagues, who are peers. */
export async function startPeers(t: TestContext, features: Feature[] = []) {
  const server = await startTestServer(t, { features: [sample, ...features] });
  const { owner } = server;
  const org_id = server.inside.identity.requireWorkspace(owner.workspace_id).org_id ?? "";
  // Writes the mode directly, not through the route that setMode calls, so the company is among
  // peers before Ada and Bo join.
  server.inside.identity.updateOrganization(org_id, { mode: "peers" });
  // Looked up on each call instead of being kept, so it also fits a server that was restarted in
  // the meantime.
  const brand = () => server.inside.brands.forWorkspace(owner.workspace_id);
  const path = `/v1/organizations/${org_id}`;
  return {
    server,
    owner,
    org_id,
    path,
    brand,
    ada: await server.addPerson({ name: "Ada" }),
    bo: await server.addPerson({ name: "Bo" }),
    // Hands back the raw response, so a test can expect either success or a refusal.
    setMode: (mode: string, by: Person = owner) => by.put<CompanyModeSetup>(`${path}/mode`, { mode }),
    logged: (...types: string[]) =>
      brand()
        .events.read({ types })
        .map(({ payload }) => payload),
    rolesOf: ({ person_id }: Person, workspace_id = owner.workspace_id) =>
      server.inside.roles.assignments.listByPerson(person_id, { workspace_id }).map(({ role_id }) => role_id),
    /** Settles when the decision has taken effect. */
    answer: async (person: Person, card_id: string, input: object = {}): Promise<void> => {
      await dataOf(decide(person, card_id, input));
      // Moves the clock by nothing. The call is there to let work set off by the decision finish.
      await server.advance(0);
    },
  };
}

/**
 * Reads a single page of the person's approvals and filters it by kind.
 */
export async function waitingFor(person: Person, kind: string): Promise<CardView[]> {
  const { items } = await dataOf(person.get<Page<CardView>>("/v1/approvals"));
  return items.filter((card) => card.kind === kind);
}
