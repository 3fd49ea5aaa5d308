/*
 * Helpers for tests that run a server in process and deal with its company, invitations and
 * approval cards. Some reach straight into the server's stores through `inside`, the others send
 * requests as a given client. The token from `invite` goes to `accept`, which gives a signed-in
 * browser. `queueOf` reads the cards waiting for a person, and `decideCard` builds on it to answer
 * one.
 */
import assert from "node:assert/strict";
import type { AcceptedView, CardView } from "@plenvaro/api";
import type { Recipient } from "@plenvaro/contracts";
import { ownersCard } from "../../src/organizations/org-cards.ts";
import { cookieOf, dataOf, type Answer, type Client, type InProcessServer } from "../../src/testing/index.ts";

export const brandOf = ({ inside, owner }: InProcessServer, workspace_id = owner.workspace_id) =>
  inside.brands.forWorkspace(workspace_id);

export function companyOf({ inside, owner }: InProcessServer) {
  return inside.identity.requireOrganization(inside.identity.requireWorkspace(owner.workspace_id).org_id ?? "");
}

/**
 * Writes to the identity store and not through a route, so no client with the right to do it is
 * needed.
 */
export function setMode(server: InProcessServer, mode: string): void {
  server.inside.identity.updateOrganization(companyOf(server).id, { mode });
}

export function eventsOf(server: InProcessServer, type: string) {
  return brandOf(server).events.read({ types: [type] });
}

/**
 * A request that succeeded has no error, so the first assertion fails with "it was not refused"; a
 * refusal with the wrong code shows the server's message instead. The wording is compared only if
 * `message` is given.
 */
export async function assertRefused(request: Promise<Answer<unknown>>, code: string, message?: string): Promise<void> {
  const { error } = await request;
  assert.equal(error?.code, code, error?.message ?? "it was not refused");
  if (message !== undefined) assert.equal(error.message, message);
}

/** Gives the invitation's id and the token of its link. */
export async function invite(inviter: Client, input: object): Promise<{ id: string; token: string }> {
  const { id, link } = await dataOf(inviter.post<{ id: string; link: string }>("/v1/org/invitations", input));
  // A link with the path /invite/abc gives abc; the host and any query are left out.
  return { id, token: new URL(link).pathname.replace("/invite/", "") };
}

/** Gives what the invitation granted, and the browser that it signed in. */
export async function accept(server: InProcessServer, token: string): Promise<AcceptedView & { browser: Client }> {
  const answer = await server.stranger.post<AcceptedView>("/v1/invitations/accept", { token });
  assert.equal(answer.status, 200, answer.error?.message);
  return { ...answer.data, browser: server.stranger.with({ cookie: cookieOf(answer) }) };
}

export async function queueOf(person: Client): Promise<CardView[]> {
  return (await dataOf(person.get<{ items: CardView[] }>("/v1/approvals"))).items;
}

/** Decides the one card in the person's queue, and lets the listeners hear of it. */
export async function decideCard(server: InProcessServer, person: Client, decision: object): Promise<void> {
  const [card, ...others] = await queueOf(person);
  // An empty queue or a second card fails the test here, so it can't go on with a card it didn't
  // mean.
  assert.ok(card && others.length === 0);
  // `decision` is spread last, so a test can replace the token with one of its own.
  await dataOf(person.post(`/v1/approvals/${card.id}/decide`, { decision_token: card.decision_token, ...decision }));
  await server.advance(0);
}

/** Rejects the one card in the owner's queue, takes that back, and approves it. */
export async function approveAfterAll(server: InProcessServer): Promise<void> {
  // The id is read while the card is still in the queue, since it is needed to reopen the card
  // after the rejection. The second decision reads the queue anew and so uses the token the card
  // has by then.
  const [card] = await queueOf(server.owner);
  await decideCard(server, server.owner, { action: "reject" });
  await brandOf(server).cards.reopen(card?.id ?? "", server.owner.person_id, { reason: "A slip" });
  await decideCard(server, server.owner, { action: "approve" });
}

/**
 * The recipient's `via` is also the subject's id, so cards raised for recipients with different
 * ones have different subjects.
 */
export function raiseCard(server: InProcessServer, recipient: Recipient, workspace_id?: string) {
  return brandOf(server, workspace_id).cards.propose({
    ...ownersCard([recipient]),
    kind: "system_alert",
    title: "Look at this",
    summary: "",
    payload: {},
    proposer: { kind: "system", id: "test" },
    subject: { object: { type: "test", id: recipient.via } },
  });
}
