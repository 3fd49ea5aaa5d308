/*
 * Checks what the model gets back from tools that need a person, first in a run where nobody
 * answers and then with a plugin that plays the person. The scripted machine returns the tool
 * results in call order along with the session's events, and keeps the requests, which show the
 * tools on offer and what the model learns.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { call, scriptedMachine } from "./scripted-calls.ts";

const ask = call("ask_user_question", {
  questions: [{ id: "tea", question: "Which?", options: [{ label: "Green" }] }],
});

/** A person who takes the first option of each question, and dismisses each card. */
const PERSON = `
export const inject = ["actionCards"];
export function apply(ctx) {
  ctx.on("user-questions/request", async ({ questions }) => ({
    answers: questions.map(({ id, options }) => ({ id, selected: [options[0].label] })),
  }));
  const cards = ctx.actionCards;
  cards.register({
    action: "brew",
    skill: "brewing",
    details: { parse: (details) => details },
    invitation: "Invite the user to click Brew.",
    verbs: {},
    openPhases: [],
    statusGuidance: "Never offer a dismissed tea again.",
  });
  ctx.on("agent/pre-step", async ({ agent }, next) => {
    for (const proposal of Object.values(cards.view(agent.session).proposals)) {
      await cards.dismiss(agent, cards.kindOf(proposal.action), proposal);
    }
    return next();
  });
}`;

test("alone, the model keeps its list, gets no answer and is offered no card", async (t) => {
  const { run, requests } = await scriptedMachine(t);
  const todos = (second: string) => [
    { content: "Boil", status: "in_progress" },
    { content: "Pour", status: second },
  ];
  // The second list has both tasks in progress, which breaks the limit of one. The results come in
  // call order: 0 is the question, 1 the accepted list, 2 the refused one.
  const writes = ["pending", "in_progress"].map((status) => call("todo_write", { todos: todos(status) }));
  const { results, events } = await run([{ toolCalls: [ask, ...writes] }]);
  assert.match(results[0] ?? "", /^NO_ANSWERER .*put the question into your answer/);
  assert.match(results[2] ?? "", /at most one task may be in_progress \(got 2\)/);
  // Only the accepted list may be recorded; the refused call must leave no event behind.
  assert.deepEqual(
    events.flatMap(({ type, data }) => (type === "todo/write" ? [data.todos] : [])),
    [todos("pending")],
  );
  assert.doesNotMatch(
    JSON.stringify(requests[0]?.body.tools),
    /propose_action|str_replace_editor|workspace_dependencies/,
  );
});

test("the model gets a person's answers, and learns that its card was dismissed", async (t) => {
  const { run, write, requests } = await scriptedMachine(t);
  // The plugin has to be in the project before the run that inserts it by its relative path.
  await write("person.mjs", PERSON);
  const propose = call("propose_action", { action: "brew", details: { tea: "Green" } });
  const { results } = await run([{ toolCalls: [ask, propose] }], [{ insert: [{ name: "./person.mjs" }] }]);
  assert.equal(results[0], '{"answers":[{"id":"tea","selected":["Green"]}]}');
  // The plugin dismisses open cards before each step. In the first step there are none; the card
  // proposed there is dismissed before the second request, which must say so. The doubled
  // backslash matches the newline as JSON escapes it.
  assert.match(JSON.stringify(requests[1]?.messages), /click Brew.*\(brew\): dismissed\\nNever offer a dismissed tea/);
});
