import assert from "node:assert/strict";
import { test } from "node:test";
import {
  collisionReason,
  findInProgressSimilar,
  type InProgressItem,
  MemoryWorkStore,
  type Todo,
  UNCLAIMED_OWNER,
} from "../src/index.ts";
import { BY_ANN, DAY_MS, setUp, START, todo } from "./kit.ts";

test("a horizon ages with the local day and week, and follows the dates", () => {
  const { work, advance } = setUp();
  advance(2 * DAY_MS);
  const [wednesday, tuesday, sunday] = ["2026-03-03T16:00:00Z", "2026-03-03T15:59:00Z", "2026-03-01T15:59:00Z"];
  const cases: [Partial<Todo>, string, boolean][] = [
    [{ horizon: "today", horizon_at: tuesday }, "week", false],
    [{ horizon: "today", horizon_at: sunday }, "week", true],
    [{ horizon: "today", horizon_at: sunday, status: "done" }, "week", false],
    [{ horizon: "today", horizon_at: "junk" }, "week", false],
    [{ horizon: "backlog", horizon_at: sunday }, "backlog", false],
    [{ due: "2026-03-08T15:59:00Z" }, "week", false],
    [{ due: tuesday, scheduled: { start: "2026-03-08T16:00:00Z", end: "2026-03-08T17:00:00Z" } }, "backlog", false],
    [{ horizon: "today", horizon_at: wednesday, due: "2027-01-01" }, "today", false],
    [{ horizon: "backlog", due: tuesday }, "today", false],
  ];
  cases.forEach(([members], index) => work.store.putTodo(todo(`t${index}`, members)));
  assert.deepEqual(
    work.listTodos().map((view) => [view.horizon, view.carried_over]),
    cases.map(([, ...view]) => view),
  );
  // The filter works on the computed horizon and runs before the limit: t0 is stored as "today"
  // but shows as "week", so t7 is the first match.
  assert.deepEqual(
    work.listTodos({ horizon: ["today"], limit: 1 }).map(({ id }) => id),
    ["t7"],
  );
  // Five cases show as "week"; the done one is left out of the inbox, which leaves 4.
  assert.equal(work.inbox("ann").week.length, 4);
});

test("a bare date is a local date, at the offset in force", () => {
  let offset = 480;
  const { work } = setUp({ tz_offset_minutes: () => offset });
  // The offset is a function, so changing it after setUp must still take effect. At -300 the local
  // day is Sunday 1 March, which puts a due date of Monday 2 March in the next week, hence
  // "backlog".
  offset = -300;
  const { id, horizon } = work.createTodo({ title: "t", owner: "ann", due: "2026-03-02" });
  assert.deepEqual([work.todayDate(), horizon], ["2026-03-01", "backlog"]);
  assert.equal(work.updateTodo(id, { due: "2026-03-01" }, "ann").horizon, "today");
  // Null clears the date by removing the key, not by storing an empty value.
  assert.ok(!("due" in work.updateTodo(id, { due: null }, "ann")));
});

test("a split inherits from its parent, and writes all children or none", () => {
  const { work } = setUp();
  const { id } = work.createTodo({ title: "big", owner: "ann", goal_id: "g" });
  // Two of these lists start with a valid child, so a split that wrote as it validated would leave
  // an extra "a" for the listing below to reveal.
  for (const children of [[], [{ title: "a" }, { title: " " }], [{ title: "a", due: "junk" }]]) {
    assert.throws(() => work.splitTodo(id, children), { code: "invalid_input" });
  }
  // An owner that is present but undefined counts as not given, so "a" still inherits ann, while
  // bob and "h" override the parent's values.
  work.splitTodo(id, [
    { title: "a", owner: undefined },
    { title: "b", owner: "bob", goal_id: "h" },
  ]);
  assert.deepEqual(
    work.listTodos({ parent_id: id }).map(({ owner, goal_id, source }) => `${owner} ${goal_id} ${source}`),
    ["ann g plan", "bob h plan"],
  );
});

