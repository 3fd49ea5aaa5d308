/*
 * Checks that two card lists don't slow down as ended cards pile up. Two servers with equally many
 * open cards, but 200 and 20,000 ended ones, answer the same path, and their times are compared.
 */
import type { ApprovalItem } from "@plenvaro/contracts";
import { cards } from "@plenvaro/server";
import { dataOf, sample, startTestServer } from "@plenvaro/server/testing";
import type { Measure } from "../measure.ts";

const OPEN_CARDS = 20;
const REQUESTS = 100;

/** A started server whose owner has a few open cards and so many ended ones. */
async function asking(path: string, endedCards: number) {
  const endings: (() => unknown)[] = [];
  const server = await startTestServer({ after: (end) => void endings.push(end) }, { features: [sample] });
  const propose = () => dataOf(server.owner.post<ApprovalItem>("/v1/sample/drafts"));
  const card = await propose();
  // Counts from 1 because the card proposed above is the first of the 20.
  for (let count = 1; count < OPEN_CARDS; count += 1) await propose();
  const { store } = server.inside.shared(cards).txn.runtime;
  // Ended cards are copies of a real one with their own id and state, written straight to the
  // store in one transaction. Proposing 20,000 over HTTP would take far longer.
  store.transaction(() => {
    for (let count = 0; count < endedCards; count += 1)
      store.putApproval({ ...card, id: `apr_${count}`, state: "applied" });
  });
  return {
    async run() {
      // One request after another, so that the sum of single answers is timed.
      for (let count = 0; count < REQUESTS; count += 1) await dataOf(server.owner.get(path));
    },
    async close() {
      for (const end of endings) await end();
    },
  };
}

function growing(name: string, path: string): Measure {
  return {
    name: `${name}, with 20,000 ended cards against 200`,
    limit: 2,
    async prepare() {
      const [few, many] = [await asking(path, 200), await asking(path, 20_000)];
      return { floor: () => few.run(), work: () => many.run(), end: () => Promise.all([few.close(), many.close()]) };
    },
  };
}

export const measures: Measure[] = [
  growing("the card queue", "/v1/approvals"),
  growing("the first page of past cards", "/v1/approvals/past"),
];
