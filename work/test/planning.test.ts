import assert from "node:assert/strict";
import { test } from "node:test";
import { buildReview, goalProgress, goalTree, planSummary, reviewTitle, type WorkOptions } from "../src/index.ts";
import { DAY_MS, setUp, START } from "./kit.ts";

/**
 * The period is ten days long and START falls in the middle, so 50% has passed and five days are
 * left.
 */
const GOAL = {
  level: "brand",
  owner: "ann",
  title: "三月销量",
  metric: { query: "orders.count", format: "count" },
  target: 300,
  period: { start: "2026-02-25T02:00:00Z", end: "2026-03-07T02:00:00Z" },
};

function setUpPlan(options: Partial<WorkOptions> = {}) {
  const kit = setUp(options);
  // A value of 30 out of 300 is 10% where 50% is expected, so this goal is behind and gives the
  // plan something to suggest.
  const goals = [goalProgress(kit.work.createGoal(GOAL), () => ({ value: 30 }), START)];
  kit.work.createTodo({ title: "回信", owner: "ann", due: START });
  kit.work.createTodo({ title: "对账", owner: "ann", horizon: "week" });
  return { ...kit, request: { person_id: "ann", goals, cards_waiting: 0, delegate_to: "asg_ann" } };
}

// At START the goal should be at 50%. 120 of 300 is 40%, ten points short and still ok; 119 is
// 39.67% and behind. A target of 0 can't be divided by, so it counts as no data, and a negative
// value shows as 0%.
test("a goal is behind when it trails its period by more than the threshold", () => {
  const { work } = setUp();
  for (const [target, value, status, progress] of [
    [300, undefined, "no_data", undefined],
    [0, 5, "no_data", undefined],
    [300, 120, "ok", 40],
    [300, 119, "behind", 39.67],
    [300, -1, "behind", 0],
  ] as const) {
    const result = goalProgress(
      work.createGoal({ ...GOAL, target }),
      () => (value === undefined ? undefined : { value }),
      START,
    );
    assert.deepEqual(
      [result.status, result.progress_pct, result.value, result.days_left],
      [status, progress, value, 5],
    );
  }
});

test("a goal whose parent has no progress is a root", () => {
  const { work } = setUp();
  const top = work.createGoal(GOAL);
  const middle = work.createGoal({ ...GOAL, parent_id: top.id });
  const leaf = work.createGoal({ ...GOAL, parent_id: middle.id });
  // The leaf comes before its parent in the list, so the tree can't depend on parents being listed
  // first. "top" has no progress and is left out, which makes "middle" a root.
  const roots = goalTree(
    [top, leaf, middle],
    [middle, leaf].map((goal) => goalProgress(goal, () => undefined, START)),
  );
  assert.deepEqual(
    roots.map(({ goal, children }) => [goal, children.map((child) => child.goal)]),
    [[middle, [leaf]]],
  );
});

test("a day has one plan, which writes nothing and holds back what a colleague is doing", () => {
  const { work, request } = setUpPlan();
  const plan = work.todayPlan(request);
  assert.deepEqual(
    plan.suggestions.map(({ kind }) => kind),
    ["create", "schedule", "promote", "delegate"],
  );
  assert.equal(planSummary(plan), "今天手上有：1 条待办到期、1 个目标落后。");
  assert.equal(work.listTodos().length, 2);
  const redraftedBeside = (owner: string) => {
    work.createTodo({ title: "推进三月销量", owner });
    return work.todayPlan({ ...request, refresh: true });
  };
  assert.equal(redraftedBeside("ann").suggestions[0]?.kind, "create");
  assert.equal(redraftedBeside("bob").suggestions[0]?.kind, "schedule");
  // Refreshing redrafts the suggestions within the same plan, so its id stays the same all day.
  assert.equal(work.todayPlan(request).id, plan.id);
});

