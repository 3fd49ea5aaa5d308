/*
 * Runs the subagent service on whole trees of agents, with scripted model answers and a record of
 * the requests that the model got. Most checks read what an agent was told, what its requests held
 * or what its log stored, not the service's inner state. The prompt "Now hang." gives a turn that
 * stays open until something stops it. Waiting for quiet lets the children and their notices
 * settle before the checks.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { say, textOf } from "@quorvane-ai/kiv-agent-loop/testing";
import type { ContentBlock } from "@quorvane-ai/kiv-llm";
import { SandboxPolicyService } from "@quorvane-ai/kiv-sandbox-policy";
import { SessionId } from "@quorvane-ai/kiv-session";
import { ApprovalService } from "@quorvane-ai/kiv-user-approval";
import type { StartRequest, SubagentTiming } from "../src/index.ts";
import { startTree, toldBy, words } from "./tree.ts";

/**
 * The fixed middle of the notice that a parent gets. It has to match the service's wording to the
 * letter.
 */
const FINISHED = "finished and will do no further work unless you send it more.";

test("a restored child has its history, persona, filter and route, and the tree's present rights", async (t) => {
  const tools = { read: () => "", write: () => "" };
  const { root, lead, start, quiet, adapter, storedEvents, warnings } = await startTree(t, { tools });
  await root.plugin(SandboxPolicyService);
  await root.plugin(ApprovalService);
  root.sandboxPolicy.setMode(lead.session, "danger-full-access");
  const request = { name: "scout", persona: "You scout.", toolFilter: { deny: ["write"] } };
  // Its own provider "b" makes the child's requests easy to tell from those of the lead.
  const { childId } = await start("First.", { ...request, agentOptions: { provider: "b" } });
  await quiet();
  // The child is no longer live, so the messages below can reach it only by way of its log.
  assert.equal(root.agents.get(childId), undefined);
  assert.deepEqual(toldBy("subagent-settled", lead), [
    `Background subagent scout ${FINISHED} Its closing message: Done.`,
  ]);

  // Changed while the child is away, to show that a restored child takes the tree's present mode
  // and not the one that it was made with.
  root.sandboxPolicy.setMode(lead.session, "read-only");
  const send = (text: string) => root.subagents.sendMessage(lead, childId, words(text), t);
  // Both messages find the child gone at the same moment. They must end up in one restored child,
  // in order, which the pattern below checks in a single request.
  await Promise.all([send("Second."), send("Third.")]);
  await quiet();
  const last = adapter.requests.findLast(({ provider }) => provider === "b");
  assert.match(JSON.stringify(last), /You scout\..*First\..*Message from agent lead.*Second\..*Third\./);
  assert.deepEqual(
    last?.tools?.map(({ name }) => name),
    ["read"],
  );
  const policies = (await storedEvents(childId)).flatMap(({ type, data }) =>
    type === "sandbox/mode" ? data.mode : type === "approval/policy" ? data.policy : [],
  );
  // One pair was written at the creation and one at the restoration. The mode followed the lead,
  // and the approval policy was "never" both times.
  assert.deepEqual(policies, ["danger-full-access", "never", "read-only", "never"]);
  using observation = await root.sessionQuery.observeSession(childId);
  assert.equal((observation.projections?.values.subagentTiming as SubagentTiming | undefined)?.lastTurnCompleted, true);
  assert.deepEqual(warnings, []);
});

