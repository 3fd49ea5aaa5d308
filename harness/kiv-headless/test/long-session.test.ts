/*
 * Puts sessions under pressure from too much text and too many images, and checks that what is
 * sent stays within the limits and the log stays whole. The model server counts tokens its own way
 * and can refuse a request, which drives compaction from outside. One test kills the program
 * during a summary and continues in a new process. The last one follows which images each request
 * still carries.
 */
import assert from "node:assert/strict";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { type SeenRequest, type ServerAnswer, startModelServer } from "@quorvane-ai/kiv-llm-quorvane/test-server";
import type { SessionEvent } from "@quorvane-ai/kiv-session";
import sharp from "sharp";
import { Machine, sessionIdIn } from "./kiv-program.ts";

const WINDOW = 20_000;
const SUMMARY = "The files are being read one by one.";
const RULE = "Always answer in rhymes.";

/**
 * Looks at the last message only, since that is where the request for a summary stands.
 */
const isSummaryCall = ({ messages }: SeenRequest): boolean =>
  JSON.stringify(messages.at(-1)).includes("about to be replaced by a summary");
const countOf = (events: readonly SessionEvent[], type: string): number =>
  events.filter((event) => event.type === type).length;

/** A model with a tokenizer of its own, which the harness's estimate falls short of. */
function withinWindow(request: SeenRequest, answer: () => ServerAnswer): ServerAnswer {
  // Three characters make a token: 60,000 are 20,000 tokens and just fit, while one more gives
  // 20,001 and is refused.
  const tokens = Math.ceil(request.content.length / 3);
  // `answer` isn't called on a refusal, so a refused request uses up no step of the task and the
  // same step comes when it is sent again.
  if (tokens > WINDOW) return { status: 400, message: `prompt is too long: ${tokens} tokens > ${WINDOW} maximum` };
  return { ...answer(), usage: { input_tokens: tokens, output_tokens: 20 } };
}

/** Writes the patch that sets the route's options, and answers the arguments of a run with it. */
async function patched(machine: Machine, route: object, ...rows: object[]): Promise<string[]> {
  // The row for the route is always there. A test adds rows of its own after it.
  const patch = [{ id: "llm-quorvane-api-key", config: route }, ...rows];
  // JSON is valid YAML, so no other writer is needed.
  await writeFile(join(machine.project, "changes.yml"), JSON.stringify(patch));
  // A relative path will do, because the program is started in the project.
  return ["--patch", "changes.yml", "headless"];
}

/**
 * The source of a plugin that the test writes into the project. Its tool is marked as deferred, so
 * the model hears of it through a message, and that message has to survive compaction.
 */
const DEFERRED_TOOL = `export const inject = ["tools"];
  export function apply(ctx) {
    ctx.tools.register({
      name: "stamp",
      description: "Stamps the report.",
      deferLoading: true,
      parameters: { type: "object", properties: {} },
      output: { schema: { type: "string" }, render: (_, text) => [{ type: "text", text }] },
      execute: async () => "stamped",
    });
  }`;

// The server takes 20,000 tokens in both cases. In the second the harness is told 40,000, so it
// learns of the real limit only by being refused.
for (const [when, contextWindow] of [
  ["before the window is full", WINDOW],
  ["when the server refuses what its model was said to take", 2 * WINDOW],
] as const) {
  test(`a task of 60 tool calls is compacted ${when}, and keeps its instructions and tools`, async (t) => {
    let calls = 0;
    let refusals = 0;
    const work = (): ServerAnswer => {
      if (calls === 60) return { text: "All read." };
      // Two calls to an answer make 30 answers. The last one raises the count from 58 to 60 and
      // pairs a read with the deferred tool, by which time the history has been compacted.
      calls += 2;
      const read = { name: "read", arguments: { file_path: "page.txt" } };
      return { toolCalls: [read, calls === 60 ? { name: "stamp" } : read] };
    };
    await using server = await startModelServer({
      otherwise: (request) => {
        // Summary calls are held to the same window, so a request for a summary can be refused as
        // well.
        const answer = withinWindow(request, isSummaryCall(request) ? () => ({ text: SUMMARY }) : work);
        if ("status" in answer) refusals += 1;
        return answer;
      },
    });
    const machine = await Machine.create(t, server.environment);
    // About 2,050 characters a read. The 59 reads come to some 40,000 tokens by the server's
    // count, twice the window, so the task can't end without compaction.
    await writeFile(join(machine.project, "page.txt"), "Some words that fill a line of the page.\n".repeat(50));
    await writeFile(join(machine.project, "AGENTS.md"), RULE);
    await writeFile(join(machine.project, "stamp.mjs"), DEFERRED_TOOL);
    const models = [{ id: "quorvane-1", contextWindow, toolUpdate: "in-history" }];
    const command = await patched(machine, { models }, { insert: [{ name: "./stamp.mjs" }] });

    // The server would refuse a call without its result, and that would end the run.
    const { status, stdout, stderr } = await machine.run(...command, "Read the page again and again.");
    assert.deepEqual([status, stdout], [0, "All read.\n"], stderr);
    assert.doesNotMatch(stderr, /compaction failed/);
    // Reading the log checks the relationships of its events.
    const events = await machine.eventsOf(sessionIdIn(stderr));
    const results = events.filter((event) => event.type === "tool/result");
    // One result for each call and none with an error: compaction has neither lost a call nor run
    // one twice.
    assert.deepEqual([results.length, results.filter(({ data }) => data.error)], [60, []]);
    assert.ok(countOf(events, "compaction/summary") >= 2);
    // Refusals must occur when the stated window is too large, and must not when it is right.
    assert.equal(refusals > 0, contextWindow > WINDOW);
    // Refused requests are checked too. Calls for a summary are left out, as their content is of
    // another kind.
    for (const request of server.requests.filter((request) => !isSummaryCall(request))) {
      const sent = JSON.stringify(request.messages);
      // Splitting at the rule gives one part more than it has occurrences. Two would mean that
      // compaction added it while the old one was still there.
      assert.equal(sent.split(RULE).length - 1, 1, "the instructions are there, once");
      assert.match(sent, /The tool stamp can be used now/);
    }
  });
}