test("another brand's todo is not found", () => {
  const store = new MemoryWorkStore();
  const { id } = setUp({ store, workspace_id: "other" }).work.poolTodo({ title: "t" });
  const { work } = setUp({ store });
  assert.throws(() => work.claimTodo(id, { person_id: "ann" }), { code: "not_found" });
  assert.deepEqual(work.listPool(), []);
});

test("a pooled todo goes to the first who claims it, or at once to a brand's only person", () => {
  const { work, open, events } = setUp();
  const matter_id = open("m").id;
  const { id } = work.poolTodo({ title: "回信", matter_id, similar_to: [] });
  assert.deepEqual(
    work.listPool().map(({ todo_id }) => todo_id),
    [id],
  );
  work.claimTodo(id, { person_id: "ann" });
  assert.throws(() => work.claimTodo(id, { person_id: "bob" }), { code: "conflict" });
  for (const person of ["ann", "bob", "bob"]) work.addCollaborator(id, person);
  assert.deepEqual(work.requireMatter(matter_id).context.participants, ["ann", "bob"]);
  assert.deepEqual(
    events.map(({ type }) => type),
    ["todo.pooled", "todo.claimed", "todo.updated"],
  );

  const solo = setUp({ soleOwner: () => "ann" });
  assert.equal(solo.work.poolTodo({ title: "t", similar_to: ["x"] }).claim?.claimed_by, "ann");
  // The payload carries the number of similar items, here 1, rather than their ids.
  assert.deepEqual(solo.events[0]?.payload, { title: "t", source: "manual", similar_to: 1, sole_owner: true });
});

test("an idle claim is reminded, then recycled; activity, a card or the lack of a claim spare it", () => {
  const { work, open, advance } = setUp();
  const matter_id = open("m").id;
  const claimed = (title: string) => work.ownPooled({ title, matter_id }, "ann").id;
  const [idle, edited, noted, carded] = [claimed("闲"), claimed("b"), claimed("c"), claimed("d")];
  work.linkTodoCard(carded, "card");
  work.createTodo({ title: "own", owner: "ann", matter_id });
  // Its offer leaves a claim record and lines on the timeline, but nobody has ever claimed it.
  const declined = work.addTodo({ title: "declined", owner: "bob", matter_id }, { by: "ann", distinct_reason: "x" });
  work.declineHandoff({ kind: "todo", id: declined.id }, { person: "bob" });
  // Advances add up from one sweep to the next. Although idle_days is 0, nothing happens at one
  // millisecond short of a day, so the wait is at least one full day.
  const sweepAfter = (ms: number) => (advance(ms), work.sweepIdleTodos({ idle_days: 0 }));
  assert.deepEqual(sweepAfter(DAY_MS - 1), { checked: 5, reminded: [], recycled: [] });
  assert.deepEqual(sweepAfter(1).reminded, [idle, edited, noted]);
  advance(1);
  work.updateTodo(edited, { note: "on it" }, "ann");
  work.appendEvent(matter_id, { kind: "todo", text: "x", actor: BY_ANN, todo_id: noted });
  assert.deepEqual(sweepAfter(DAY_MS - 1), { checked: 5, reminded: [], recycled: [idle] });
  assert.equal(work.requireTodo(idle).owner, UNCLAIMED_OWNER);
  assert.equal(work.matterView(matter_id).timeline.at(-1)?.text, "「闲」1 次回到待认领池（ann 认了之后没动它）");
  assert.deepEqual(sweepAfter(1).reminded, [edited, noted]);
});