test("a fork has the finished turns and its own route, and none of its parent's children", async (t) => {
  const { root, lead, start, quiet, adapter } = await startTree(t);
  // This child's closing notice gives the lead a finished turn, which the fork should carry over.
  await start("Sibling.", { name: "one" });
  await quiet();
  // Opens a turn that has no end yet when the fork is made, so the seed has to stop before it.
  lead.followup(say("Now hang."));
  await (
    await start("Fork.", { provider: "fork", name: "two", agentOptions: { provider: "b" } })
  ).result;
  const seen = JSON.stringify(adapter.requests.find(({ provider }) => provider === "b")?.messages);
  assert.match(seen, /Background subagent one.*Fork\./);
  assert.doesNotMatch(seen, /Now hang/);
  assert.equal(await root.subagents.resolveName(lead, "lead"), lead.id);
  // The fork's log holds the inherited catalog fact of "one", but "two/one" must not resolve
  // through it. The other two show that an empty step isn't skipped, and that "lead" doesn't serve
  // as the start of a longer path.
  for (const name of ["two/one", "two//one", "lead/one"]) {
    await assert.rejects(root.subagents.resolveName(lead, name), { code: "MEMBER_NOT_FOUND" });
  }
});

test("a child stays for its own child's notice, and its filter binds that child", async (t) => {
  // Holds back the answer of "b", so that "a" ends its own turn while its child is still at work.
  const late = Promise.withResolvers<{ text: string }>();
  const tree = await startTree(t, {
    tools: { delegate: ({ agent }) => delegate(agent), read: () => "", write: () => "" },
    // An undefined answer leaves the reply to the test tree's default.
    answer(text) {
      if (text === "Delegate.") return { toolCalls: [{ name: "delegate" }] };
      if (text === "Dig.") return late.promise;
      return text.includes("a/b finished") ? { text: "B found gold." } : undefined;
    },
  });
  const { root, lead, start, quiet, adapter } = tree;
  const delegate = async (parent = lead): Promise<void> => {
    // The child asks for "write" although its parent is denied it. Only "read" may be left, as the
    // check on the digger's tools shows.
    const child = tree.agentOf(await start("Dig.", { parent, name: "b", toolFilter: { allow: ["read", "write"] } }));
    assert.deepEqual(root.subagents.namesOf(child), { self: "a/b", parent: "a" });
    // The root has depth 0, "a" 1 and "b" 2, so a child of "b" would be at 3, over the limit of 2.
    await assert.rejects(start("Deeper.", { parent: child, maxDepth: 2 }), /depth 3 exceeds maxDepth 2/);
  };
  const a = await start("Delegate.", { name: "a", toolFilter: { deny: ["write"] } });
  // Polls until "a" has nothing of its own left to do, and gives other work a turn between looks.
  // Only then may "b" answer.
  while (root.subagents.statusOf(a.childId) === "working") await new Promise(setImmediate);
  late.resolve({ text: "Gold." });
  await quiet();
  // The dot doesn't match a line break, so the pattern also fails if the lead got more than one
  // notice.
  assert.match(toldBy("subagent-settled", lead).join("\n"), /^Background subagent a finished.*B found gold\.$/);
  const digger = adapter.requests.find(({ messages }) => JSON.stringify(messages).includes("Dig."));
  assert.deepEqual(
    digger?.tools?.map(({ name }) => name),
    ["read"],
  );
  // The tool gives back undefined when its assertions hold, and that reaches the model as text. A
  // failed assertion inside it would otherwise go unnoticed, because a tool's error needn't fail
  // the test.
  assert.ok(JSON.stringify(adapter.requests).includes('"text":"undefined"'), "the tool's own assertions held");
});

test("a message that comes during the final flush is answered", async (t) => {
  const { root, lead, start } = await startTree(t, { answer: (text) => ({ text: `Re: ${text}` }) });
  const run = await start("Task.");
  // Waits for the flush at which the child is already idle, the last moment before it would go.
  // The listener removes itself before it sends, or the message's own turn would set it off again.
  const stop = root.on("session/flush", async (session) => {
    if (session.id !== run.childId || root.agents.get(session.id)?.status !== "idle") return;
    await stop();
    await root.subagents.sendMessage(lead, run.childId, words("Late."), t);
  });
  // The first result promise must cover the late message too, so its output is the second reply
  // and not "Re: Task."
  assert.equal(textOf((await run.result).output), "Re: Message from agent lead: Late.");
});