test("after a crash during the summary call, the next run compacts again", async (t) => {
  const summarising = Promise.withResolvers<void>();
  // The second answer claims 17,000 of the 20,000 tokens, which brings on compaction before the
  // next request. The third stalls after its first words, and that is where the program is killed.
  // The fourth and fifth are for the next run.
  await using server = await startModelServer({
    answers: [
      { toolCalls: [{ name: "read", arguments: { file_path: "page.txt" } }] },
      {
        toolCalls: [{ name: "read", arguments: { file_path: "page.txt" } }],
        usage: { input_tokens: 17_000, output_tokens: 9 },
      },
      () => (summarising.resolve(), { text: "The files", end: "stall" }),
      { text: SUMMARY },
      { text: "Going on." },
    ],
  });
  const machine = await Machine.create(t, server.environment);
  await writeFile(join(machine.project, "page.txt"), "Some words that fill a line of the page.\n".repeat(150));
  const command = await patched(machine, { models: [{ id: "quorvane-1", contextWindow: WINDOW }] });
  const { child, ending } = machine.start(...command, "Read the page twice.");
  // If the program ends without asking for a summary, the test goes on and fails at the log.
  await Promise.race([summarising.promise, ending]);
  child.kill("SIGKILL");
  const sessionId = sessionIdIn((await ending).stderr);
  // The start is written before the summary is asked for, and the kill leaves it without an end.
  assert.equal((await machine.eventsOf(sessionId)).at(-1)?.type, "compaction/start");

  const next = await machine.run(...command, "--session", sessionId, "Go on.");
  assert.deepEqual([next.status, next.stdout], [0, "Going on.\n"], next.stderr);
  // Two reads, the summary that was cut off, the summary made anew, and the answer to "Go on.".
  assert.deepEqual(server.requests.map(isSummaryCall), [false, false, true, true, false]);
  assert.ok(JSON.stringify(server.requests.at(-1)?.messages[0]).includes(SUMMARY));
  const ends = (await machine.eventsOf(sessionId)).filter((event) => event.type === "compaction/end");
  // The abandoned compaction is closed with an error, and the new one ends without. Each start
  // thus has its end in the log.
  assert.deepEqual(
    ends.map(({ data }) => data.error !== undefined),
    [true, false],
  );
});

test("one image too many offloads the oldest, without a retry and for good", async (t) => {
  const colours = ["red", "green", "blue"];
  await using server = await startModelServer({
    answers: colours.map((colour) => ({
      toolCalls: [{ name: "read_image", arguments: { file_path: `${colour}.png` } }],
    })),
    otherwise: { text: "Seen." },
  });
  const machine = await Machine.create(t, server.environment);
  for (const background of colours) {
    const image = sharp({ create: { width: 8, height: 8, channels: 3, background } });
    await image.toFile(join(machine.project, `${background}.png`));
  }
  const models = [{ id: "quorvane-1", inputModalities: ["text", "image"] }];
  // Two images at most, and offloading goes by single images, so the third picture pushes out
  // exactly one.
  const command = await patched(machine, { models, maxImagesPerRequest: 2, imageOffloadCountQuantum: 1 });

  const first = await machine.run(...command, "Look at the three pictures.");
  assert.deepEqual([first.status, first.stdout], [0, "Seen.\n"], first.stderr);
  const sessionId = sessionIdIn(first.stderr);
  assert.equal((await machine.run(...command, "--session", sessionId, "And now?")).status, 0);

  const events = await machine.eventsOf(sessionId);
  // Counted over both runs. The limit is known beforehand, so no request has to fail first, and
  // the second run finds the offload in the log and adds none.
  assert.deepEqual([countOf(events, "image/offload"), countOf(events, "llm/retry")], [1, 0]);
  const imagesIn = (value: unknown): number => JSON.stringify(value).split('"type":"image"').length - 1;
  // The first three requests carry 0, 1 and 2 images. With blue it would be 3, so red goes. The
  // fifth request is that of the second run.
  assert.deepEqual(
    server.requests.map(({ messages }) => imagesIn(messages)),
    [0, 1, 2, 2, 2],
  );
  // After the prompt and the first call, the third message holds the result with red, the oldest
  // image.
  const [before, afterRestart] = server.requests.slice(-2).map(({ messages }) => messages[2]?.content[0]);
  assert.match(JSON.stringify(before), /red\.png.*omitted/);
  // The text in place of the image must be the same after a restart, so that the earlier history
  // is sent unchanged.
  assert.deepEqual(afterRestart, before);
});
