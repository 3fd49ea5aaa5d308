/*
 * Starts the real program against a local model server and checks how it reports what a person or
 * a damaged disk got wrong. One table of cases runs side by side, each on a machine of its own,
 * and holds every failure to status 1, an empty stdout and a single line on stderr. Another test
 * reads both help texts. The last one makes a sound session first, then damages its log in two
 * ways and expects the run to refuse it without touching the file.
 */
import assert from "node:assert/strict";
import { globSync } from "node:fs";
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { startModelServer } from "@quorvane-ai/kiv-llm-quorvane/test-server";
import { Machine, sessionIdIn } from "./kiv-program.ts";

test("what a person gets wrong is answered by one message that says what to do", async (t) => {
  // This handler gives either a text or a 404, so the 401 that the wrong key expects has to come
  // from the server before it gets here.
  await using server = await startModelServer({
    otherwise: ({ body }) =>
      body.model === "quorvane-1"
        ? { text: "Hello." }
        : { status: 404, type: "not_found_error", message: `model: ${JSON.stringify(body.model)}` },
  });
  // The rest of the environment stays, so the cases built on this fail for the key alone.
  const { QUORVANE_API_KEY: _, ...withoutKey } = server.environment;
  // With no retries, the first refused connection is the result, and the case needn't sit through
  // a wait.
  const closed = 'baseURL: "http://127.0.0.1:1024/v1", retryPolicy: { maxRetries: 0 }';
  // An empty patch means that the run gets no --patch at all. The patterns have no s flag, so a
  // `.*` in them can't cross a line: for "neither", both exports must stand in the same line, the
  // key first.
  const cases: [name: string, environment: Record<string, string>, patch: string, args: string[], message: RegExp][] = [
    ["no key", withoutKey, "", ["headless", "Hi"], /there is no API key; export QUORVANE_API_KEY/],
    [
      "no address",
      { QUORVANE_API_KEY: "sk" },
      "",
      ["headless", "Hi"],
      /there is no address .*export QUORVANE_BASE_URL/,
    ],
    ["neither", {}, "", ["headless", "Hi"], /export QUORVANE_API_KEY.*export QUORVANE_BASE_URL/],
    ["a wrong key", { ...withoutKey, QUORVANE_API_KEY: "sk" }, "", ["headless", "Hi"], /HTTP 401.*; check the API key/],
    [
      "an unknown model",
      server.environment,
      "- { id: headless, config: { model: quorvane-99 } }",
      ["headless", "Hi"],
      /model: "quorvane-99"; check the name of the model/,
    ],
    [
      "a refused connection",
      server.environment,
      `- { id: llm-quorvane-api-key, config: { ${closed} } }`,
      ["headless", "Hi"],
      /ECONNREFUSED.*; check the network and the address http:\/\/127\.0\.0\.1:1024\/v1/,
    ],
    ["no front end", server.environment, "- { id: headless, disabled: true }", ["headless", "Hi"], /is disabled; /],
    ["no prompt", server.environment, "", ["headless", " "], /there is no prompt .*"kiv headless --help"/],
    ["an unknown option", server.environment, "", ["headless", "--frob", "Hi"], /unknown option '--frob'; /],
    ["an empty session id", server.environment, "", ["headless", "--session", "", "Hi"], /--session needs the id/],
    [
      "an unknown session",
      server.environment,
      "",
      ["headless", "--session", "x", "Hi"],
      /session "x" not found; .* \S+home.sessions/,
    ],
    ["an unknown profile", server.environment, "", ["nosuch", "Hi"], /profile "nosuch" does not exist; create it with/],
    ["a prompt for a profile", server.environment, "", ["hi", "there"], /kiv headless "hi there"/],
    ["a quoted prompt for a profile", server.environment, "", ["read a/b.txt"], /kiv headless "read a.b.txt"/],
  ];
  // The cases share the server but no directory, which is what lets them run at the same time.
  await Promise.all(
    cases.map(async ([name, environment, patch, args, message]) => {
      const machine = await Machine.create(t, environment);
      const options = patch === "" ? [] : ["--patch", join(machine.project, "changes.yml")];
      await writeFile(join(machine.project, "changes.yml"), patch);
      const { status, stdout, stderr } = await machine.run(...options, ...args);
      // Stdout must stay empty on a failure, so that a script which reads it never takes an error
      // for an answer.
      assert.deepEqual([status, stdout], [1, ""], `${name}: ${stderr}`);
      // Some cases fail only after a session has begun and its id was printed. Where that line is
      // absent, the replacement changes nothing.
      const messages = stderr.replace(/^kiv: session [\w-]{36}\n/, "");
      assert.match(messages, message, name);
      // Without the m and s flags, `.` stops at a line break and `$` matches only at the very end,
      // so a second line or a stack trace fails here.
      assert.match(messages, /^kiv: .*\n$/, `${name}: ${stderr}`);
    }),
  );
});

test("both help texts name the variables and show an example", async (t) => {
  const machine = await Machine.create(t);
  for (const args of [["--help"], ["headless", "--help"]]) {
    const { status, stdout } = await machine.run(...args);
    assert.equal(status, 0);
    // The s flag lets `.*` run across lines. The order counts too: the address, the key, the home,
    // then the example.
    assert.match(stdout, /QUORVANE_BASE_URL.*QUORVANE_API_KEY.*KIV_HOME.*Example:.*kiv headless "/s);
  }
});

test("a session that can't be read is reported and stays as it is", async (t) => {
  await using server = await startModelServer({ otherwise: { text: "Hello." } });
  const machine = await Machine.create(t, server.environment);
  const sessionId = sessionIdIn((await machine.run("headless", "Hi")).stderr);
  // The directory between `sessions` and the id isn't known here, hence the star.
  const [path = ""] = globSync(join(machine.home, "sessions", "*", sessionId, "v4.jsonl"));
  const sound = await readFile(path, "utf8");
  // eventsOf leaves out the header, so this counts events alone and serves as the number of the
  // one to be added.
  const seq = (await machine.eventsOf(sessionId)).length;
  const stray = { seq, time: 1, type: "image/offload", data: { targets: [{ seq: 0, imageIndexes: [0] }] } };
  // The first damage breaks the JSON of a line, and the message must name the file. The second is
  // a well-formed line whose target, event 0, is refused, so the message must name the event. Both
  // start from the sound text and so hold one fault each.
  const cases: [broken: string, named: string][] = [
    [sound.replace('"seq":3', '"seq":x'), path],
    [`${sound}${JSON.stringify(stray)}\n`, "image/offload: seq 0"],
  ];
  for (const [broken, named] of cases) {
    await writeFile(path, broken);
    const { status, stdout } = await machine.run("headless", "--json", "--session", sessionId, "Again");
    const outcome = JSON.parse(stdout) as { sessionId: string; error: { message: string; code: string } };
    assert.deepEqual([status, outcome.sessionId, outcome.error.code], [1, sessionId, "SESSION_CORRUPT"]);
    assert.ok(outcome.error.message.includes(named), outcome.error.message);
    // A failed run may neither repair the log nor append to it, or the evidence of what went wrong
    // would be lost.
    assert.equal(await readFile(path, "utf8"), broken);
  }
  // The one request is that of the first run. Neither damaged session got as far as the model.
  assert.equal(server.requests.length, 1);
});