test("a child that has just sent its parent a message doesn't repeat itself", async (t) => {
  const { root, lead, start, quiet } = await startTree(t, {
    tools: { report: ({ agent = lead }): unknown => root.subagents.sendMessage(agent, lead.id, words("Found."), t) },
    answer: (text) => (text === "Report." ? { toolCalls: [{ name: "report" }] } : undefined),
  });
  await start("Report.", { name: "a" });
  await quiet();
  assert.deepEqual(toldBy("subagent-message", lead), ["Message from agent a: Found."]);
  // The parent has already read "Found.", so the notice says that the closing message is left out.
  assert.match(toldBy("subagent-settled", lead).join(), /its closing message is omitted\.$/);
});

test("a structured result goes to the caller alone, and a child without one has failed", async (t) => {
  const submit = (count: unknown) => ({ toolCalls: [{ name: "submit_result", arguments: JSON.stringify({ count }) }] });
  // The first submission breaks the schema, as "three" is no integer. The text that comes back to
  // the model mentions "count" in lower case, which brings the second submission, with 3. "Chat."
  // matches neither case, so that child never submits.
  const { root, lead, start } = await startTree(t, {
    answer: (text) => (text === "Count." ? submit("three") : text.includes("count") ? submit(3) : undefined),
  });
  const outputSchema = { type: "object", properties: { count: { type: "integer" } }, required: ["count"] };
  const run = async (prompt: string) => (await start(prompt, { delivery: "caller", outputSchema })).result;
  assert.partialDeepStrictEqual(await run("Count."), { stopReason: "completed", structured: { count: 3 } });
  assert.equal((await run("Chat.")).stopReason, "error");
  // The lead's log is still at 0: a run for the caller writes neither a catalog fact nor a notice.
  assert.deepEqual([await root.subagents.listDescendants(lead.id), lead.session.seq], [[], 0]);

  const cancellation = new AbortController();
  const cancelled = await start("Now hang.", { delivery: "caller", signal: cancellation.signal });
  // The start is long over here, so this shows that the caller's signal also ends the run.
  cancellation.abort();
  assert.equal((await cancelled.result).stopReason, "aborted");
});

test("a refused start leaves no child, no slot and no name behind", async (t) => {
  // With a single slot, one that a refused start kept would make the good start below fail.
  const { root, start } = await startTree(t, { maxActiveSubagents: 1, model: { inputModalities: ["text"] } });
  const refusals: [Partial<StartRequest>, string][] = [
    [{ name: "lead" }, "INVALID_NAME"],
    [{ provider: "none" }, "PROVIDER_NOT_FOUND"],
    [{ maxDepth: 0 }, "SUBAGENT_DEPTH_EXCEEDED"],
    [{ delivery: "caller" }, "UNSUPPORTED_CAPABILITY"],
    [{ provider: "fork", agentPreset: "x" }, "UNSUPPORTED_CAPABILITY"],
    [{ agentPreset: "x" }, "PRESET_UNAVAILABLE"],
    [{ prompt: [{ type: "image" } as ContentBlock] }, "MODEL_DOES_NOT_SUPPORT_IMAGES"],
  ];
  // All but the first case use the name "a", so a name left behind would show up as DUPLICATE_NAME
  // in the next one. The "caller" case is refused because of that name.
  for (const [request, code] of refusals) await assert.rejects(start("Task.", { name: "a", ...request }), { code });
  assert.equal(root.agents.list().length, 1);
  // Not awaited yet, so the next start meets the name while it is only reserved. The one after the
  // await meets it in the catalog.
  const first = start("Now hang.", { name: "a" });
  await assert.rejects(start("Task.", { name: "a" }), { code: "DUPLICATE_NAME" });
  await first;
  await assert.rejects(start("Task.", { name: "a" }), { code: "DUPLICATE_NAME" });
  // Without a name, the limit is the only thing left to refuse it.
  await assert.rejects(start("Task."), { code: "ACTIVATION_LIMIT_REACHED" });
});

