/*
 * Runs the harness with a title plugin switched on, against a server that answers title calls and
 * the agent's calls separately. A run doesn't wait for its title, so `withProvider` holds the
 * agent's answer back until the title call is over. The witness plugin or the harness's own
 * warning reports that on stderr, where `run` looks for it and lets the answer go. The tests cover
 * a revised title, a failed call and a stalled one.
 */
import assert from "node:assert/strict";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { type SeenRequest, type ServerAnswer, startModelServer } from "@quorvane-ai/kiv-llm-quorvane/test-server";
import { Machine, sessionIdIn } from "./kiv-program.ts";

/** Tells the test that the title call is over for the harness too: its title is in the log, or its failure on stderr. */
const WITNESS = `export function apply(ctx) {
  ctx.on("session/event", (_, { type, data }) => {
    if (type === "session/title" && data.source.kind === "provider") process.stderr.write("titled\\n");
  });
}`;

const isTitleCall = ({ body }: SeenRequest): boolean => JSON.stringify(body.system).includes("You name conversations");

/** The agent's answer is held back until the title call has ended, or has begun if it is to stall. */
async function withProvider(t: TestContext, id: string, titleAnswers: ServerAnswer[]) {
  // Each run puts a new promise here. The server reads the variable when a request arrives, so a
  // second run is held back again.
  let release = Promise.withResolvers<void>();
  const server = await startModelServer({
    async otherwise(request) {
      if (!isTitleCall(request)) return release.promise.then(() => ({ text: "Done." }));
      const answer = titleAnswers.shift() ?? { text: "Unexpected" };
      // A stalled answer brings neither a title nor a failure, so nothing on stderr would ever
      // release the agent.
      if ("end" in answer) release.resolve();
      return answer;
    },
  });
  t.after(() => server.close());
  const machine = await Machine.create(t, server.environment);
  await writeFile(join(machine.project, "witness.mjs"), WITNESS);
  const patch = [{ id, disabled: false }, { insert: [{ name: "./witness.mjs" }] }];
  await writeFile(join(machine.project, "titles.yml"), JSON.stringify(patch));

  const run = async (...args: string[]) => {
    release = Promise.withResolvers();
    const { child, ending } = machine.start("--patch", "titles.yml", "headless", ...args);
    child.stderr?.on("data", (chunk) => {
      if (/titled|title generation failed/.test(String(chunk))) release.resolve();
    });
    const { status, stdout, stderr } = await ending;
    assert.deepEqual([status, stdout], [0, "Done.\n"], stderr);
    const sessionId = sessionIdIn(stderr);
    const events = await machine.eventsOf(sessionId);
    const titles = events.flatMap(({ type, data }) =>
      type === "session/title" ? `${data.source.kind}: ${data.title}` : [],
    );
    // Drops the session line, the witness's line and empty lines, so whatever else the harness
    // prints counts as a warning.
    const warnings = stderr.split("\n").filter((line) => !/^(kiv: session \S+|titled|)$/.test(line));
    return { sessionId, events, titles, warnings };
  };
  return { server, run };
}

test("the fallback title is followed by the model's, which a later prompt has revised", async (t) => {
  const answers = [{ text: "**Broken build**" }, { text: "Build and release" }];
  const { server, run } = await withProvider(t, "session-title-all-prompts-llm", answers);
  const { sessionId } = await run("Fix the build.");
  const { events, titles, warnings } = await run("--session", sessionId, "Then release it.");
  // The model's first answer was in bold, and its asterisks must not get into the title.
  assert.deepEqual(titles, ["fallback: Fix the build.", "provider: Broken build", "provider: Build and release"]);
  assert.deepEqual(warnings, []);

  // Skips the first title call. The second is given the current title and both prompts.
  const [, revision] = server.requests.filter(isTitleCall);
  assert.deepEqual(JSON.parse(revision?.messages[0]?.content[0]?.text as string), {
    currentTitle: "Broken build",
    messages: ["Fix the build.", "Then release it."],
  });
  assert.equal(revision?.body.tools, undefined);
  // The log covers both runs. There is one title request for each, and the two assistant messages
  // are the agent's own: title answers aren't logged as such, or there would be four.
  const counted = ["session/title-llm-request", "request/header", "assistant/message"];
  assert.deepEqual(
    counted.map((name) => events.filter(({ type }) => type === name).length),
    [2, 1, 2],
  );
  assert.doesNotMatch(
    JSON.stringify(server.requests.findLast((request) => !isTitleCall(request))?.body),
    /Broken build/,
  );
});

test("a title call that fails costs one warning and nothing else", async (t) => {
  const { server, run } = await withProvider(t, "session-title-first-prompt-llm", [{ status: 529, message: "busy" }]);
  const { events, titles, warnings } = await run("Fix the build.");
  // The two requests are the agent's and a single title call, so status 529 isn't tried again.
  assert.deepEqual([titles, warnings.length, server.requests.length], [["fallback: Fix the build."], 1, 2]);
  assert.match(warnings[0] ?? "", /automatic title generation failed: .*busy/);
  assert.ok(!events.some(({ type }) => type === "llm/retry" || type === "assistant/attempt"));
});

test("a run doesn't wait for its title", async (t) => {
  // The agent is released as soon as this answer is handed out. The run must then end well with
  // the fallback title, and without a warning about the open call.
  const { run } = await withProvider(t, "session-title-first-prompt-llm", [{ text: "Broken", end: "stall" }]);
  const { titles, warnings } = await run("Fix the build.");
  assert.deepEqual([titles, warnings], [["fallback: Fix the build."], []]);
});
