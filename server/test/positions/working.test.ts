/*
 * Walks through the life of a matter in a position: opening, choosing a duty, running, moving,
 * promoting, handing over, and what other people may see of it. The tests work through HTTP as an
 * owner or a colleague, while a scripted model supplies the answers in the order in which requests
 * reach it. Runs go on in the background, so tests wait with `settled` or `until`, and call
 * `server.advance(0)` after deciding a card. The number of model requests serves as proof that
 * something ran once or not at all.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { MovedMatter, PositionSummary, ScopeSummary } from "@plenvaro/api";
import type { Matter } from "@plenvaro/work";
import { addModelSource, dataOf, givePosition, startTestServer, until, type Client } from "../../src/testing/index.ts";
import { Chat } from "../assistant/chat-kit.ts";
import { cardAt, decide } from "../cards/card-kit.ts";
import { calling, promptOf, settled } from "../runs/run-kit.ts";
import { board, CARE, mine, open, replies, startCare } from "./positions-kit.ts";

const THREE_WAYS = "补发、转人工、差评";

/**
 * Fetches the matter anew, because the object that `open` returned shows it as it was before the
 * run or the move.
 */
async function matterAt(person: Client, id: string): Promise<Matter> {
  return (await dataOf(person.get<{ matter: Matter }>(`/v1/matters/${id}`))).matter;
}

test("a fresh server: the wizard staffs customer care, a matter runs there, and the assistant opens another", async (t) => {
  // Starts without `startCare`, since the wizard's own steps are what is tested here.
  const { owner } = await startTestServer(t);
  assert.match(JSON.stringify(await dataOf(owner.get("/v1/onboarding/positions"))), /customer-care/);
  const suggested = await dataOf(owner.post("/v1/onboarding/suggest", { text: "客服邮件太多，退款和售后回不过来" }));
  assert.match(JSON.stringify(suggested), /dtc\.support/);
  await dataOf(owner.patch("/v1/onboarding/profile", { brand_name: "橡木灯", one_liner: "手作台灯" }));
  await dataOf(owner.post("/v1/onboarding/complete", { position_ids: ["customer-care"] }));
  const handOver = calling("hand_to_position", { text: "把在线聊天里的售前咨询整理一下", position: "客服" });
  // Answers are used in order: the matter's run takes the first, the assistant's turn takes the
  // tool call. The last two are alike, so it doesn't matter whether the chat or the run it handed
  // over asks first.
  const answers = [{ text: "三个退款都核对过了。" }, handOver, ...replies(2)];
  const model = await addModelSource(t, owner, { answers });

  const { matter } = await open(owner, { summary: "帮我整理今天的退款" });
  const timeline = await settled(owner, matter.id);
  assert.deepEqual([matter.role_id, matter.position_template_id], ["dtc.support", "customer-care"]);
  // `[^]*` spans line breaks, so this checks the order of the parts in the prompt: brand,
  // position, duty, then persona.
  assert.match(
    promptOf(await model.received(1)),
    /品牌：橡木灯[^]*手作台灯[^]*你在品牌的客服岗位上[^]*邮件客服[^]*身份：/,
  );
  assert.ok(timeline.some(({ text }) => text === "AI 开始做这件事了"));
  // The run's answer is kept in the matter's own summary, not just in its timeline.
  assert.match((await matterAt(owner, matter.id)).context.summary, /三个退款/);
  assert.deepEqual(
    (await board(owner)).map(({ group }) => group),
    ["done"],
  );

  const chat = await Chat.open(owner);
  await chat.say("让客服整理售前咨询");
  // Takes the latest message that carries dispatches, as later messages may have none.
  const [dispatch] = (await chat.messages()).findLast(({ dispatches }) => dispatches)?.dispatches ?? [];
  assert.deepEqual([dispatch?.position_name, dispatch?.duty_name], ["客服", "在线客服"]);
  // A model's wording must not pass for the person's own, which can approve a card.
  const kinds = (await settled(owner, dispatch?.matter_id ?? "")).map(({ kind }) => kind);
  assert.deepEqual([kinds.includes("human_message"), kinds.includes("agent_message")], [false, true]);
});

test("a request that fits no duty best waits for a card, and runs once under the duty chosen there", async (t) => {
  const { server, owner, model } = await startCare(t, replies(1));
  const { matter, card_id = "", run_id } = await open(owner, { summary: THREE_WAYS });
  // Without a duty nothing has started; the card's options are role ids, and the decision below
  // supplies the missing one.
  assert.deepEqual([matter.role_id, run_id], [undefined, undefined]);
  await dataOf(decide(owner, card_id, { selected_option_id: "dtc.live-chat" }));
  await server.advance(0);
  await settled(owner, matter.id);
  // The restart and the second `advance(0)` give the decided card a chance to take effect again.
  // The single model request at the end shows that it doesn't.
  await server.restart();
  await server.advance(0);
  assert.equal((await matterAt(owner, matter.id)).role_id, "dtc.live-chat");
  assert.match(promptOf(await model.received(1)), new RegExp(`在线客服[^]*${THREE_WAYS}`));
  assert.deepEqual([model.requests.length, server.reports], [1, []]);
});