test("only ancestors and people interrupt, and queued input waits without being work", async (t) => {
  const { root, lead, start, quiet, agentOf, createAgent } = await startTree(t);
  const { subagents } = root;
  const [a, b] = [await start("Now hang.", { name: "a" }), await start("Now hang.", { name: "b" })];
  const stranger = await createAgent();
  // The child itself, its sibling and the root of another tree: none of them is an ancestor of
  // "a".
  for (const agent of [agentOf(a), agentOf(b), stranger]) {
    assert.throws(() => subagents.interrupt(a.childId, { kind: "ancestor", agent }), { code: "UNAUTHORIZED" });
  }
  const prompt = { signal: t.signal, delivery: "queue", source: { kind: "user" } } as const;
  // Queued behind the open turn of "b", so it is still unread when that turn is interrupted.
  await subagents.promptByUser(b.childId, words("Later."), prompt);
  subagents.interrupt(a.childId, { kind: "ancestor", agent: lead });
  assert.deepEqual(subagents.interruptByUser(b.childId), { accepted: true });
  await quiet();
  // The interrupted "a" is finished, whereas the queued prompt keeps "b" live but idle.
  assert.deepEqual([(await a.result).stopReason, subagents.statusOf(b.childId)], ["aborted", "waiting"]);

  for (const { childId } of [a, b]) {
    await assert.rejects(subagents.sendMessage(stranger, childId, words("Hi."), t), { code: "UNAUTHORIZED" });
  }
  await assert.rejects(subagents.promptByUser(SessionId("none"), words("Hi."), prompt), {
    code: "subagent/not-resumable",
  });
  // A new message gets "b" going again, and its first result promise settles only now.
  await subagents.sendMessage(lead, b.childId, words("Go on."), t);
  assert.equal((await b.result).stopReason, "completed");
});

test("a drain ends the tree and its starts, wakes nobody, and admits nothing more", async (t) => {
  const { root, lead, start, agentOf, warnings } = await startTree(t);
  const a = await start("Now hang.");
  await start("Now hang.", { parent: agentOf(a) });
  await root.subagents.manager?.drainDescendants([agentOf(a)]);
  // The lead, its child and the grandchild are all still there: the call for an agent inside the
  // tree has ended nothing.
  assert.equal(root.agents.list().length, 3);
  // Started but not awaited, so the drain catches it halfway. The assertion is attached at once,
  // which keeps the rejection from going unhandled.
  const cutOff = assert.rejects(start("Now hang."), { code: "DRAINING" });
  await root.subagents.manager?.drainDescendants([lead]);
  await cutOff;
  // One message lies in the lead's inbox, yet the lead stays idle: the end of its children must
  // not set off a new turn during a drain.
  assert.deepEqual([root.agents.list().length, lead.status, lead.inbox.nextStep.length], [1, "idle", 1]);
  await assert.rejects(root.subagents.sendMessage(lead, a.childId, words("Hi."), t), { code: "DRAINING" });
  assert.deepEqual(warnings, []);
});

test("an archived session stops its descendants and refuses their steps", async (t) => {
  const { root, lead, start } = await startTree(t);
  const running = await start("Now hang.");
  const query = { sessionId: lead.id };
  const activity = await root.waterfall("workspace/session-activity", query, async () => []);
  assert.deepEqual(activity, [{ kind: "subagent", items: [{ id: running.childId, label: "work" }] }]);
  // Archived only after the first child is running, so the test covers a child that has to be
  // stopped as well as one that comes later.
  root.provide("workspaceRegistry", { archivedSessionIds: [lead.id] });
  root.emit("workspace/session-stop", query);
  assert.equal((await running.result).stopReason, "aborted");
  // The start itself goes through. It is the child's step that is refused, which the stop reason
  // tells.
  assert.equal((await (await start("Task.")).result).stopReason, "refusal");
});
