import assert from "node:assert/strict";
import { test } from "node:test";
import { ANN, DAY_MS, setUp, START } from "./kit.ts";

/**
 * Upper case makes it visible that a timeline line used the label it was given: "BOB", not the id
 * "bob".
 */
const label = (id: string) => id.toUpperCase();
const TO_BOB = { from: "ann", to: "bob", days: 2, label };

function setUpWork() {
  const kit = setUp();
  const { id } = kit.open("m", { participants: ["ann"], position_id: "asg_ann" });
  const todo = { kind: "todo", id: kit.work.createTodo({ title: "回信", owner: "ann", matter_id: id }).id } as const;
  const lastLine = () => kit.work.matterView(id).timeline.at(-1)?.text;
  return { ...kit, matter: { kind: "matter", id } as const, todo, lastLine };
}

test("a matter changes hands only when it is accepted", async () => {
  const { work, matter } = setUpWork();
  work.offer(matter, TO_BOB);
  work.attachHandoffCard(matter, "card");
  // While the offer is open, even the person who made it can't start a run on the matter.
  await assert.rejects(work.run(matter.id, { ...ANN, brief: "go" }), { code: "conflict" });
  assert.deepEqual(
    work.handoffsTo("bob").map(({ ref }) => ref),
    [matter],
  );
  work.acceptHandoff(matter, { person: "bob", position_id: "asg_bob" });
  const { position_id, context, handoff } = work.requireMatter(matter.id);
  // Accepting moves the position and adds Bob, but Ann remains a participant, and the card
  // attached to the offer is kept.
  assert.deepEqual([position_id, context.participants, handoff?.card_id], ["asg_bob", ["ann", "bob"], "card"]);
  assert.deepEqual(work.handoffsTo("bob"), []);
  assert.deepEqual(
    work.inProgress({ scope: "person", person_id: "bob" }).map(({ id }) => id),
    [matter.id],
  );
});

test("only the right person takes each step, and only once", () => {
  const { work, matter, todo, events } = setUpWork();
  work.transferTodo(todo.id, { by: "ann", to: "ann" });
  assert.equal(events.length, 0);
  work.offer(matter, TO_BOB);
  // Both the code and the reason are compared, since several refusals share a code and differ only
  // in the reason.
  const refuses = (code: string, reason: string, step: () => unknown) =>
    assert.throws(
      step,
      (error: { code: string; details: { reason: string } }) => error.code === code && error.details.reason === reason,
    );
  refuses("forbidden", "not_owner", () => work.transferTodo(todo.id, { by: "bob", to: "cy" }));
  refuses("forbidden", "not_owner", () => work.offer(todo, { from: "bob", to: "cy" }));
  // Bob doesn't hold the matter either, but the pending offer is what gets reported.
  refuses("conflict", "handoff_pending", () => work.offer(matter, { from: "bob", to: "cy" }));
  refuses("forbidden", "not_offered_to_you", () => work.acceptHandoff(matter, { person: "ann" }));
  refuses("forbidden", "not_offered_to_you", () => work.declineHandoff(matter, { person: "cy" }));
  refuses("forbidden", "not_offerer", () => work.withdrawHandoff(matter, "bob"));
  work.withdrawHandoff(matter, "ann");
  // Once withdrawn, the offer is gone for both sides: Ann can't withdraw it again, and Bob can't
  // accept it late.
  refuses("conflict", "not_offered", () => work.withdrawHandoff(matter, "ann"));
  refuses("conflict", "not_offered", () => work.acceptHandoff(matter, { person: "bob" }));
});

test("a declined todo stays its owner's, and the reason reaches no event", () => {
  const { work, todo, events, lastLine } = setUpWork();
  for (const [reason, line] of [
    ["  ", "BOB 没接"],
    [" 太忙 ", "BOB 没接：太忙"],
  ]) {
    work.transferTodo(todo.id, { by: "ann", to: "bob" });
    assert.equal(work.listPool("bob")[0]?.offered_by, "ann");
    work.declineHandoff(todo, { person: "bob", reason, label });
    assert.equal(lastLine(), line);
  }
  const { owner, claim } = work.requireTodo(todo.id);
  assert.deepEqual([owner, claim], ["ann", { state: "claimed", collaborators: [], recycled: 0 }]);
  // The comparison is exact, so the reason, which the timeline does show, would fail it if it were
  // added to the payload.
  assert.deepEqual(events.at(-1)?.payload, { object: "todo", from: "ann", to: "bob" });
});

test("an unanswered offer comes back once, and its notice stays until it is dismissed", () => {
  const { work, matter, todo, advance, lastLine } = setUpWork();
  for (const ref of [todo, matter]) work.offer(ref, TO_BOB);
  work.markHandoffSeen(todo, "ann");
  // One millisecond short of two days nothing expires; exactly at two days both offers do.
  advance(2 * DAY_MS - 1);
  assert.deepEqual(work.expireHandoffs(label), []);
  advance(1);
  assert.deepEqual(
    work.expireHandoffs(label).map(({ ref, handoff }) => [ref, handoff.state]),
    [
      [matter, "offered"],
      [todo, "offered"],
    ],
  );
  assert.equal(lastLine(), "「回信」BOB 一直没接，自动退回给 ANN");
  // The offers have left the open state by now, so a second sweep at the same time finds nothing.
  assert.deepEqual(work.expireHandoffs(), []);
  work.markHandoffSeen(matter, "ann");
  assert.deepEqual(
    work.handoffsFrom("ann").map(({ ref }) => ref),
    [todo],
  );
  assert.equal(work.handoffsFrom("ann", { all: true }).length, 2);
});

test("a dispatched todo is the receiver's at once, and only they get a notice", () => {
  const { work, todo } = setUpWork();
  // Bob starts out as a collaborator. Once he is the owner he must not be listed as both, so the
  // list below is empty.
  work.addCollaborator(todo.id, "bob");
  work.offer(todo, TO_BOB);
  work.acceptHandoff(todo, { person: "bob", dispatched: true });
  const { owner, claim } = work.requireTodo(todo.id);
  assert.deepEqual(
    [owner, claim],
    ["bob", { state: "claimed", collaborators: [], recycled: 0, claimed_at: START, claimed_by: "bob" }],
  );
  // With an ordinary acceptance the notice would be for the person who offered; a dispatch turns
  // that round, and the receiver dismisses it.
  assert.deepEqual([work.handoffsFrom("ann").length, work.handoffsDispatchedTo("bob").length], [0, 1]);
  work.markHandoffSeen(todo, "bob");
  assert.deepEqual(work.handoffsDispatchedTo("bob"), []);
});

test("a todo written for a colleague is offered, and a successor takes it without the offer", () => {
  const { work } = setUp();
  const { id, owner, handoff } = work.addTodo({ title: "t", owner: "bob" }, { by: "ann" });
  assert.deepEqual([owner, handoff?.to], ["ann", "bob"]);
  const moved = work.reassignTodo(id, { to: "cy", by: "boss" });
  assert.deepEqual([moved.owner, moved.handoff?.state], ["cy", "withdrawn"]);
});