test("moving a matter to another duty closes its card, and takes only a duty that is the person's", async (t) => {
  const { owner } = await startCare(t, replies(1));
  const { matter, card_id = "" } = await open(owner, { summary: THREE_WAYS });
  const reroute = (role_id: string) =>
    owner.post<MovedMatter>(`/v1/matters/${matter.id}/reroute`, { role_id, run: true });
  // The owner has no ads duty. The refusal leaves the matter as it was, so the next move still
  // works and starts a run.
  assert.equal((await reroute("ads.google")).status, 403);
  assert.ok((await dataOf(reroute("dtc.community-support"))).run_id);
  // The matter is already under this duty, so a repeated move answers normally but starts no
  // second run.
  assert.equal((await dataOf(reroute("dtc.community-support"))).run_id, undefined);
  assert.equal((await cardAt(owner, card_id)).state, "expired");
});

test("whoever handed a matter over can't take it back by moving it, and its card then ends without effect", async (t) => {
  const { server, owner, model } = await startCare(t);
  const colleague = await givePosition(server, await server.addPerson(), "customer-care");
  // Three matters that the owner may no longer move, for different reasons: one accepted by the
  // colleague, one offered and not yet answered, one closed.
  const [handed, offered, closed] = [
    await open(owner, { summary: THREE_WAYS }),
    await open(owner, { summary: THREE_WAYS }),
    await open(owner, { summary: THREE_WAYS }),
  ];
  for (const { matter } of [handed, offered]) {
    await dataOf(owner.post(`/v1/handoffs/matter/${matter.id}/offer`, { to: colleague.person_id }));
  }
  await dataOf(colleague.post(`/v1/handoffs/matter/${handed.matter.id}/accept`));
  await dataOf(owner.post(`/v1/matters/${closed.matter.id}/close`));
  // Returns the error code rather than the data, to tell `forbidden` (the matter is someone else's
  // now) from `conflict` (still hers, but in a state that rules out moving).
  const reroute = async ({ matter }: typeof handed) =>
    (await owner.post(`/v1/matters/${matter.id}/reroute`, { role_id: "dtc.live-chat", run: true })).error?.code;
  assert.deepEqual(
    [await reroute(handed), await reroute(offered), await reroute(closed)],
    ["forbidden", "conflict", "conflict"],
  );

  for (const { card_id = "" } of [handed, offered, closed]) {
    // A card that has already ended can't be decided. One that is still pending accepts the
    // decision, and the checks below show that it then changes nothing.
    if ((await cardAt(owner, card_id)).state !== "pending") continue;
    await dataOf(decide(owner, card_id, { selected_option_id: "dtc.live-chat" }));
  }
  await server.advance(0);
  // The matter stays with the colleague's assignment, no model was asked, and the server reported
  // no failure.
  assert.equal((await matterAt(owner, handed.matter.id)).position_id, colleague.assignment_id);
  assert.deepEqual([model.requests.length, server.reports], [0, []]);
});

test("a question becomes a task; a quick one that was answered by reading is not run again", async (t) => {
  // The first answer calls a tool that reads an order, so the quick question takes two requests:
  // the call and the text after it.
  const { owner, model } = await startCare(t, [calling("get_order", { id: "1001" }), ...replies(3)]);
  const promote = (id: string) => dataOf(owner.post<MovedMatter>(`/v1/matters/${id}/promote`, { run: true }));
  const quick = (await open(owner, { summary: "订单 1001 发货了吗？", mode: "quick" })).matter;
  await settled(owner, quick.id);
  // A quick question stays off the board until it is promoted. As it was answered by reading,
  // promotion puts it there without a new run.
  assert.deepEqual(await board(owner), []);
  assert.deepEqual([(await promote(quick.id)).run_id, (await board(owner)).length], [undefined, 1]);

  const asked = (await open(owner, { summary: "退货的多吗？" })).matter;
  await settled(owner, asked.id);
  // This one was not opened as quick and had no tool call, so promotion does start a run.
  assert.ok((await promote(asked.id)).run_id);
  assert.ok((await settled(owner, asked.id)).some(({ text }) => text === "当成任务开始做了"));
  // A second promotion starts nothing. The four requests are two for the quick question, one for
  // the other question and one for its promoted run.
  assert.deepEqual([(await promote(asked.id)).run_id, model.requests.length], [undefined, 4]);
});