test("similar work is ranked by its keys, similarity, activity and id", () => {
  const refs = [{ type: "order", id: "1" }];
  const item = (id: string, title: string, more: Partial<InProgressItem> = {}) => ({
    id,
    title,
    owner: "bob",
    refs: [],
    started_at: START,
    last_activity: START,
    ...more,
  });
  // "near" and "yesterday" share a title, but "yesterday" began at 23:00 local time the day before
  // and drops out: a title that close counts only with the same position and day. "day" has the
  // position and day but too different a title. "object" gets in on its ref alone and ranks last.
  const pool = [
    item("object", "别的", { refs }),
    item("b", "整理一下供应商的报价"),
    item("a", "整理供应商报价"),
    item("later", "整理供应商报价", { last_activity: "2026-03-03" }),
    item("day", "供应商对账", { position_id: "p" }),
    item("near", "催供应商报告", { position_id: "p" }),
    item("yesterday", "催供应商报告", { position_id: "p", started_at: "2026-03-01T15:00:00Z" }),
    item("all", "整理供应商报价", { refs, position_id: "p" }),
    item("excluded", "整理供应商报价"),
  ];
  const subject = { title: "整理供应商报价", refs, position_id: "p", at: START };
  const found = findInProgressSimilar({ subject, pool, exclude_ids: ["excluded"], tz_offset_minutes: 480 });
  assert.deepEqual(
    found.map(({ id }) => id),
    ["all", "later", "a", "b", "near", "object"],
  );
  assert.equal(found.map(collisionReason)[0], "指着同一个对象、说的是同一件事、同岗位同一天的同类活");
});

test("a todo like a colleague's work needs a reason, and the refusal doesn't name their matter", () => {
  const { work, open } = setUp();
  const { id } = open("Call the suppliers", { participants: ["bob"] });
  const input = { title: "call supplier", owner: "ann" };
  const candidate = {
    id,
    owner: "bob",
    item_kind: "matter",
    keys: ["semantic"],
    reason: "说的是同一件事",
  };
  // Nested details are compared strictly, so a candidate that also carried the matter's title
  // would fail here.
  const refusal = { code: "conflict", details: { reason: "similar_in_progress", candidates: [candidate] } };
  // A blank reason counts as none.
  assert.throws(() => work.addTodo(input, { by: "ann", distinct_reason: " " }), refusal);
  assert.throws(() => work.claimTodo(work.poolTodo(input).id, { person_id: "ann" }), refusal);
  // Bob needs no reason, since the similar matter is his own.
  work.addTodo({ ...input, owner: "bob" }, { by: "bob" });
  assert.equal(work.addTodo(input, { by: "ann", distinct_reason: "另一家" }).claim?.distinct_reason, "另一家");
});

test("a todo delegated twice at once starts one run, in a matter of its own", async () => {
  const briefs: string[] = [];
  // Push returns the new length, so the run id also counts the runs started.
  const { work } = setUp({ startRun: async ({ brief }) => ({ run_id: `run_${briefs.push(brief)}` }) });
  const { id } = work.createTodo({ title: "t", note: "n", owner: "ann" });
  const delegate = () => work.delegate(id, { assignment_id: "asg", by: "ann" });
  const [{ status, delegate: record, matter_id = "" }] = await Promise.all([
    delegate(),
    assert.rejects(delegate(), { code: "conflict" }),
  ]);
  assert.deepEqual([briefs, status, record?.run_id], [["t\nn"], "doing", "run_1"]);
  assert.deepEqual(work.requireMatter(matter_id).context.participants, ["ann"]);
  assert.equal(work.undelegate(id).status, "open");
  // Undelegating keeps the matter, so delegating again reuses it.
  assert.equal((await delegate()).matter_id, matter_id);
});

test("a card that a delegated run raises is its todo's", async () => {
  const { work } = setUp({ startRun: async () => ({ run_id: "run_1" }) });
  const { id } = work.createTodo({ title: "t", owner: "ann" });
  const { matter_id = "" } = await work.delegate(id, { assignment_id: "asg", by: "ann" });
  for (const run_id of ["run_1", "run_2"]) work.linkRunCard({ matter_id, run_id }, `card_of_${run_id}`);
  assert.deepEqual(work.matterView(matter_id).open_card_ids, ["card_of_run_1"]);
});
