/*
 * Builds cards and staged changes with workable defaults for the card tests, and reads and decides
 * them over HTTP as a person would. Cards are proposed directly on the brand's bus, while
 * decisions go through the API with a token that is read just before.
 */
import { randomUUID } from "node:crypto";
import type { CardView, Page } from "@plenvaro/api";
import type { ApprovalInput, ChangeInput, JsonValue } from "@plenvaro/contracts";
import { mandateHash } from "@plenvaro/txn";
import { dataOf, until, type Answer, type Client, type InProcessServer, type Person } from "../../src/testing/index.ts";

/**
 * How far tests advance the clock after an approval to get past its undo window.
 */
export const WINDOW_MS = 120_000;
export const HOUR_MS = 3_600_000;
export const DAY_MS = 24 * HOUR_MS;

/**
 * The hash of the same empty mandate that changeFor gives a change, so it stands for a mandate
 * that hasn't moved since staging. The two have to be altered together.
 */
export const UNCHANGED = { mandate_hash: mandateHash({ caps: {} }) };

type Draft = Omit<ApprovalInput, "workspace_id">;
type Change = Omit<ChangeInput, "workspace_id">;

/**
 * The rest is laid over the defaults at the top level only: passing routing replaces the whole of
 * it, recipients included. The random thread id keeps two drafts from sharing a subject.
 */
export function draftFor(people: Pick<Person, "person_id">[], payload: JsonValue, rest: Partial<Draft> = {}): Draft {
  return {
    kind: "outbound_draft",
    title: "An answer",
    summary: "An answer to a customer",
    payload,
    proposer: { kind: "agent", id: "test" },
    subject: { object: { type: "thread", id: randomUUID() } },
    evidence: { source_events: [], provenance: { seen: [] } },
    routing: {
      recipients: people.map(({ person_id }) => ({ person: person_id, via: "role_holder" })),
      rule: "role_holder",
      escalation: { after_hours: 24, business_hours: false, chain: ["owner"], escalated_at: [] },
      separation_of_duties: false,
    },
    priority: "queue",
    ...rest,
  };
}

/**
 * Borrows title, proposer and routing from a draft, so the approval of a change goes to the same
 * people as a plain card would.
 */
export function changeFor(people: Person[], kind: string, rest: Partial<Change> = {}): Change {
  const { title, summary, proposer, routing } = draftFor(people, {});
  return {
    kind,
    target: { type: "variant", id: randomUUID() },
    before: {},
    after: {},
    created_by: proposer,
    mandate: { caps: {} },
    level: "L1",
    provenance: { seen: [] },
    approval: { title, summary, proposer, recipients: routing.recipients, rule: routing.rule },
    ...rest,
  };
}

/** The cards of a person's brand, as a feature has them. */
export function cardsOf(server: InProcessServer, { workspace_id } = server.owner) {
  return server.inside.brands.forWorkspace(workspace_id).cards;
}

/**
 * A refused change throws its message, so a test stops here instead of going on without ids.
 */
export async function stage(server: InProcessServer, change: Change) {
  const staged = await cardsOf(server).stage(change);
  if (!staged.ok) throw new Error(staged.message);
  return { card: staged.approval.id, change: staged.change.id };
}

export function cardAt(viewer: Client, id: string): Promise<CardView> {
  return dataOf(viewer.get<CardView>(`/v1/approvals/${id}`));
}

/**
 * Fetches the card first, as the token must fit its present state. The input comes last and may
 * override the action or even the token. The answer is returned unopened, so refusals can be
 * examined; use dataOf when success is expected.
 */
export async function decide(person: Client, id: string, input: object = {}): Promise<Answer<CardView>> {
  const { decision_token } = await cardAt(person, id);
  return person.post(`/v1/approvals/${id}/decide`, { action: "approve", decision_token, ...input });
}

/** The ids of a whole list, page after page. */
export async function idsAt(viewer: Client, path: string): Promise<string[]> {
  const ids: string[] = [];
  let cursor: string | undefined = "";
  // The empty cursor asks for the first page, and only a missing next_cursor ends the loop.
  while (cursor !== undefined) {
    const page: Page<{ id: string }> = await dataOf(
      viewer.get<Page<{ id: string }>>(`${path}${path.includes("?") ? "&" : "?"}cursor=${cursor}`),
    );
    ids.push(...page.items.map(({ id }) => id));
    cursor = page.next_cursor;
  }
  return ids;
}

/** The card once it has been carried out, or has failed to be. */
export function ended(viewer: Client, id: string): Promise<CardView> {
  return until(async () => {
    const card = await cardAt(viewer, id);
    // A card that is rejected or still pending never satisfies this, so approve it and let its
    // window pass first.
    return (card.state === "applied" || card.state === "apply_failed") && card;
  });
}
