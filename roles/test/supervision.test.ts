/*
 * Checks who receives a card that needs a superior, and who gets it back when it is downgraded.
 * Both functions take their view of positions, members and people as callbacks, so plain values
 * stand in for the stores.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Proposer } from "@plenvaro/contracts";
import { createScopeManagerRouter, returnOnDowngrade } from "../src/index.ts";

/**
 * In company mode the supervisor gets the card, and each reason to pass one over leads to the
 * owner: none set, the proposer themselves, or no longer a member. In `peers` mode it stays with
 * the proposer, without a reason.
 */
const ROUTES: [supervisor: string | undefined, role_id: string, mode: string, person: string, reason: string][] = [
  ["sue", "dtc.support", "company", "sue", "转给了「客服」岗位的上级SUE"],
  ["sue", "dtc.support-custom", "company", "sue", "转给了「客服」岗位的上级SUE"],
  ["sue", "pr.press", "company", "bo", "这条职责不在任何岗位里，没有上级，转给了老板BO"],
  [undefined, "dtc.support", "company", "bo", "「客服」岗位没设上级，转给了老板BO"],
  ["ann", "dtc.support", "company", "bo", "「客服」岗位的上级就是提的人自己，转给了老板BO"],
  ["gone", "dtc.support", "company", "bo", "「客服」岗位的上级已经不在工作区，转给了老板BO"],
  ["sue", "dtc.support", "peers", "ann", ""],
];

for (const [supervisor_person_id, role_id, mode, person, reason] of ROUTES) {
  test(`a card of ${role_id} under ${supervisor_person_id} in ${mode} goes to ${person}`, async () => {
    const route = createScopeManagerRouter({
      mode: () => mode,
      // Comes first but doesn't hold the role as default, so the position after it must win.
      positions: () => [
        { id: "a", name: { zh: "别的" }, roles: [{ role: "dtc.support" }] },
        { id: "b", name: { zh: "客服" }, roles: [{ role: "dtc.support", default: true }], supervisor_person_id },
      ],
      assignments: () => [],
      activeMembers: () => ["ann", "bo", "sue"],
      owner: () => "bo",
      personName: (id) => id.toUpperCase(),
    });
    const answer = await route({ workspace_id: "ws", role_id, proposer: "ann" });
    assert.deepEqual([answer.person, answer.reason], [person, reason]);
  });
}

test("a downgraded card goes back to its holder, if there still is one", () => {
  // `bo` is listed twice but appears once in `from`.
  const recipients = [
    { person: "ann", via: "role_holder" },
    { person: "bo", via: "owner" },
    { person: "bo", via: "escalation" },
  ] as const;
  const back = (proposer: Proposer) =>
    returnOnDowngrade(
      { proposer, routing: { recipients } },
      { personOfAssignment: () => undefined, isMember: (id) => id !== "gone" },
    );
  assert.deepEqual(back({ kind: "agent", id: "x" }), { self: "ann", from: ["bo"] });
  // An assignment that leads to no person ends the search; the role holder among the recipients is
  // not used instead.
  assert.equal(back({ kind: "agent", id: "x", assignment_id: "lost" }), undefined);
  assert.equal(back({ kind: "person", id: "gone" }), undefined);
  assert.equal(back({ kind: "person", id: "bo" }), undefined);
});
