/*
 * Checks whole runs on providers other than Quorvane's, with a local server answering in place of
 * their endpoints. A table pairs wires with providers, models and paths; helpers turn it into
 * provider configuration, lay out the project and write a patch file that the returned command
 * line names. Tests queue answers on the server, run that command and examine the requests
 * received, the output and the session's events. Further tests cover routes that can't be served,
 * the masking of keys, signing in, and which modules a run on Quorvane's own route loads.
 */
import assert from "node:assert/strict";
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test, type TestContext } from "node:test";
import { type ModelServer, ONE_PIXEL_PNG, startModelServer } from "@quorvane-ai/kiv-llm-client/testing";
import { startModelServer as startQuorvaneServer } from "@quorvane-ai/kiv-llm-quorvane/test-server";
import { Machine, sessionIdIn } from "./kiv-program.ts";

/** A provider of the catalog for each wire, with a model and the path of its endpoint on the local server. */
const WIRES = [
  { wire: "messages", provider: "anthropic", model: "claude-haiku-4-5", path: "" },
  { wire: "chat", provider: "openai-chat", model: "gpt-5.5", path: "/v1" },
  { wire: "responses", provider: "openai", model: "gpt-5.5", path: "/v1" },
  { wire: "azure", provider: "azure-openai", model: "gpt-5.5", path: "/openai/v1" },
  { wire: "subscription", provider: "openai-codex", model: "gpt-5.5", path: "/backend-api" },
  { wire: "gemini", provider: "google", model: "gemini-3.8-flash", path: "/v1beta" },
];

/**
 * One reply that reasons and reads both files machineFor has put into the project, so the request
 * after it has to carry reasoning, a text result and an image.
 */
const TOOL_ROUND = {
  reasoning: "I have to look.",
  toolCalls: [
    { name: "read", arguments: { file_path: "notes.txt" } },
    { name: "read_image", arguments: { file_path: "dot.png" } },
  ],
};

/** The arguments of a run on this route and model. */
async function patched(machine: Machine, omni: object, headless: object, ...rows: object[]): Promise<string[]> {
  // Each call overwrites the same file, so a command returned earlier would run with the latest
  // configuration. Finish one run before patching the same machine for another.
  const patch = [{ id: "llm-omni", config: omni }, { id: "headless", config: headless }, ...rows];
  await writeFile(join(machine.project, "changes.yml"), JSON.stringify(patch));
  return ["--patch", "changes.yml", "headless"];
}

/** It has none of Quorvane's variables. */
async function machineFor(t: TestContext, server: ModelServer): Promise<Machine> {
  // LOCAL holds the plain API key, PLAN an access token granted by the server's account. everyWire
  // names these two variables in its routes.
  const machine = await Machine.create(t, { LOCAL: server.apiKey, PLAN: server.account.grant().access });
  await writeFile(join(machine.project, "notes.txt"), "one\ntwo\n");
  await writeFile(join(machine.project, "dot.png"), Buffer.from(ONE_PIXEL_PNG, "base64"));
  return machine;
}

function everyWire(server: ModelServer): object {
  // The routes are keyed by provider, so no two rows of the table may share one. For the chat wire
  // the address becomes the server's origin plus "/v1". The subscription wire reads the account's
  // token, the others the API key.
  const routes = WIRES.map(({ wire, provider, path }) => {
    const apiKeyEnv = wire === "subscription" ? "PLAN" : "LOCAL";
    // Delays of 1 ms let the provoked retries pass without slowing the tests.
    const retryPolicy = { initialDelayMs: 1, maxDelayMs: 1 };
    return [provider, { baseURL: server.origin + path, apiKeyEnv, reasoning: "low", retryPolicy }] as const;
  });
  return { providers: Object.fromEntries(routes) };
}

