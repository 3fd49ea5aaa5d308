/*
 * Sets up a desk for the workstation tests and shortens the requests to it. startDesk starts a
 * server with a test shop and stub executors, gives one person the support position, and returns
 * functions that propose cards in that position's name. The helpers below it build their paths
 * from a person's assignment, so the same call reads whichever desk belongs to the person passed
 * in.
 */
import type { CardQueue } from "@plenvaro/api";
import type { ApprovalInput, ChangeInput, JsonValue } from "@plenvaro/contracts";
import { defineFeature, type Feature } from "../../src/assembly/feature.ts";
import { dataOf, givePosition, startTestServer, type Person, type Scope } from "../../src/testing/index.ts";
import { cardsOf, changeFor, draftFor, stage, UNCHANGED } from "../cards/card-kit.ts";
import { RISING_SALES, shopWith } from "./test-shop.ts";

/**
 * Reports ok without doing anything, so that an approved card can run its course and no shop is
 * changed.
 */
export const executor = {
  spec: { id: "test", readback: "verified" },
  currentOf: () => UNCHANGED,
  apply: async () => ({ status: "ok" }) as const,
} as const;

const executors = defineFeature({ name: "test-executors", executors: { refund: executor, tag_change: executor } });

/** A server with a connected shop, and somebody who holds its support position. */
export async function startDesk(scope: Scope, features: Feature[] = []) {
  const shop = shopWith(RISING_SALES);
  const server = await startTestServer(scope, { features: [shop.feature, executors, ...features] });
  const support = await givePosition(server, await server.addPerson({ name: "Kim" }), "customer-care");
  // The assignment id ties a proposal to this one holder, which lets a test tell their records
  // from those of a colleague in the same role.
  const proposer = { kind: "agent", id: "test", assignment_id: support.assignment_id } as const;
  return {
    server,
    support,
    asked: shop.asked,
    /** Proposed by the support position to its holder. */
    propose: (rest: Partial<ApprovalInput> = {}, payload: JsonValue = { body: { text: "Hello" } }) =>
      cardsOf(server).propose(draftFor([support], payload, { proposer, role_id: "dtc.support", ...rest })),
    // `to` only decides who receives the card; the proposer remains the support position. Gives
    // the id of the staged card.
    change: async (kind: string, rest: Partial<ChangeInput> = {}, to = support): Promise<string> => {
      const change = changeFor([to], kind, { role_id: "dtc.support", ...rest });
      // The proposer is put in last, over whatever the approval already holds, while its other
      // fields are kept.
      return (await stage(server, { ...change, approval: { ...change.approval, proposer } })).card;
    },
  };
}

export function deskPath(person: Person, rest: string): string {
  return `/v1/positions/${person.assignment_id}/${rest}`;
}

/**
 * For requests that should succeed. A test that expects a refusal sends its own request with
 * deskPath and looks at the answer.
 */
export function atDesk<Data>(person: Person, rest: string): Promise<Data> {
  return dataOf(person.get<Data>(deskPath(person, rest)));
}

/**
 * `query` is appended as it is, so it has to bring its own question mark.
 */
export function queueOf(person: Person, query = ""): Promise<CardQueue> {
  return atDesk(person, `cards${query}`);
}

export function idsOf(cards: readonly { id: string }[]): string[] {
  return cards.map(({ id }) => id);
}