test("each suggestion is applied once, through a failure and two calls at once", async () => {
  let starts = 0;
  const { work, request } = setUpPlan({
    // The first start fails and later ones work, so adoption breaks off after some suggestions
    // have already been applied.
    startRun: async () => (++starts === 1 ? Promise.reject(new Error("no model")) : { run_id: "run" }),
  });
  const { id, suggestions } = work.todayPlan(request);
  const adopt = () => work.adoptPlan(id, { by: "ann", selected_ids: suggestions.map((each) => each.id) });
  await assert.rejects(adopt(), /no model/);
  // After a partial adoption even a refresh must keep the suggestions, since their ids tell the
  // retry what has been done.
  assert.deepEqual(work.todayPlan({ ...request, refresh: true }).suggestions, suggestions);
  const [first, second] = await Promise.all([adopt(), adopt()]);
  assert.deepEqual([second, await adopt()], [first, first]);
  // Two starts in all: the one that failed and a single successful one, though adoption was called
  // four times.
  assert.deepEqual([first.plan.state, starts, first.todos.length], ["adjusted", 2, 3]);
  assert.deepEqual(
    work.listTodos().map(({ title, horizon, status, scheduled }) => [title, horizon, status, scheduled?.start]),
    [
      ["回信", "today", "doing", "2026-03-02T10:00:00+08:00"],
      ["对账", "today", "open", undefined],
      ["推进「三月销量」", "today", "open", undefined],
    ],
  );
  assert.equal(work.deferPlan(id).state, "adjusted");
});

test("adoption takes what is ticked, but no todo that has changed hands since", async () => {
  const { work, request } = setUpPlan();
  const { id, suggestions } = work.todayPlan(request);
  // Suggestion 1 is the one that schedules "回信". With Bob as its owner, Ann's plan may no longer
  // touch it.
  work.reassignTodo(suggestions[1]?.todo_id ?? "", { to: "bob", by: "ann" });
  const { plan, todos } = await work.adoptPlan(id, { by: "ann" });
  // "对账" is still Ann's, so its absence shows that promoting it isn't ticked unless she asks for
  // it.
  assert.deepEqual([plan.state, todos.map(({ title }) => title)], ["adopted", ["推进「三月销量」"]]);
  await assert.rejects(work.adoptPlan("nope"), { code: "not_found", message: /每日计划：nope/ });
});

test("a review counts each card once and plans the next day", () => {
  const { work, request, advance } = setUpPlan();
  // Each outcome below names only the flags that are true and takes the rest from here.
  const none = { blocked: false, auto_approved: false, applied: false, decided_by_person: false };
  const outcomes = [
    { blocked: true, auto_approved: true },
    { auto_approved: true, applied: true, decided_by_person: true },
    { auto_approved: true },
    { decided_by_person: true },
    { applied: true },
  ];
  const draft = buildReview({
    ...request,
    now: START,
    tz_offset_minutes: 480,
    period: { kind: "week", start: START, end: "2026-03-03T02:00:00Z" },
    outcomes: outcomes.map((outcome) => ({ ...none, ...outcome })),
    todos: [],
    meetings: [],
    tomorrow: { now: "2026-03-03T12:00:00Z", inbox: work.inbox("ann"), cards_waiting: 0 },
  });
  // Blocked wins over approved, and approved automatically wins over decided by a person. So the
  // first is blocked, the next two are the AI's and the fourth is yours. `auto_sent` is a part of
  // the AI's two, and the last, merely applied, is counted nowhere.
  assert.deepEqual(draft.cards, { ai_handled: 2, you_handled: 1, auto_sent: 1, blocked: 1 });
  assert.equal(draft.next_plan_draft.date, "2026-03-03");
  // The draft is made for 20:00 local time, yet its slot is at 09:00: the next day is planned from
  // its start, not from the hour of the review.
  assert.equal(draft.next_plan_draft.suggestions[1]?.scheduled?.start, "2026-03-03T09:00:00+08:00");
  assert.equal(reviewTitle(work.saveReview(draft)), "本周的复盘：你处理 1 张，AI 2 张");
  // The clock now stands exactly at the end of the period, so the same draft, saved again, is
  // titled as last week's.
  advance(DAY_MS);
  const late = work.saveReview(draft, "card");
  assert.match(reviewTitle(late), /^上周的/);
  assert.deepEqual(work.latestReview("ann", "week"), late);
});