test("each wire carries reasoning, tools and an image, and survives failures", { concurrency: 3 }, async (all) => {
  // Each wire gets a server and a machine of its own, so the three subtests that may run at once
  // don't take each other's answers.
  const runs = WIRES.map(({ wire, provider, model }) =>
    all.test(wire, async (t) => {
      // The answers are used up in this order: the 429 causes a first retry, the tool round
      // follows, the cut stream causes a second retry, and the fourth request gets the full text.
      // The stalled fifth is left for the interrupted run at the end.
      await using server = await startModelServer({
        answers: [
          { status: 429, type: "rate_limit_error", message: "slow down" },
          TOOL_ROUND,
          { text: "Half an", end: "cut" },
          { text: "Two lines and a dot." },
          { text: "Never", end: "stall" },
        ],
      });
      const machine = await machineFor(t, server);
      const command = await patched(machine, everyWire(server), { provider, model });

      const { status, stdout, stderr } = await machine.run(...command, "What is here?");
      assert.deepEqual([status, stdout], [0, "Two lines and a dot.\n"], stderr);
      assert.match(stderr, /kiv: reasoning:\nI have to look\./);
      assert.deepEqual([...new Set(server.requests.map((request) => request.wire))], [wire]);
      // Index 3 is the request repeated after the cut stream. It must hold the results of both
      // tool calls again.
      const lastRequest = JSON.stringify(server.requests[3]?.body);
      assert.match(lastRequest, /one.*two/);
      // Several beginnings of image data are accepted, so the test doesn't fix the format in which
      // the preview is sent.
      assert.match(lastRequest, /request preview 1x1px.*(?:iVBOR|\/9j\/|UklGR)/);
      const events = await machine.eventsOf(sessionIdIn(stderr));
      assert.equal(events.filter(({ type }) => type === "llm/retry").length, 2);
      // The part [^]* also crosses line breaks, which a dot would not; the two notices stand on
      // different lines.
      assert.match(stderr, /trying again, because: 429 .*slow down[^]*trying again, because: the stream ended/);

      const { child, ending } = machine.start(...command, "--session", sessionIdIn(stderr), "And then?");
      // Waiting for the fifth request makes sure that the signal comes while the stalled reply is
      // open. That reply must then count as not answered, and the run must end with 130.
      const { answered } = await server.received(5);
      child.kill("SIGINT");
      assert.equal(await answered, false);
      assert.equal((await ending).status, 130);
    }),
  );
  await Promise.all(runs);
});

