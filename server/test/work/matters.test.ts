/*
 * Checks how matters are opened, messaged, read and listed, and by whom, mostly through the HTTP
 * routes. setUp() swaps the run manager for a stub that records each start in an array, so a test
 * can compare what was started, or show by an empty array that nothing was. Some steps, such as
 * archiving, go straight to the work service of the owner's brand through workOfBrand().
 */
import assert from "node:assert/strict";
import { test, type TestContext } from "node:test";
import type { Actor } from "@plenvaro/contracts";
import { dataOf, startTestServer, type Client } from "@plenvaro/server/testing";
import type { Matter, MatterView, RunStart, Said, TimelinePage } from "@plenvaro/work";
import { defineFeature } from "../../src/assembly/feature.ts";
import { work } from "../../src/work/feature.ts";

/** A server whose runs only start, and never end. */
async function setUp(context: TestContext) {
  // Lives outside the server, so its entries can still be compared after a restart.
  const started: RunStart<Actor>[] = [];
  const endlessRuns = defineFeature({
    name: "endless-runs",
    start(server) {
      server.shared(work).runManagerOf = async () => ({
        // push returns the new length, so ids count from 1: the first start gives run_1, the
        // second run_2.
        startRun: async (start) => ({ run_id: `run_${started.push(start)}` }),
        // As no run ends, a matter that has started once can be steered from then on; undefined
        // means there is no run to take the words.
        steerMatter: ({ matter_id }) =>
          started.some(({ matter }) => matter.id === matter_id) ? "inserted" : undefined,
      });
      return undefined;
    },
  });
  const server = await startTestServer(context, { features: [endlessRuns] });
  const workOfBrand = async () => (await server.inside.brands.forWorkspace(server.owner.workspace_id).use(work)).work;
  return { server, started, workOfBrand };
}

/**
 * A brief also starts a run and brings its run_id; a title alone starts none.
 */
const open = (client: Client, opening: object) =>
  dataOf(client.post<{ matter: Matter; run_id?: string }>("/v1/matters", opening));
const list = (client: Client, query = "") =>
  dataOf(client.get<{ items: Matter[]; next_cursor?: string }>(`/v1/matters${query}`));
const titles = async (client: Client, query = "") => (await list(client, query)).items.map(({ title }) => title);

test("a brief opens a matter and starts a run, more words steer it, and all is there after a restart", async (context) => {
  const { server, started } = await setUp(context);
  const { owner } = server;
  const { person_id, workspace_id, assignment_id } = owner;
  // The brief has two lines on purpose: the title must be the first one.
  const { matter, run_id } = await open(owner, { brief: "回一下这封信\n语气客气些" });
  assert.deepEqual([matter.title, matter.position_id, run_id], ["回一下这封信", assignment_id, "run_1"]);
  assert.deepEqual(started[0]?.actor, { workspace_id, person_id, assignment_id, role_id: "common.owner" });
  const path = `/v1/matters/${matter.id}`;
  assert.equal((await dataOf(owner.post<Said>(`${path}/messages`, { text: "用英文" }))).outcome, "inserted");

  await server.restart();
  // The timeline has three entries: the brief, the note that the run began, and the steering
  // words. A limit of 2 gives the latest two, oldest first, and has_more stands for the brief.
  const { timeline, has_more } = await dataOf(owner.get<MatterView>(`${path}?limit=2`));
  assert.deepEqual([timeline.map(({ text }) => text), has_more], [["AI 开始做这件事了", "用英文"], true]);
  const earlier = await dataOf(owner.get<TimelinePage>(`${path}/timeline?before_id=${timeline[0]?.id}`));
  assert.deepEqual(earlier, { timeline: [started[0]?.message], has_more: false });
});