test("a colleague reaches only her own positions, and none of another holder's matters", async (t) => {
  const { server, owner } = await startCare(t, replies(1));
  const { matter } = await open(owner, { summary: "退货的多吗？" });
  const member = await server.addPerson();
  // Without the position she gets 404, as if it didn't exist.
  assert.equal((await member.post(`${CARE}/matters`, { summary: "看看" })).status, 404);
  const colleague = await givePosition(server, member, "customer-care");
  const care = (await mine(colleague)).find(({ position_id }) => position_id === "customer-care");
  // `givePosition` leaves her with two of the three duties. The one without an assignment is the
  // community duty, refused with 403 below.
  assert.deepEqual(
    care?.roles.map(({ my_assignment_id }) => my_assignment_id !== undefined),
    [true, true, false],
  );
  // The route takes the assignment id as well as the template id.
  assert.deepEqual(await board(colleague, `/v1/positions/${colleague.assignment_id}`), []);
  // The first three reach for the owner's matter or assignment and get 404, which doesn't reveal
  // that they exist. The last stays in her own position but names a duty she lacks, hence 403.
  const refused = await Promise.all([
    colleague.post(`/v1/matters/${matter.id}/promote`, {}),
    colleague.post(`/v1/matters/${matter.id}/reroute`, { role_id: "dtc.live-chat" }),
    colleague.get(`/v1/positions/${matter.position_id}/matters`),
    colleague.post(`${CARE}/matters`, { summary: "看看", role_id: "dtc.community-support" }),
  ]);
  assert.deepEqual(
    refused.map(({ status }) => status),
    [404, 404, 404, 403],
  );
});

test("a fork takes along the matters, quick ones too, and the persona, and what is sent to its template", async (t) => {
  const { owner, model } = await startCare(t, replies(3));
  const before = [
    await open(owner, { summary: "整理退款" }),
    await open(owner, { summary: "退款几单？", mode: "quick" }),
  ];
  for (const { matter } of before) await settled(owner, matter.id);
  const roles = ["dtc.support", "dtc.live-chat"].map((role_id) => ({ role_id, default: true }));
  // Changing the roles of the packaged position produces one with a new id, to which the earlier
  // matters have to move.
  const fork = await dataOf(owner.patch<{ id: string }>("/v1/org/positions/customer-care", { roles }));
  // Still sent to the old customer-care path, yet it must land in the fork.
  const after = await open(owner, { summary: "再整理退款" });
  for (const { matter } of [...before, after]) {
    assert.equal((await matterAt(owner, matter.id)).position_template_id, fork.id);
  }
  // The third request belongs to the matter opened after the fork, since the first two had settled
  // before it.
  assert.match(promptOf(await model.received(3)), /你在品牌的客服岗位上/);
});

test("the board tells a run that failed from one whose result is ready", async (t) => {
  const { owner } = await startCare(t, [{ status: 400, message: "no" }]);
  await open(owner, { summary: "整理退款" });
  // `find` gives undefined while the run is going, so `until` keeps asking until the row is no
  // longer running.
  const row = await until(async () => (await board(owner)).find(({ running }) => !running));
  assert.deepEqual([row.group, row.stuck_reason?.startsWith("没跑成")], ["stuck", true]);
});

test("a position's memory reaches the runs and the holders of that position, not of another with the same role", async (t) => {
  const { server, owner, model } = await startCare(t, replies(2));
  // The scope is the position's id, not the role's. The vip position below has the same role, so a
  // lookup by role would leak this memory to it.
  const layer = { tier: "position", scope_id: "customer-care" };
  await dataOf(owner.post("/v1/memory", { ...layer, body: "退款先问清原因" }));
  await dataOf(
    owner.post("/v1/org/positions", { id: "vip", name: "大客户", roles: [{ role_id: "dtc.support", default: true }] }),
  );
  const colleague = await givePosition(server, await server.addPerson(), "vip");
  assert.equal((await colleague.get("/v1/memory?tier=position&scope_id=customer-care")).status, 403);
  // The runs are made one after the other, so the captured prompts are in a known order: customer
  // care first, then vip.
  await settled(owner, (await open(owner, { summary: "整理退款" })).matter.id);
  await settled(colleague, (await open(colleague, { summary: "整理退款" }, "/v1/positions/vip")).matter.id);
  const prompts = model.requests.map(promptOf);
  assert.deepEqual(
    prompts.map((prompt) => [prompt.includes("先问清原因"), prompt.includes("大客户")]),
    [
      [true, false],
      [false, true],
    ],
  );
});

test("summaries say what a position or a single role may do", async (t) => {
  const { owner } = await startCare(t);
  const summary = await dataOf(owner.get<PositionSummary>(`${CARE}/abilities`));
  assert.ok(summary.persona_hint?.startsWith("身份：") && summary.domains.includes("order"));
  // The position has three duties; a domain that several of them share must be listed once.
  assert.equal(new Set(summary.domains).size, summary.domains.length);
  const role = await dataOf(owner.get<ScopeSummary>("/v1/scopes/dtc.community-support"));
  // Asking by a role id gives a summary of that role alone, without a label.
  assert.deepEqual([role.label, role.roles, role.descriptions.length], [undefined, ["dtc.community-support"], 1]);
  assert.equal((await owner.get("/v1/scopes/x")).status, 404);
});