// The server is shared by the wires here, so they run one after the other, and each must use up
// its five answers before the next ones are queued.
test("each protocol's overflow is compacted, and the signed round after it is still taken", async (t) => {
  const overflows = new Map([
    ["messages", "prompt is too long: 213462 tokens > 200000 maximum"],
    ["chat", "This model's maximum context length is 272000 tokens."],
    ["responses", "Your input exceeds the context window of this model."],
    ["gemini", "The input token count (1200000) exceeds the maximum number of tokens allowed (1048576)."],
  ]);
  await using server = await startModelServer();
  const machine = await machineFor(t, server);
  // 300 lines of 21 characters make 6300, against 8 in the file that machineFor writes, so the two
  // reading rounds leave compaction something to shorten.
  await writeFile(join(machine.project, "notes.txt"), "A line of the notes.\n".repeat(300));
  for (const { wire, provider, model } of WIRES) {
    const message = overflows.get(wire);
    // The azure and subscription wires have no message in the map and are skipped.
    if (message === undefined) continue;
    // Two tool rounds build up a history, the third request is refused as too long, "They read."
    // answers the request for a summary, and "Done." answers the compacted history. The last
    // request must therefore show the summary followed by a round that was kept with its reasoning
    // or signature.
    server.answers.push(TOOL_ROUND, TOOL_ROUND, { status: 400, message }, { text: "They read." }, { text: "Done." });
    const command = await patched(machine, everyWire(server), { provider, model });
    const { status, stdout, stderr } = await machine.run(...command, "Read twice.");
    assert.deepEqual([status, stdout], [0, "Done.\n"], stderr);
    // Gemini's signature is on the call, and a call that has lost it goes with the word "skip…".
    const signedRound = /They read\..*(?:I have to look|"thoughtSignature":"(?!skip))/;
    assert.match(JSON.stringify(server.requests.at(-1)?.body), signedRound, wire);
  }
});

test("a session moves from wire to wire, and no server refuses its history", async (t) => {
  await using server = await startModelServer();
  const machine = await machineFor(t, server);
  let session: string[] = [];
  // The first wire comes again at the end, so it also has to accept a history written by the five
  // others.
  for (const { wire, provider, model } of [...WIRES, ...WIRES.slice(0, 1)]) {
    server.answers.push(TOOL_ROUND, { reasoning: "That will do.", text: `Seen on ${wire}.` });
    const command = await patched(machine, everyWire(server), { provider, model });
    const { status, stdout, stderr } = await machine.run(...command, ...session, "Look again.");
    assert.deepEqual([status, stdout, server.requests.at(-1)?.wire], [0, `Seen on ${wire}.\n`, wire], stderr);
    // The first run opens the session, and each later one continues it under the id that the run
    // before printed.
    session = ["--session", sessionIdIn(stderr)];
  }
  // Seven runs of two requests each make 14. A refusal or a retry would raise the number.
  assert.equal(server.requests.length, 14);
  assert.match(JSON.stringify(server.requests.at(-1)?.body), /Seen on messages.*Seen on chat.*Seen on gemini/);
});

test("a route that can't be served fails alone, and no key shows anywhere", async (t) => {
  const listing = { name: "bash", arguments: { command: "env", description: "Lists the variables" } };
  // The run on the odd route must fail before it asks the server, or it would take the first of
  // these two answers from the good one.
  await using server = await startModelServer({ answers: [{ toolCalls: [listing] }, { text: "Done." }] });
  // GEMINI_API_KEY isn't named in the patch: the empty google route takes it from the catalog.
  // UNUSED belongs to the route that fails. Both must stay hidden like the key in use.
  const keys = { MINE: server.apiKey, UNUSED: "unused-route-value", GEMINI_API_KEY: "catalog-route-value" };
  const machine = await Machine.create(t, { ...keys, HARMLESS: "in plain sight" });
  const endpoint = { baseURL: server.baseURL, models: [{ id: "m" }] };
  const providers = {
    good: { ...endpoint, api: "openai-completions", apiKeyEnv: "MINE", headers: { "X-Gate": "gate-value" } },
    odd: { ...endpoint, api: "smoke-signals", apiKeyEnv: "UNUSED" },
    google: {},
  };

  const odd = await machine.run(...(await patched(machine, { providers }, { provider: "odd", model: "m" })), "Hello");
  assert.equal(odd.status, 1);
  assert.match(
    odd.stderr,
    /"odd" names api "smoke-signals", .* protocols are anthropic-messages, openai-completions, /,
  );

  const command = await patched(machine, { providers }, { provider: "good", model: "m" });
  const good = await machine.run(...command, "Hello");
  assert.deepEqual([good.status, good.stdout, server.requests[0]?.headers["x-gate"]], [0, "Done.\n", "gate-value"]);
  const log = JSON.stringify(await machine.eventsOf(sessionIdIn(good.stderr)));
  // The harmless variable proves that env ran and its output was logged. Without it, finding no
  // key in the log would mean nothing.
  assert.match(log, /HARMLESS=in plain sight/);
  const dump = await machine.run("--dump-config", ...command);
  assert.match(dump.stdout, /X-Gate: "\*\*\*"/, dump.stderr);
  const shown = [log, dump.stdout, odd.stderr, good.stderr].join("\n");
  // Keeping the values that were found, and not just a boolean, lets a failure show which one
  // leaked.
  const leaked = [...Object.values(keys), "gate-value"].filter((key) => shown.includes(key));
  assert.deepEqual(leaked, []);
});

test("a configuration that is refused still keeps its keys from commands", async (t) => {
  const listing = { name: "bash", arguments: { command: "env", description: "Lists the variables" } };
  // The patch chooses no route for the run, so Quorvane's server, set through the environment,
  // answers even though the configuration of the other providers is refused.
  await using server = await startQuorvaneServer({ answers: [{ toolCalls: [listing] }, { text: "Done." }] });
  // The same value stands in two variables, in the malformed headers and in the row that can't be
  // loaded, so a single search covers these places.
  const keys = { MINE: "hidden-value", GEMINI_API_KEY: "hidden-value" };
  const machine = await Machine.create(t, { ...server.environment, ...keys, HARMLESS: "in plain sight" });
  const providers = { spoiled: { headers: "X-Gate: hidden-value" }, mine: { apiKeyEnv: "MINE" }, google: null };
  const unloadable = { insert: [{ name: "./missing.mjs", config: { gate: [{ key: "hidden-value" }], on: true } }] };
  const command = await patched(machine, { providers }, {}, unloadable);

  const { stdout, stderr } = await machine.run(...command, "Hello");
  assert.equal(stdout, "Done.\n", stderr);
  assert.match(stderr, /providers.spoiled.headers expected object/);
  const log = JSON.stringify(await machine.eventsOf(sessionIdIn(stderr)));
  assert.match(log, /HARMLESS=in plain sight/);
  const dump = await machine.run("--dump-config", ...command);
  assert.deepEqual(
    [log, stderr, dump.stdout, dump.stderr].map((text) => text.includes("hidden-value")),
    [false, false, false, false],
  );
  // Masking replaces the nested string but keeps the structure and the boolean beside it.
  assert.match(dump.stdout, /- key: "\*\*\*"\n +on: true/);
  assert.match(dump.stderr, /missing\.mjs.* is masked/);
});

/** Signs in as a person with a browser would, and ends the process before any model is asked. */
const SIGN_IN_PLUGIN = `
export const inject = ["authorization"];
export function apply(ctx) {
  ctx.on("agent/pre-step", async () => {
    const { kind } = await ctx.authorization.authorize("llm-omni/openai-codex", {
      notify: ({ url }) => void (url && fetch(url)),
      prompt: () => new Promise(() => {}),
    });
    console.log(kind);
    process.exit(0);
  }, { prepend: true });
}`;

// The plugin fetches the sign-in address itself and leaves prompts pending forever. Its handler is
// put first and exits the process before the step goes on, so sign-in runs add nothing to the
// count of model requests.
test("a sign-in serves the next run, and is refreshed once it has expired", async (t) => {
  await using server = await startModelServer({ otherwise: { text: "Hello." } });
  const machine = await Machine.create(t);
  await writeFile(join(machine.project, "sign-in.mjs"), SIGN_IN_PLUGIN);
  const omni = { subscription: server.account.settings, providers: { "openai-codex": {} } };
  const route = { provider: "openai-codex", model: "gpt-5.5" };
  const signIn = async (): Promise<void> => {
    const command = await patched(machine, omni, route, { insert: [{ name: "./sign-in.mjs" }] });
    const { stdout, stderr } = await machine.run(...command, "Sign in.");
    assert.equal(stdout, "authorized\n", stderr);
  };
  const ask = async () => machine.run(...(await patched(machine, omni, route)), "Hello?");
  // Counts the requests to the server whose content asks for a refresh, also those it refuses.
  const refreshes = () => server.otherRequests.filter(({ content }) => content.includes("=refresh_token")).length;

  assert.match((await ask()).stderr, /"openai-codex" has no credential; sign in/);
  await signIn();
  assert.deepEqual([(await ask()).stdout, refreshes()], ["Hello.\n", 0]);

  // A lifetime of 0 seconds makes the token of the next sign-in expire at once. The lifetime is
  // raised again before the next question, so that the refreshed token lasts.
  server.account.tokenSeconds = 0;
  await signIn();
  server.account.tokenSeconds = 3600;
  assert.deepEqual([(await ask()).stdout, refreshes()], ["Hello.\n", 1]);
  // The count stays at 1 because the refreshed token was stored for later runs. The three model
  // requests are those of the three answered questions; the first one, without a credential, sent
  // none.
  assert.deepEqual([(await ask()).stdout, refreshes(), server.requests.length], ["Hello.\n", 1, 3]);

  server.account.revoke();
  const refused = await ask();
  // The refresh tried after the revocation is the second one counted. Its refusal ends the run
  // with status 1.
  assert.deepEqual([refused.status, refreshes()], [1, 2]);
  assert.match(refused.stderr, /invalid_grant.*Sign in to ChatGPT again/);
});

test("a run on Quorvane's route loads neither wires nor catalog", async (t) => {
  await using server = await startQuorvaneServer({ answers: [{ text: "Hello." }] });
  // Node loads the module named here before the program itself, so the hook file must exist before
  // the run starts. The hook appends the URL of each module to loads.txt.
  const machine = await Machine.create(t, { ...server.environment, NODE_OPTIONS: "--import=./note-loads.mjs" });
  await writeFile(
    join(machine.project, "note-loads.mjs"),
    `import { appendFileSync } from "node:fs";
    import { registerHooks } from "node:module";
    registerHooks({ load: (url, context, next) => (appendFileSync("loads.txt", url + "\\n"), next(url, context)) });`,
  );
  assert.equal((await machine.run("headless", "Hello?")).stdout, "Hello.\n");
  const loads = await readFile(join(machine.project, "loads.txt"), "utf8");
  // Finding the plugin's own module shows that the hook worked, which the check for absent modules
  // relies on.
  assert.match(loads, /kiv-llm-omni\/src\/plugin/);
  // The pattern takes the whole line, so a failure shows the URL of the module that was loaded.
  assert.equal(/.*kiv-llm-(?:client|omni\/src\/call).*/.exec(loads)?.[0], undefined);
});
