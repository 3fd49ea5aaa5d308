/*
 * Follows a person's offboarding from the request to its last effect: rights end at once, open
 * work goes to a successor, cards move to the owner, and skills and memory are archived, moved or
 * erased. Scheduled tasks, skills and memory are reached through slots on the people feature,
 * which two of the tests fill with counting stubs. Work memory waits for a card, so the process
 * spans more than one request. The tests restart the server in between to show that its state is
 * stored.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { PositionView } from "@plenvaro/api";
import { defineFeature } from "../../src/assembly/feature.ts";
import { people } from "../../src/organizations/people/feature.ts";
import { dataOf, givePosition, startTestServer } from "../../src/testing/index.ts";
import { work } from "../../src/work/feature.ts";
import { cardsOf, draftFor } from "../cards/card-kit.ts";
import { assertRefused, brandOf, decideCard, queueOf, raiseCard, setMode } from "./people-kit.ts";

test("a supervisor is offboarded: her card lies with the owner, her work with the successor", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const mei = await givePosition(server, await server.addPerson({ name: "Mei" }), "customer-care");
  const lin = await givePosition(server, await server.addPerson({ name: "Lin" }), "customer-care");
  const { workspace_id: otherBrand } = await server.addBrand();
  const meiThere = await server.addPerson({ person_id: mei.person_id, workspace_id: otherBrand });
  setMode(server, "company");
  await dataOf(owner.put("/v1/org/positions/customer-care/supervisor", { person_id: mei.person_id }));
  // Lin's agent proposes, so the rule scope_manager routes the card to Lin's supervisor, who is
  // Mei until she goes.
  const proposer = { kind: "agent", id: lin.assignment_id, assignment_id: lin.assignment_id } as const;
  const draft = draftFor([], { body: "Hi" }, { role_id: "dtc.support", proposer });
  const supervised = await cardsOf(server).propose({ ...draft, routing: { ...draft.routing, rule: "scope_manager" } });
  assert.equal((await queueOf(mei))[0]?.id, supervised.id);
  // This card names Mei explicitly. It must not reach the owner afterwards, unlike the one she
  // held as a supervisor.
  await raiseCard(server, { person: mei.person_id, via: "explicit" });
  // The same person also works in another brand, and this card has to stay with her there.
  const staying = await raiseCard(server, { person: mei.person_id, via: "scope_manager" }, otherBrand);
  const desk = (await brandOf(server).use(work)).work;
  const hers = { position_id: mei.assignment_id, title: "Refund" };
  const todo = desk.createTodo({ ...hers, owner: mei.person_id, source: "manual" });
  const done = desk.createTodo({ ...hers, owner: mei.person_id, source: "manual" });
  desk.updateTodo(done.id, { status: "done" }, mei.person_id);
  const matter = desk.createMatter({ ...hers, kind: "project", participants: [mei.person_id] });
  const path = `/v1/org/members/${mei.person_id}/offboard`;

  await assertRefused(lin.post(path), "forbidden");
  await assertRefused(owner.post(path, { handover_to: mei.person_id }), "invalid_input");
  // Counted beforehand because the offboarding revokes them, and limited to this workspace because
  // her assignment in the other brand stays.
  const held = server.inside.roles.assignments.listByPerson(mei.person_id, { workspace_id: mei.workspace_id }).length;
  const { summary } = await dataOf(
    owner.post<{ summary: string }>(path, { handover_to: lin.person_id, memory: "erase" }),
  );
  await server.advance(0);

  assert.equal(
    summary,
    `Mei 的权限已全部撤销（${held} 条分配，token 立刻失效）；在办的 1 件事、1 条未完待办、0 个定时任务转给了 Lin；` +
      "技能个人层归档了 0 条（只读，接手人可采纳进部门层）；个人记忆：0 条已全部擦除",
  );
  await assertRefused(mei.get("/v1/me"), "unauthenticated");
  const [moved, ...others] = await queueOf(owner);
  assert.deepEqual([moved?.id, others], [supervised.id, []]);
  assert.match(moved?.routing.recipients[0]?.reason ?? "", /^上级Mei已经离开工作区，改派给老板/);
  assert.equal((await queueOf(meiThere))[0]?.id, staying.id);
  const { owner: successor, position_id } = desk.requireTodo(todo.id);
  assert.deepEqual([successor, position_id], [lin.person_id, lin.assignment_id]);
  assert.equal(desk.requireTodo(done.id).owner, mei.person_id);
  assert.equal(desk.requireMatter(matter.id).position_id, lin.assignment_id);

  // Coming back as a member doesn't give her the supervisor's seat again; it was vacated for good.
  await server.addPerson({ person_id: mei.person_id });
  assert.equal((await dataOf(owner.get<PositionView>("/v1/org/positions/customer-care"))).supervisor, undefined);
  assert.deepEqual(server.reports, []);
});

test("a leaver's work memory moves only after approval, also over a restart", async (t) => {
  // Collects the stubs' calls. Each splice(0) empties it, so an assertion sees what happened since
  // the previous one.
  const done: string[] = [];
  const later = defineFeature({
    name: "later",
    start(server) {
      const slots = server.shared(people);
      slots.handOverScheduledTasks = async () => 4;
      slots.skills = { archive: async () => 3, erase: async () => 2, listArchived: async () => [] };
      slots.memory = {
        // Sorting decides the path: the personal entry is erased straight away, while the two work
        // entries wait for the owner.
        sort: async () => ({ work: ["w1", "w2"], personal: ["p"] }),
        migrate: async (_succession, ids) => void done.push(`migrate ${ids.join()}`),
        erase: async (_succession, ids) => void done.push(`erase ${ids.join()}`),
      };
      return undefined;
    },
  });
  const server = await startTestServer(t, { features: [later] });
  // Approving moves the work memory, rejecting erases it. Either way it is dealt with, and a new
  // person is offboarded in each round.
  for (const [action, outcome] of [
    ["approve", "migrate w1,w2"],
    ["reject", "erase w1,w2"],
  ]) {
    const path = `/v1/org/members/${(await server.addPerson()).person_id}/offboard`;
    const { summary } = await dataOf(server.owner.post<{ summary: string }>(path, { personal_layer: "erase" }));
    assert.match(summary, /4 个定时任务.*销毁了 2 条；个人记忆：2 条工作相关的等你批准后迁走，1 条已擦除$/);
    assert.deepEqual(done.splice(0), ["erase p"]);
    await server.restart();
    await decideCard(server, server.owner, { action });
    assert.deepEqual(done.splice(0), [outcome]);
  }
  assert.deepEqual(await dataOf(server.owner.get("/v1/org/archived-skills")), []);
});

test("an offboarding that broke off is completed by asking again, as it was first asked for", async (t) => {
  const failing = new Set(["tasks", "skills", "memory"]);
  const done: string[] = [];
  const step = (name: string, count: number) => async () => {
    // Deleting from the set returns true the first time, so each named step fails once and
    // succeeds from then on. Both collections live outside the server and survive its restarts.
    if (failing.delete(name)) throw new Error(`${name} is down`);
    done.push(name);
    return count;
  };
  const later = defineFeature({
    name: "later",
    start(server) {
      const slots = server.shared(people);
      slots.handOverScheduledTasks = step("tasks", 4);
      slots.skills = { archive: step("skills", 3), erase: step("erased skills", 2), listArchived: async () => [] };
      const erase = () => step("memory", 0)().then(() => undefined);
      slots.memory = { sort: async () => ({ work: ["w"], personal: [] }), migrate: async () => undefined, erase };
      return undefined;
    },
  });
  const server = await startTestServer(t, { features: [later] });
  const [mei, lin] = [await server.addPerson({ name: "Mei" }), await server.addPerson({ name: "Lin" })];
  const offboard = (input: object, by = server.owner) =>
    by.post<{ summary: string }>(`/v1/org/members/${mei.person_id}/offboard`, input);

  await assertRefused(offboard({ handover_to: lin.person_id }), "internal");
  // Her access is already gone although the first attempt broke off, so revoking comes before the
  // steps that can fail.
  await assertRefused(mei.get("/v1/me"), "unauthenticated");
  await assertRefused(offboard({}, lin), "forbidden");
  // The first request failed at the tasks. Round one gets through them and fails at the skills;
  // round two gets through those and fails at the memory, which empties the set.
  while (failing.size > 0) {
    await server.restart();
    await assertRefused(offboard({ personal_layer: "erase" }), "internal");
  }
  // The first request's choices hold: Lin still receives the tasks and the skills are archived,
  // although the later calls named no successor and the repeats asked for erasure. The one
  // assignment is still counted, long after it was revoked.
  assert.match((await dataOf(offboard({}))).summary, /（1 条分配.*4 个定时任务转给了 Lin.*归档了 3 条.*1 条工作相关/);
  // Steps that succeeded aren't run again, hence one entry each, and the repeated attempts leave a
  // single memory card.
  assert.deepEqual([done, (await queueOf(server.owner)).length], [["tasks", "skills", "memory"], 1]);
  await assertRefused(offboard({}), "not_found");
});
