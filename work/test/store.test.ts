/*
 * Checks what the stores return: which records a filter lets through, in which order, and how
 * pages join up. Matters are tested through the service, the rest mostly on the memory store
 * directly. The last test writes to a SQLite file and opens it again with a wrong and then the
 * right key.
 */
import assert from "node:assert/strict";
import { randomBytes } from "node:crypto";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { battleReport, listPlaceOf, MemoryWorkStore, SqliteWorkStore } from "../src/index.ts";
import type { DailyPlan, Goal, MatterFilter, Review, TodoFilter, Viewer } from "../src/index.ts";
import { BY_ANN, OFFER_TO_BOB, setUp, START, todo } from "./kit.ts";

const titlesOf = (records: { title: string }[]) => records.map(({ title }) => title).join(" ");
const idsOf = (records: { id: string }[]) => records.map(({ id }) => id).join(" ");
const onDay = (day: number) => `2026-03-0${day}T00:00:00.000Z`;

test("matters are filtered, the latest activity first", () => {
  const { work, open, advance } = setUp();
  // The clock moves after each one, so no two share a last activity and the expected order is
  // plain.
  for (const make of [
    () => open("plain", { position_id: "p", participants: ["ann"] }),
    () => open("archived", { participants: ["ann"] }, { archived_at: START }),
    () => open("closed", { kind: "conversation", goal_id: "g" }, { status: "closed" }),
    () => open("ask", { ask: { at: START } }),
    () => open("quick", { ask: { at: START, quick: true }, participants: ["ann"] }),
    () => open("foreign", { participants: ["ann"] }, { workspace_id: "other" }),
  ]) {
    make();
    advance(1);
  }
  // Without filters a list still leaves out quick questions and other workspaces. An empty status
  // list matches nothing, unlike an absent one. With a limit of 1, "plain" is found though the
  // archived matter is newer, so the limit applies after the filters.
  const cases: [Omit<MatterFilter, "workspace_id">, string][] = [
    [{}, "ask closed archived plain"],
    [{ limit: 3 }, "ask closed archived"],
    [{ position_id: "p" }, "plain"],
    [{ kind: "conversation" }, "closed"],
    [{ goal_id: "g" }, "closed"],
    [{ status: ["closed", "waiting"] }, "closed"],
    [{ status: [] }, ""],
    [{ participant: "ann" }, "archived plain"],
    [{ participant: "ann", archived: false, limit: 1 }, "plain"],
    [{ archived: true }, "archived"],
    [{ asks: true }, "ask"],
    [{ asks: false }, "closed archived plain"],
    [{ quick: true }, "quick"],
  ];
  for (const [filter, titles] of cases)
    assert.equal(titlesOf(work.listMatters(filter)), titles, JSON.stringify(filter));
});

test("a list shows a viewer just the matters that they can open", () => {
  const { work, open, advance } = setUp();
  // Bob sees "offered" only through the open offer, so the declined one is closed to him. Ann sees
  // both as a participant.
  const all = [
    () => open("both", { participants: ["ann"], position_id: "asg_ann" }),
    () => open("held", { position_id: "asg_bob" }),
    () => open("offered", { participants: ["ann"] }, { handoff: OFFER_TO_BOB }),
    () => open("declined", { participants: ["ann"] }, { handoff: { ...OFFER_TO_BOB, state: "declined" } }),
    () => open("vacant", { position_id: "asg_revoked" }),
    () => open("nobody's"),
  ].map((make) => (advance(1), make()));
  const cases: [Viewer, string][] = [
    [{ person_id: "ann", position_ids: ["asg_ann"] }, "declined offered both"],
    [{ person_id: "bob", position_ids: ["asg_bob"] }, "offered held"],
    [{ person_id: "owner", position_ids: [], held_position_ids: ["asg_ann", "asg_bob"] }, "nobody's vacant"],
  ];
  for (const [viewer, titles] of cases) {
    const listed = work.listMatters({ visible_to: viewer });
    assert.equal(titlesOf(listed), titles);
    for (const { id } of all) {
      // The list and the single lookup must agree on every matter. A hidden one is reported as not
      // found, which doesn't tell the viewer that it exists.
      if (listed.some((matter) => matter.id === id)) work.requireVisibleMatter(id, viewer);
      else assert.throws(() => work.requireVisibleMatter(id, viewer), { code: "not_found" });
    }
  }
});

// The clock doesn't move, so all five share a time and the id decides, in descending order. A
// place made of the time alone would skip the rest of the group after the first page.
test("pages of matters that share a time leave none out", () => {
  const { work, open } = setUp();
  const ids = Array.from({ length: 5 }, () => open("same", { participants: ["ann"], position_id: "p" }).id);
  for (const filter of [{}, { visible_to: { person_id: "ann", position_ids: ["p"] } }]) {
    const first = work.listMatters({ ...filter, limit: 2 });
    const rest = work.listMatters({ ...filter, after: first.map(listPlaceOf).at(-1) });
    assert.equal(idsOf([...first, ...rest]), ids.toSorted().reverse().join(" "));
  }
});

