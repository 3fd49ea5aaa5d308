/*
 * Lets the autonomy tests reach a person's brand, answer a card as its recipient would, and see
 * which promotion questions are still open. It works directly on the server inside the test's own
 * process.
 */
import assert from "node:assert/strict";
import type { ApprovalItem, DecisionInput } from "@plenvaro/contracts";
import type { Brand } from "../../src/assembly/brand.ts";
import type { Caller, InProcessServer } from "../../src/testing/index.ts";

export function brandOf(server: InProcessServer, { workspace_id }: Caller): Brand {
  return server.inside.brands.forWorkspace(workspace_id);
}

/** As the card's first recipient, a second later. Settles when the listeners have heard of it. */
export async function decide(
  server: InProcessServer,
  { id, workspace_id }: ApprovalItem,
  input: Partial<DecisionInput> = {},
): Promise<void> {
  await server.advance(1_000);
  const { cards } = server.inside.brands.forWorkspace(workspace_id);
  // The decision carries the token of a delivery that went out. The newest sent one is taken, and
  // a card without any fails the test.
  const { to, decision_token } =
    cards.require(id).deliveries.findLast(({ status }) => status === "sent") ?? assert.fail();
  await cards.decide(id, to, { action: "approve", via: "workstation", decision_token, ...input });
  await server.advance(1_000);
}

export function questionsOf(brand: Brand): ApprovalItem[] {
  return brand.cards.list({ kind: "autonomy_promotion", state: ["pending"] });
}
