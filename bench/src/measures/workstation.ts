/*
 * Holds two races for the routes of a position. The first sets the `cards` route against reading
 * the queue in process on the same server. The second asks for the `summary` on two servers that
 * differ only in ended cards. `serverWith` builds the servers, and `ask` sends each timed request.
 */
import type { ApprovalItem } from "@plenvaro/contracts";
import { cards } from "@plenvaro/server";
import { dataOf, sample, startTestServer, type InProcessServer, type Scope } from "@plenvaro/server/testing";
import type { Measure } from "../measure.ts";
import { scoped } from "../scoped.ts";

const LIVE_CARDS = 500;
const SUMMARIES = 10;
const EARLIER = "2025-11-03T02:00:00.000Z";

/** Half of the live cards are drafts, and half are changes. */
async function serverWith(scope: Scope, liveCards: number, endedCards = 0): Promise<InProcessServer> {
  const server = await startTestServer(scope, { features: [sample] });
  const { owner, inside } = server;
  // An even `n` posts a draft and an odd one a change, so 500 cards are 250 of each. At least one
  // live card is needed, since the first is the draft that the ended cards are copied from.
  for (let n = 0; n < liveCards; n += 1) await dataOf(owner.post(n % 2 ? "/v1/sample/changes" : "/v1/sample/drafts"));
  const { txn } = inside.shared(cards);
  const [card] = txn.runtime.store.listApprovals({ kind: "outbound_draft" });
  if (!card) throw new Error("No card was made.");
  // Ended cards are copies of a live draft with another state and earlier times. They are written
  // straight into the store, which spares 20,000 requests.
  const ended: ApprovalItem = { ...card, state: "applied", created_at: EARLIER, updated_at: EARLIER };
  txn.runtime.tx(() => {
    for (let n = 0; n < endedCards; n += 1) txn.runtime.store.putApproval({ ...ended, id: `apr_${n}` });
  });
  return server;
}

/** The answer is read to its end, but parsing it is the client's work. */
async function ask({ owner }: InProcessServer, what: string): Promise<void> {
  const response = await owner.fetch(`/v1/positions/${owner.assignment_id}/${what}`);
  await response.arrayBuffer();
  if (!response.ok) throw new Error(`The route answered ${response.status}.`);
}

async function summarizeOften(server: InProcessServer): Promise<void> {
  // Asks ten times in a row, each time after the former answer has been read.
  for (let n = 0; n < SUMMARIES; n += 1) await ask(server, "summary");
}

export const measures: Measure[] = [
  {
    name: "the queue route with 500 live cards, against reading and opening them",
    limit: 3,
    prepare: scoped(async (scope) => {
      const server = await serverWith(scope, LIVE_CARDS);
      const { workspace_id, person_id, assignment_id } = server.owner;
      // Checks once before the race that the route counts all 500 cards, because `ask` drops the
      // body and wouldn't notice a shorter queue.
      const { counts } = await dataOf(
        server.owner.get<{ counts: { total: number } }>(`/v1/positions/${assignment_id}/cards`),
      );
      if (counts.total !== LIVE_CARDS) throw new Error("The queue is not full.");
      const { txn } = server.inside.shared(cards);
      return { floor: () => txn.approvals.queue({ workspace_id, person_id }), work: () => ask(server, "cards") };
    }),
  },
  {
    name: "a position's summary with 20,000 ended cards of earlier months, against none",
    limit: 2,
    prepare: scoped(async (scope) => {
      // Both servers have 20 live cards, ten drafts and ten changes, so the 20,000 ended ones are
      // the whole difference.
      const young = await serverWith(scope, 20);
      const old = await serverWith(scope, 20, 20_000);
      return { floor: () => summarizeOften(young), work: () => summarizeOften(old) };
    }),
  },
];