test("a timeline is in order of time, then of arrival, and a revised entry keeps its place", () => {
  const store = new MemoryWorkStore();
  // The ids run against the alphabet, so order by arrival can't be mistaken for order by id. The
  // second "c" replaces the first and keeps its place, hence five entries.
  for (const [id, day] of [
    ["c", 2],
    ["b", 2],
    ["a", 2],
    ["early", 1],
    ["late", 3],
    ["c", 2],
  ] as const) {
    store.appendMatterEvent({ id, matter_id: "m", at: onDay(day), kind: "status", text: id, actor: BY_ANN });
  }
  assert.equal(idsOf(store.listMatterEvents("m")), "early c b a late");
  assert.equal(idsOf(store.listMatterEvents("m", { limit: 3 })), "b a late");
  // Zero must give nothing; a bare `slice(-limit)` would return the whole timeline here.
  assert.equal(idsOf(store.listMatterEvents("m", { limit: 0 })), "");
  assert.equal(idsOf(store.listMatterEvents("m", { before: onDay(2) })), "early");
  // The limit counts back from "a", so the nearest two are returned and "early" is left for the
  // next page.
  assert.equal(idsOf(store.listMatterEvents("m", { before_id: "a", limit: 2 })), "c b");
  assert.equal(store.countMatterEvents("m"), 5);
});

test("todos are filtered, and their point in time is their slot before their due time", () => {
  const store = new MemoryWorkStore();
  store.putTodo(todo("undated", { owner: "bob", parent_id: "due", status: "done" }));
  store.putTodo(todo("due", { due: onDay(2), horizon: "today", goal_id: "g", position_id: "p" }));
  // Due on day 2 but scheduled for day 4, so it is looked up under day 4.
  store.putTodo(todo("slot", { due: onDay(2), scheduled: { start: onDay(4), end: onDay(5) }, matter_id: "m" }));
  store.putTodo(todo("foreign", { workspace_id: "other" }));
  const cases: [Omit<TodoFilter, "workspace_id">, string][] = [
    [{}, "undated due slot"],
    [{ owner: "ann", limit: 1 }, "due"],
    [{ from: onDay(2), to: onDay(4) }, "due"],
    [{ from: onDay(3) }, "slot"],
    [{ to: "never" }, ""],
    [{ scheduled_only: true }, "slot"],
    [{ horizon: ["week"], status: ["open", "doing"] }, "slot"],
    [{ parent_id: "due" }, "undated"],
    [{ goal_id: "g", position_id: "p" }, "due"],
    [{ matter_id: "m" }, "slot"],
  ];
  for (const [filter, ids] of cases) assert.equal(idsOf(store.listTodos({ workspace_id: "ws", ...filter })), ids);
});

test("goals, plans and reviews are found by what they are filed under", () => {
  const store = new MemoryWorkStore();
  const workspace_id = "ws";
  const goal = { workspace_id, level: "company", owner: "ann", status: "active", created_at: START };
  // The casts allow records with just the members that the filters look at.
  store.putGoal({ ...goal, id: "top" } as Goal);
  store.putGoal({ ...goal, id: "sub", level: "position", parent_id: "top", status: "done" } as Goal);
  assert.equal(idsOf(store.listGoals({ workspace_id, status: ["active"], owner: "ann" })), "top");
  assert.equal(idsOf(store.listGoals({ workspace_id, level: "position", parent_id: "top" })), "sub");

  store.putPlan({ id: "plan", workspace_id, person_id: "ann", date: "2026-03-02" } as DailyPlan);
  assert.equal(store.findPlan(workspace_id, "ann", "2026-03-02")?.id, "plan");
  assert.equal(store.findPlan(workspace_id, "bob", "2026-03-02"), undefined);

  for (const [id, day, kind] of [
    ["a", 2, "day"],
    ["b", 2, "day"],
    ["c", 1, "day"],
    ["d", 3, "week"],
  ] as const) {
    store.putReview({ id, workspace_id, person_id: "ann", period: { kind }, created_at: onDay(day) } as Review);
  }
  // The newest comes first, and of two with the same time, "b", which was stored later, precedes
  // "a".
  assert.equal(idsOf(store.listReviews({ workspace_id, person_id: "ann" })), "d b a c");
  assert.equal(idsOf(store.listReviews({ workspace_id, kind: "day", limit: 1 })), "b");
});

test("what people wrote is sealed in its file, and waits there while its key is missing", (context) => {
  const directory = mkdtempSync(join(tmpdir(), "work-"));
  context.after(() => rmSync(directory, { recursive: true }));
  const dbPath = join(directory, "work.sqlite");
  const atRestKey = randomBytes(32);
  const store = new SqliteWorkStore({ dbPath, atRestKey });
  const { work, open } = setUp({ store });
  const { id } = open("secret-supplier", { participants: ["ann"] });
  // The lines are not in alphabetical order, so the check at the end also proves that their order
  // survives in the file.
  const lines = ["secret-supplier c", "secret-supplier a", "secret-supplier b"];
  for (const text of lines) work.appendEvent(id, { kind: "human_message", text, actor: { kind: "person", id: "ann" } });
  work.createTodo({ title: "secret-supplier", owner: "ann", horizon: "week" });
  const next_plan_draft = work.todayPlan({ person_id: "ann", goals: [], cards_waiting: 0 });
  const period = { kind: "day", start: START, end: START } as const;
  work.saveReview({ person_id: "ann", period, cards: battleReport([]), next_plan_draft, created_at: START });
  // Closed first, so that the file is read only when the store has finished with it.
  store.close();
  assert.ok(!readFileSync(dbPath).includes("secret-supplier"));
  // The wrong key has to come first. It finds nothing and raises no error, and the right key then
  // shows that opening the file with the wrong one destroyed nothing.
  for (const [key, titles] of [
    [randomBytes(32), ""],
    [atRestKey, "secret-supplier"],
  ] as const) {
    const reopened = new SqliteWorkStore({ dbPath, atRestKey: key });
    assert.equal(titlesOf(reopened.listMatters({ workspace_id: "ws", participant: "ann" })), titles);
    assert.deepEqual(
      reopened.listMatterEvents(id).map(({ text }) => text),
      titles ? lines : [],
    );
    reopened.close();
  }
});