test("somebody else's matter is not found, by a colleague, by an owner or from another brand", async (context) => {
  const { server, started } = await setUp(context);
  const ann = await server.addPerson();
  const { matter } = await open(ann, { title: "Ann's" });
  const path = `/v1/matters/${matter.id}`;
  // The message for an id that doesn't exist is the measure: the refusals below must equal it, so
  // that a hidden matter can't be told from a missing one.
  const missing = (await ann.get("/v1/matters/mat_missing")).error?.message;
  // The same person in another brand: a matching person_id alone must not open the matter.
  const annElsewhere = await server.addPerson({
    person_id: ann.person_id,
    workspace_id: (await server.addBrand()).workspace_id,
  });
  for (const other of [await server.addPerson(), server.owner, annElsewhere]) {
    const answers = await Promise.all([
      other.get(path),
      other.get(`${path}/timeline`),
      other.post(`${path}/messages`, { text: "go" }),
    ]);
    for (const { status, error } of answers) assert.deepEqual([status, error?.message], [404, missing]);
    assert.deepEqual(await titles(other), []);
  }
  assert.deepEqual([await titles(ann), started], [["Ann's"], []]);
});

test("a matter runs only under one's own live assignment, and falls to the owners when its position is given up", async (context) => {
  const { server, started, workOfBrand } = await setUp(context);
  const ann = await server.addPerson();
  const service = await workOfBrand();
  const { id } = service.createMatter({ kind: "conversation", title: "来信", position_id: ann.assignment_id });
  // The assignment stays Ann's whoever calls. The owner is refused for using somebody else's, and
  // Ann later because hers has been revoked.
  const runAs = (person_id: string) => service.run(id, { person_id, assignment_id: ann.assignment_id, brief: "go" });
  assert.deepEqual([await titles(ann), await titles(server.owner)], [["来信"], []]);
  await assert.rejects(runAs(server.owner.person_id), { code: "forbidden" });
  server.inside.roles.assignments.revoke(ann.assignment_id);
  await assert.rejects(runAs(ann.person_id), { code: "forbidden" });
  assert.deepEqual([await titles(server.owner), started], [["来信"], []]);
});

test("a run's token can't speak as its person, and blank words are refused", async (context) => {
  const { server, started } = await setUp(context);
  const { owner } = server;
  const messages = `/v1/matters/${(await open(owner, { title: "m" })).matter.id}/messages`;
  // Issued for the owner's own person and workspace, so the two 403 answers are due to the token's
  // kind.
  const { token } = server.inside.identity.issue("runtime", owner.person_id, owner.workspace_id, 60_000);
  const agent = owner.with({ authorization: `Bearer ${token}` });
  const answers = await Promise.all([
    agent.post(messages, { text: "直接发" }),
    agent.post("/v1/matters", { brief: "直接发" }),
    owner.post(messages, { text: " " }),
    owner.post("/v1/matters", { brief: " " }),
    owner.get("/v1/matters?cursor=x"),
  ]);
  assert.deepEqual([answers.map(({ status }) => status), started], [[403, 403, 400, 400, 400], []]);
});

test("the list is paged, and keeps the archive apart", async (context) => {
  const { server, workOfBrand } = await setUp(context);
  const { owner } = server;
  const { matter } = await open(owner, { title: "old" });
  for (const title of ["a", "b", "c"]) {
    // Gives each matter a later time than the one before, so that the newest-first order is
    // settled.
    await server.advance(1);
    await open(owner, { title });
  }
  (await workOfBrand()).archive(matter.id, owner.person_id);
  assert.deepEqual((await server.waitForEvent("work.archived")).subject, { type: "matter", id: matter.id });
  // Three of the four matters remain in the plain list: c and b on this page, a on the next, where
  // a missing next_cursor ends the paging.
  const first = await list(owner, "?limit=2");
  const second = await list(owner, `?limit=2&cursor=${first.next_cursor}`);
  assert.deepEqual(
    [...first.items, ...second.items].map(({ title }) => title),
    ["c", "b", "a"],
  );
  assert.deepEqual([second.next_cursor, await titles(owner, "?archived=true")], [undefined, ["old"]]);
});
