/*
 * Checks the two tools that tell an owner's agent about positions and connections, and the step
 * that replaces an owner's placeholder address. The first test runs a server with a scripted model
 * and looks at the prompts and tool names the model was sent. The next three call the executor
 * directly through `execute`, with stubbed sources, so they can pin its exact answers. The last
 * runs the address change against a server's identity store and event log, as a sequence of calls
 * whose order matters.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { alignOwnerEmail } from "../../src/organizations/owner-tools/align-owner-email.ts";
import {
  createOwnerToolExecutor,
  type OwnerToolOptions,
} from "../../src/organizations/owner-tools/owner-tool-executor.ts";
import { givePosition, startTestServer } from "../../src/testing/index.ts";
import { calling, openMatter, promptOf, settled, startWithModel, toolNamesOf } from "../runs/run-kit.ts";

/**
 * `options` is spread last, so a test passes only the sources it cares about. The stub for
 * positions gives undefined, which the executor answers as not ready yet. The role defaults to the
 * owner's, so a test has to name another one to be blocked.
 */
function execute(name: string, options: Partial<OwnerToolOptions>, role_id = "common.owner") {
  const nothing = () => undefined;
  const unready = { positions: nothing, directory: nothing, gaps: nothing, activeRoleIds: () => ["dtc.support"] };
  const actor = { workspace_id: "ws", person_id: "per", role_id };
  return createOwnerToolExecutor({ ...unready, ...options })({ name, request: { actor } });
}

test("the owner's agent reads who does what, and nobody else's is offered the tools", async (t) => {
  // The scripted answers are used up in order: the owner's run takes the first three, two tool
  // calls and a text, and Ada's takes the last. That holds because each run is settled before the
  // next person's matter is opened.
  const answers = [calling("list_positions"), calling("list_connections"), { text: "Ada." }, { text: "Hello." }];
  const { server, owner, model } = await startWithModel(t, answers);
  const ada = await givePosition(server, await server.addPerson({ name: "Ada" }), "customer-care");
  for (const person of [owner, ada]) await settled(person, (await openMatter(person, "Who does what?")).id);
  // The third request is the first whose prompt carries both tool results; the fourth is Ada's.
  const [, , afterReading, ofAda] = model.requests;
  assert.ok(afterReading && ofAda);
  for (const text of ["Ada", "1 个品牌", "整个工作区", "邮箱"]) assert.ok(promptOf(afterReading).includes(text), text);
  assert.ok(!toolNamesOf(ofAda).some((name) => name === "list_positions" || name === "list_connections"));
});

test("positions are told with their duties, and holders with their ranges in words", async () => {
  const member = { role_id: "common.member", name: "成员" };
  // Ranges are counted by kind. Two stores give "2 个店铺", and "planet", a kind without a word of
  // its own, falls back to the general "1 个范围".
  const ranges = ["store", "planet", "store"].map((kind) => ({ kind }));
  const holders = [
    { name: "Ada", ranges },
    { name: "Bo", ranges: [] },
  ];
  const positions = () => [
    { name: "助理", roles: [member], holders: holders.slice(1) },
    { name: "客服", roles: [member, { role_id: "dtc.support", name: "售后" }], holders },
    { name: "空的", roles: [], holders: [] },
  ];
  // The common.member role is told as a duty only where the position has no other: 助理 keeps 成员, 客服
  // shows 售后 alone. Bo has no ranges in either position, yet that means the whole workspace in the
  // first and "not set yet" in the second, so empty ranges are read in the light of the position's
  // roles.
  const told = [
    { name: "助理", duties: ["成员"], holders: [{ name: "Bo", range: "整个工作区", has_range: true }], staffed: true },
    {
      name: "客服",
      duties: ["售后"],
      holders: [
        { name: "Ada", range: "2 个店铺、1 个范围", has_range: true },
        { name: "Bo", range: "还没划范围", has_range: false },
      ],
      staffed: true,
    },
    { name: "空的", duties: [], holders: [], staffed: false },
  ];
  // The executor takes a tool's name with the `host.` prefix, as here, or without it, as below.
  assert.deepEqual(await execute("host.list_positions", { positions }), { status: "ok", data: { positions: told } });
});

test("connections are told as working, failing or missing", async () => {
  const result = await execute("list_connections", {
    directory: async () => ["not_connected", "active", "error"].map((state) => ({ name: { zh: state }, state })),
    // Echoes its argument, so `needed_by` in the answer shows which role ids the executor passed
    // on: those from `activeRoleIds`.
    gaps: (needed_by) => [{ name: { zh: "邮箱" }, required: true, needed_by }],
  });
  const connected = [
    { name: "active", state: "connected" },
    { name: "error", state: "error", note: "这条连接出错了" },
  ];
  const missing = [{ name: "邮箱", required: true, needed_by: ["dtc.support"] }];
  assert.deepEqual(result, { status: "ok", data: { connected, missing } });
});

test("the executor answers every failure, and never throws", async () => {
  // The first case has no positions installed either and is still blocked, so the role is checked
  // before the source. In the last, the directory's rejection becomes an answer whose reason ends
  // in the error's message.
  const cases = [
    [execute("list_positions", {}, "dtc.support"), "blocked", "只有「公司设置与授权」这条职责能看全部岗位与连接"],
    [execute("list_positions", {}), "error", "岗位还没装好，稍后再试"],
    [execute("host.payroll", {}), "error", "unsupported_tool：这个进程没接「host.payroll」。"],
    [execute("list_connections", { directory: () => Promise.reject(new Error("down")) }), "error", "没读到：down"],
  ] as const;
  for (const [result, status, reason] of cases) assert.deepEqual(await result, { status, reason });
});

test("the cloud account's address replaces the owner's placeholder, once", async (t) => {
  const server = await startTestServer(t);
  const { identity, eventLog } = server.inside;
  const { person_id, workspace_id } = server.owner;
  identity.createPerson({ email: "ada@example.com", name: "Ada" });
  const align = (email: string | undefined, owner_id = person_id) =>
    alignOwnerEmail(
      {
        cloudEmail: async () => email,
        identity,
        owner_id,
        workspace_id,
        appendEvent: (event) => eventLog.append(event),
      },
      "linked",
    );
  // An owner the store doesn't know changes nothing for the real one: the calls below still start
  // from the placeholder.
  assert.equal(await align("kim@example.com", "per_unknown"), "unsupported");
  const outcomes = [];
  for (const email of [undefined, "kim", "ADA@example.com", " Kim@Example.com ", "other@example.com"]) {
    outcomes.push(await align(email));
  }
  assert.deepEqual(outcomes, ["not_linked", "not_linked", "taken", "changed", "not_placeholder"]);
  // A lookup by the old placeholder still finds the owner, who now has the new address.
  assert.equal(identity.personByEmail("owner@plenvaro.local")?.email, "kim@example.com");
  // Only the call that changed the address left an event, and its payload names the two domains,
  // not the full addresses.
  assert.deepEqual(
    eventLog.readSync({ workspace_id, types: ["person.email_changed"] }).map(({ payload }) => payload),
    [{ person_id, from_domain: "plenvaro.local", to_domain: "example.com", reason: "linked" }],
  );
});
