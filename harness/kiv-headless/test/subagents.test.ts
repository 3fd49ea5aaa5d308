/*
 * Runs a lead agent and its children against one model server, which tells them apart by the role
 * in their messages. `machineWith` gives each role a queue of answers. Promises within the answers
 * hold one agent back until another has come to a certain point, so the order of steps doesn't
 * hang on timing. The checks then read a role's last request, the exit status and the session
 * logs.
 */
import assert from "node:assert/strict";
import { existsSync, globSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { test, type TestContext } from "node:test";
import { type ScriptEntry, type SeenRequest, startModelServer } from "@quorvane-ai/kiv-llm-quorvane/test-server";
import type { JsonObject } from "@quorvane-ai/kiv-util-values";
import { Machine, sessionIdIn } from "./kiv-program.ts";

const call = (name: string, args: JsonObject = {}) => ({ name, arguments: args });
/**
 * The prompt carries the role by which the server picks the child's script.
 */
const child = (name: string) => call("subagent", { name, description: name, prompt: `Role: ${name}.` });
/**
 * The revision is the one that the caller expects the task to have. A claim at 1 raises it, so the
 * completion that follows names 2.
 */
const update = (id: string, revision: number, action: string) =>
  call("team_task_update", { task_id: id, expected_revision: revision, action });
const textOf = ({ messages }: SeenRequest): string => JSON.stringify(messages);

/** Each agent has a script of its own, and is known by the role in its first message. */
async function machineWith(t: TestContext, scripts: Record<string, ScriptEntry[]>, rest: ScriptEntry) {
  const requests = new Map<string, SeenRequest>();
  const server = await startModelServer({
    otherwise(request) {
      // The first match counts. The lead's messages also hold the prompts of its children, but
      // after its own.
      const role = /Role: (\w+)/.exec(textOf(request))?.[1] ?? "";
      // A later request replaces the earlier one, which is enough because it carries the
      // conversation so far.
      requests.set(role, request);
      const entry = scripts[role]?.shift() ?? rest;
      return typeof entry === "function" ? entry(request) : entry;
    },
  });
  t.after(() => server[Symbol.asyncDispose]());
  const seenBy = (role: string): string => JSON.stringify(requests.get(role)?.messages);
  return { machine: await Machine.create(t, server.environment), seenBy };
}

test("two children work off a board, and a later run restores one of them", async (t) => {
  // These fix the order: the checker's first claim is refused while task 1 is open, then the
  // writer completes task 1, and then the checker claims again.
  const refused = Promise.withResolvers<void>();
  const written = Promise.withResolvers<void>();
  const create = (subject: string, blockers: string[]) =>
    call("team_task_create", { subject, description: subject, blocked_by: blockers });
  // The blocker list and the updates count on "Write" becoming task 1 and "Check" task 2.
  const lead: ScriptEntry[] = [
    { toolCalls: [create("Write", []), create("Check", ["1"]), child("writer"), child("checker")] },
  ];
  // The first run uses two of these answers. The third is left for the second run, when the lead's
  // message wakes the writer again.
  const writer: ScriptEntry[] = [
    () => refused.promise.then(() => ({ toolCalls: [update("1", 1, "claim"), update("1", 2, "complete")] })),
    () => {
      written.resolve();
      return { text: "The draft is written." };
    },
    { text: "It has three parts." },
  ];
  const checker: ScriptEntry[] = [
    { toolCalls: [update("2", 1, "claim")] },
    async () => {
      refused.resolve();
      await written.promise;
      return { toolCalls: [update("2", 1, "claim"), update("2", 2, "complete")] };
    },
    { text: "The draft is checked." },
  ];
  // Speaks for the lead once its script is used up, perhaps after the report of one child only,
  // hence the waiting answer. "three parts" has to be looked for first: in the second run both
  // reports are still in the messages, and would give "Both are done." again.
  const { machine, seenBy } = await machineWith(t, { lead, writer, checker }, (request) => {
    const has = (text: string): boolean => textOf(request).includes(text);
    if (has("three parts")) return { text: "Three parts." };
    return { text: has("is written") && has("is checked") ? "Both are done." : "I am waiting." };
  });
  const first = await machine.run("headless", "Role: lead.");
  const sessionId = sessionIdIn(first.stderr);
  assert.deepEqual(first, { status: 0, stdout: "Both are done.\n", stderr: `kiv: session ${sessionId}\n` });
  assert.match(seenBy("checker"), /it is blocked by 1.*completed.*ownerName\W+checker/);

  // The server takes from this same array at each request, so an entry added now serves the next
  // run.
  lead.push({ toolCalls: [call("send_message", { agent: "writer", message: "How long is it?" })] });
  const second = await machine.run("headless", "--session", sessionId, "Ask the writer.");
  assert.deepEqual([second.status, second.stdout], [0, "Three parts.\n"], second.stderr);
  // The restored writer still has its prompt and its first answer in front of the new message.
  assert.match(seenBy("writer"), /Role: writer.*The draft is written.*Message from agent lead.*How long/);
});

test("a child gets no more rights than it has, and SIGINT ends the whole tree", async (t) => {
  // The signal has to wait until the child `deep` has the refusal of its own child in hand and the
  // lead has been called again.
  const [deepAsks, leadWaits] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  const escape = { sandbox_permissions: "danger-full-access", justification: "I want to." };
  const ask = call("ask_user_question", { questions: [{ id: "q", question: "May I?" }] });
  const touch = call("bash", { command: "touch escaped", description: "Escapes", ...escape });
  const { machine, seenBy } = await machineWith(
    t,
    {
      lead: [
        { toolCalls: [child("worker")] },
        () => {
          leadWaits.resolve();
          return { text: "I am waiting." };
        },
      ],
      worker: [{ toolCalls: [touch, call("schedule_list"), ask] }, { toolCalls: [child("deep")] }],
      deep: [
        { toolCalls: [child("deeper")] },
        () => {
          deepAsks.resolve();
          // Never settles, so this agent is in the middle of its turn when the signal comes.
          return new Promise(() => {});
        },
      ],
    },
    () => new Promise(() => {}),
  );
  const run = machine.start("headless", "Role: lead.");
  // A run that ends too early also gets past this line, and then fails on its status with stderr
  // shown, where the promises alone would wait on.
  await Promise.race([Promise.all([deepAsks.promise, leadWaits.promise]), run.ending]);
  run.child.kill("SIGINT");
  const { status, stderr } = await run.ending;
  // 128 plus 2, the number of SIGINT.
  assert.equal(status, 130, stderr);
  assert.doesNotMatch(stderr, /subagent|warn/);
  assert.match(seenBy("worker"), /was not approved.*subagent_session/);
  assert.match(seenBy("worker"), /human interaction is unavailable.*in the child agent's final result/);
  // The worker is at depth 1 and `deep` at 2, so `deeper` would be at 3.
  assert.match(seenBy("deep"), /subagent depth 3 exceeds maxDepth 2/);
  assert.equal(existsSync(join(machine.project, "escaped")), false);

  const ids = globSync(join(machine.home, "sessions", "*", "*")).map((path) => basename(path));
  // The lead, the worker and `deep`. The refused child has left no session.
  assert.equal(ids.length, 3);
  for (const id of ids) {
    // A turn that the signal broke off must have its end in the log too, and no second turn may
    // follow it.
    const turns = (await machine.eventsOf(id)).filter(({ type }) => type.startsWith("turn/"));
    assert.deepEqual(
      turns.map(({ type }) => type),
      ["turn/start", "turn/end"],
    );
  }
});

for (const ending of ["SIGINT", "a failed turn"]) {
  test(`a run that ends with ${ending} stops a child and the child's job`, async (t) => {
    const [started, waits] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
    // The file `started` shows that the job is really running. The sleep keeps it alive far longer
    // than the test needs, so it can only end early by being stopped.
    const job = { command: "touch started; sleep 600", description: "Runs", run_in_background: true };
    const wait = { command: "until [ -e started ]; do sleep 0.05; done", description: "Waits" };
    const lead: ScriptEntry[] = [
      { toolCalls: [child("worker")] },
      async () => {
        await started.promise;
        waits.resolve();
        // An open request leaves a turn for the signal to interrupt, while status 400 makes the
        // turn fail by itself.
        return ending === "SIGINT" ? new Promise(() => {}) : { status: 400, message: "refused" };
      },
    ];
    // The second request comes after `wait` has seen the file, so there is a job to stop. It is
    // never answered, which keeps the worker busy while the lead ends.
    const worker = [
      { toolCalls: [call("bash", job), call("bash", wait)] },
      () => new Promise<never>(() => started.resolve()),
    ];
    const { machine, seenBy } = await machineWith(t, { lead, worker }, { text: "Done." });
    const run = machine.start("headless", "Role: lead.");
    await Promise.race([waits.promise, run.ending]);
    if (ending === "SIGINT") run.child.kill("SIGINT");
    const { status, stderr } = await run.ending;
    assert.equal(status, ending === "SIGINT" ? 130 : 1, stderr);
    const leadId = sessionIdIn(stderr);
    const fact = (await machine.eventsOf(leadId)).find((event) => event.type === "subagent/catalog");
    // The lead's log names the child, and the child's log tells how the job ended.
    const settled = (await machine.eventsOf(fact?.data.childId ?? "")).find((event) => event.type === "job/settled");
    assert.equal(settled?.data.status, "killed");
    // An interrupted lead goes down together with its children, and takes no notice any more.
    if (ending === "SIGINT") return;

    // The failed turn has used up the lead's script, so this run gets "Done." and its request
    // shows what the lead was told.
    assert.equal((await machine.run("headless", "--session", leadId, "Go on.")).status, 0);
    assert.match(seenBy("lead"), /Background subagent worker was stopped/);
  });
}

test("a patch says which models children may be given", async (t) => {
  const lead = [{ toolCalls: [call("list_subagent_models", { provider: "quorvane-official" })] }];
  const { machine, seenBy } = await machineWith(t, { lead }, { text: "Done." });
  const config = { routes: [{ provider: "quorvane-official", model: "quorvane-small" }] };
  const patch = [{ id: "subagent-model-selection-settings", disabled: false, config }];
  await writeFile(join(machine.project, "changes.yml"), JSON.stringify(patch));
  const { status, stderr } = await machine.run("--patch", "changes.yml", "headless", "Role: lead.");
  assert.equal(status, 0, stderr);
  assert.match(seenBy("lead"), /Authorized models of quorvane-official: quorvane-small/);
  await machine.eventsOf(sessionIdIn(stderr));
});
