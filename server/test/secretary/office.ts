/*
 * Sets up the office in which the secretary's tests play, with helpers that ask, propose and
 * decide over HTTP. Bo is the one who asks and proposes, and Mei is the one whose profile and
 * cards are at stake.
 */
import type { TestContext } from "node:test";
import type { ApprovalItem } from "@plenvaro/contracts";
import type { AskResult, MeetProposal } from "@plenvaro/secretary";
import { dataOf, givePosition, startTestServer, type InProcessOptions, type Person } from "@plenvaro/server/testing";

/** A time in Shanghai in the week in which the server's clock stands: Monday the 2nd, 10:00. */
export function at(day: number, time: string): string {
  // The day must be a single digit, because a 0 is put before it. With the offset of eight hours,
  // at(2, "10:30") gives 2026-03-02T02:30:00.000Z.
  return new Date(`2026-03-0${day}T${time}:00+08:00`).toISOString();
}

export function slot(day: number, from: string, to: string) {
  return { start: at(day, from), end: at(day, to) };
}

/** Mei is in customer care, and Bo is her colleague. */
export async function openOffice(t: TestContext, options?: InProcessOptions) {
  const server = await startTestServer(t, options);
  const mei = await givePosition(server, await server.addPerson({ name: "小梅" }), "customer-care");
  const bo = await server.addPerson({ name: "阿波" });
  const ofMei = `/v1/secretary/people/${mei.person_id}`;

  async function cardsOf(person: Person): Promise<ApprovalItem[]> {
    // Work that is due has to be done first, or a card could still be missing from the list.
    await server.advance(0);
    return (await dataOf(person.get<{ items: ApprovalItem[] }>("/v1/approvals?kind=claim"))).items;
  }

  return {
    server,
    mei,
    bo,
    ofMei,
    cardsOf,
    ask: (question: string) => dataOf(bo.post<AskResult>(`${ofMei}/ask`, { question })),
    meet: (...candidates: object[]) =>
      dataOf(bo.post<MeetProposal>(`${ofMei}/meet`, { title: "对一下排期", candidates })),
    disclose: (disclosure: object) => dataOf(mei.patch("/v1/secretary/profile", { disclosure })),

    /** The person's first card. */
    decide: async (person: Person, decision: object): Promise<void> => {
      const [card] = await cardsOf(person);
      // The token is taken from the delivery addressed to this person.
      const decision_token = card?.deliveries.find(({ to }) => to === person.person_id)?.decision_token;
      await dataOf(person.post(`/v1/approvals/${card?.id}/decide`, { decision_token, ...decision }));
      // The effects of the decision have happened by the time the caller goes on.
      await server.advance(0);
    },
  };
}
