/*
 * Runs the transport against in-memory streams, and in the last test against a child process.
 * `conversation` lets a test play the peer: `say` puts a line into the transport's input, and
 * `next` takes one message from its output. The tests work in lockstep, since `next` waits for a
 * single chunk. Rejections are told apart by their code, so a timeout can't pass for a lost
 * connection.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { PassThrough, Writable } from "node:stream";
import { test } from "node:test";
import { JsonRpcLineTransport, JsonRpcResponseError } from "@quorvane-ai/kiv-sdk-protocol";

/** A started transport, a way to say lines to it, and the messages that it writes. */
function conversation() {
  const input = new PassThrough();
  const output = new PassThrough();
  const transport = new JsonRpcLineTransport(input, output);
  transport.start();
  const next = async (): Promise<unknown> => {
    // The output keeps flowing once this listener is gone, so a message that comes while nobody
    // awaits `next` is lost.
    const [chunk] = (await once(output, "data")) as [Buffer];
    return JSON.parse(chunk.toString());
  };
  return { input, output, transport, next, say: (line: string) => void input.write(`${line}\n`) };
}

test("a request fed one byte at a time arrives whole", async () => {
  const { input, transport, next } = conversation();
  transport.onRequest((method, params) => ({ method, ...params }));
  // Single-byte chunks cut the characters of three and four bytes apart. `JSON.stringify` leaves
  // U+2028 as it is, so the line would break there if more than a line feed ended it.
  const params = { text: "中\u2028文\r😀" };
  for (const byte of Buffer.from(`${JSON.stringify({ id: "a", method: "echo", params })}\n`))
    input.write(Buffer.of(byte));
  assert.deepEqual(await next(), { jsonrpc: "2.0", id: "a", result: { method: "echo", ...params } });
});

test("each failure of a request is answered, and what is no message is dropped", async () => {
  const { transport, say, next } = conversation();
  say('{"id":1,"method":"early"}');
  assert.deepEqual(await next(), {
    jsonrpc: "2.0",
    id: 1,
    error: { code: -32601, message: "method not found: early" },
  });

  const results: Record<string, () => unknown> = {
    // The handler itself succeeds; turning its result into JSON throws, and that has to end in an
    // answer too.
    big: () => ({ count: 1n }),
    broken: () => Promise.reject(new Error("no such session")),
    text: () => {
      throw "only a text";
    },
    // JSON has no undefined, so `result` would vanish from the answer; the transport sends null
    // instead.
    nothing: () => undefined,
  };
  transport.onRequest((method) => results[method]?.());
  // None of these may cause a reply, or the first `next` below would take it for the answer to
  // "big".
  for (const line of ["not JSON", "null", "42", "[]", "{}", '{"id":77,"result":"nobody asked"}']) say(line);
  const answers: Record<string, unknown> = {};
  for (const method of Object.keys(results)) {
    say(JSON.stringify({ id: method, method, params: [1] }));
    const { error, result } = (await next()) as { error?: { code: number; message: string }; result?: unknown };
    answers[method] = error ? [error.code, error.message] : result;
  }
  assert.deepEqual(answers, {
    big: [-32603, "Do not know how to serialize a BigInt"],
    broken: [-32603, "no such session"],
    text: [-32603, "only a text"],
    nothing: null,
  });
});

test("answers find their requests in any order", async () => {
  const { transport, say, next } = conversation();
  // The promise is wrapped in an object: an async function that returned it bare would settle only
  // with the answer, and `await ask` would hang.
  const ask = async (method: string) => {
    const answer = transport.request(method);
    return { answer, id: ((await next()) as { id: number }).id };
  };
  const [one, two, three] = [await ask("one"), await ask("two"), await ask("three")];
  // A code that is no number is left out of the error, while the data is kept.
  say(JSON.stringify({ id: three.id, error: { code: "E_BUSY", message: "busy", data: [1] } }));
  say(JSON.stringify({ id: two.id }));
  say(JSON.stringify({ id: one.id, result: { ok: true } }));
  assert.deepEqual(await one.answer, { ok: true });
  assert.equal(await two.answer, undefined);
  await assert.rejects(three.answer, (error) => {
    assert.ok(error instanceof JsonRpcResponseError);
    assert.deepEqual(
      [error.name, error.message, error.code, error.data],
      ["JsonRpcResponseError", "busy", undefined, [1]],
    );
    return true;
  });
});

test("requests that can't be answered any more are rejected", async () => {
  const { input, output, transport } = conversation();
  output.resume();
  await assert.rejects(transport.request("slow", {}, 1), { code: "REQUEST_TIMEOUT", message: /"slow".*1 ms/ });
  const waiting = transport.request("interrupted");
  input.end();
  await assert.rejects(waiting, { code: "CONNECTION_CLOSED" });
  await transport.ended;
  await assert.rejects(transport.request("late"), { code: "CONNECTION_CLOSED" });

  const gone = new Writable({ write: (_chunk, _encoding, done) => done(new Error("EPIPE")) });
  // This one is never started, so the error listener from the constructor has to notice the failed
  // write and reject the request.
  const broken = new JsonRpcLineTransport(new PassThrough(), gone);
  await assert.rejects(broken.request("unheard"), { code: "CONNECTION_CLOSED" });
  await assert.rejects(broken.flush());
  broken.notify("ignored");
});

test("a notification whose handler fails doesn't end the conversation, and after closing none arrives", async () => {
  const { transport, say, input } = conversation();
  const heard: string[] = [];
  const warned = once(process, "warning");
  transport.onNotification((method) => {
    heard.push(method);
    if (method === "bad") throw new Error("unexpected params");
    if (method === "last") transport.close();
  });
  // One write brings all four lines in one chunk, so "last" closes the transport while the loop
  // over that chunk still has "too late" ahead.
  say('{"method":"bad"}\n{"method":"good"}\n{"method":"last"}\n{"method":"too late"}');
  const [warning] = (await warned) as [Error];
  assert.match(warning.message, /"bad" failed: unexpected params/);
  assert.deepEqual(heard, ["bad", "good", "last"]);
  assert.equal(input.isPaused(), true);
});

test("a transport takes over the streams of a closed one, and notices when they are over already", async () => {
  const { input, output, transport, say, next } = conversation();
  transport.close();
  const second = new JsonRpcLineTransport(input, output);
  second.onRequest(() => "here");
  second.start();
  say('{"id":1,"method":"ping"}');
  assert.deepEqual(await next(), { jsonrpc: "2.0", id: 1, result: "here" });

  // After "close" the input won't emit "end" again, so `start` has to see for itself that it is
  // over.
  await once(input.end(), "close");
  const late = new JsonRpcLineTransport(input, output);
  late.start();
  // The timeout makes a missed end show up as REQUEST_TIMEOUT instead of a test that hangs.
  await assert.rejects(late.request("unheard", {}, 5000), { code: "CONNECTION_CLOSED" });
});

test("two processes ask each other", async (t) => {
  const child = spawn(process.execPath, [join(import.meta.dirname, "fixtures/peer.ts")], {
    stdio: ["pipe", "pipe", "inherit"],
  });
  t.after(() => child.kill("SIGKILL"));
  const transport = new JsonRpcLineTransport(child.stdout, child.stdin);
  transport.onRequest((_method, { name }) => `Dear ${String(name)}`);
  transport.start();
  assert.equal(await transport.request("greet", { name: "Ada" }), "Dear Ada!");
  // Listening starts before "leave" is sent, so the exit can't be missed.
  const exited = once(child, "exit");
  transport.notify("leave");
  assert.deepEqual(await exited, [0, null]);
  await transport.ended;
});
