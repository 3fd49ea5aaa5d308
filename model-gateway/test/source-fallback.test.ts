/*
 * Exercises the gateway's choice of model source: when a call is retried, when it moves on to
 * another source, and when it ends at once. Test servers answer from a queue and then with
 * `otherwise`, and their request counts show who was really asked. `world` builds a gateway around
 * given providers and exposes its event payloads, waits and clock, so delays and rests pass
 * without real time. The final test checks the delay arithmetic alone.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  type CompletionDelta,
  GatewayError,
  isSourceFallbackOffText,
  type ModelProvider,
  type RetryRecord,
  type SourceFallback,
  sourceFallbackOffOf,
} from "../src/index.ts";
import { parseRetryAfter, retryDelayMs } from "../src/sources/retry.ts";
import { hello, modelServer, source, world } from "./fixture.ts";

const ref = (provider: string) => ({ provider, model: "m" });
/**
 * The list is awkward on purpose: "b" appears twice, "cloud" is also the `to` target, and no test
 * supplies a provider for "gone".
 */
const source_fallback: SourceFallback = {
  own: ["a", "b", "b", "cloud", "gone"].map(ref),
  to: ref("cloud"),
  enabled: true,
  keys: ["a"],
  labels: { a: "OpenAI", b: "智谱" },
};
const down = { status: 503, message: "down" };

test("a refused key hands the call to the next source, is announced once and is shown nowhere", async (t) => {
  const [first, second] = [await modelServer(t), await modelServer(t)];
  second.otherwise = { text: "from b" };
  const providers = [
    source(first, "a", { authHeaders: () => ({ authorization: "Bearer wrong-key-0815" }) }),
    source(second, "b"),
  ];
  const { gateway, payloads, log } = world(providers, { source_fallback });
  await gateway.complete(hello);
  assert.partialDeepStrictEqual(await gateway.complete(hello), {
    text: "from b",
    model: ref("b"),
    switch_message: "你的 OpenAI 登录或 key 失效了，这一轮用了你的 智谱",
  });
  // The refused source is still asked in both calls; only the announcement is held back after the
  // first.
  assert.equal(first.requests.length, 2);
  assert.deepEqual(payloads("model_source.key_rejected"), [{ provider: "a", label: "OpenAI" }]);

  // With "b" taken away there is nobody to fall back to. Reconfiguring also lets the rejected key
  // be announced again, hence two events below.
  gateway.reconfigure({ providers: providers.slice(0, 1) });
  await assert.rejects(gateway.complete(hello), {
    code: "provider_unavailable",
    message: /provided: \[redacted:secret\]/,
  });
  assert.equal(payloads("model_source.key_rejected").length, 2);
  // Only the third call counts as a provider being down, since the first two were answered by "b".
  assert.partialDeepStrictEqual(payloads("model.provider_down"), [{ attempts: [{ model: ref("a"), status: 401 }] }]);
  assert.doesNotMatch(JSON.stringify(log.readSync({ workspace_id: "w1" })), /wrong-key/);
});

test("a refusal and a bad request are neither retried nor asked elsewhere; the refusal's tokens are booked", async (t) => {
  const server = await modelServer(
    t,
    { stop: "refusal", usage: { input: 1000, output: 0 } },
    { status: 400, message: "bad" },
  );
  const { gateway } = world([source(server, "a"), source(server, "b")], { source_fallback });
  await assert.rejects(gateway.complete(hello), { code: "CONTENT_REFUSED" });
  await assert.rejects(gateway.complete(hello), { status: 400 });
  // Two calls and two requests, so neither a retry nor source "b" added one.
  assert.equal(server.requests.length, 2);
  // The refused answer used 1000 input tokens, which come to 0.001 at one unit per million. The
  // bad request adds nothing.
  assert.equal(gateway.spent("w1").day_base, 0.001);
});

test("retries follow Retry-After, and take back what a broken stream had said", async (t) => {
  const busy = { status: 429, message: "busy", headers: { "retry-after": "2" } };
  const server = await modelServer(
    t,
    busy,
    { text: "hal", end: "cut" },
    { text: "f", end: "error" },
    { text: "whole" },
  );
  const { gateway, waits } = world([source(server)], {}, { retry: { jitter_ratio: 0 } });
  const heard: string[] = [];
  const retries: RetryRecord[] = [];
  const on_delta = (delta: CompletionDelta) => heard.push(delta.type === "reset" ? "|" : delta.text);
  const completion = await gateway.complete({ ...hello, on_delta, on_retry: (retry) => retries.push(retry) });
  assert.equal(completion.text, "whole");
  // Each "|" is a reset, telling the listener to discard the partial text. The 429 causes none, as
  // nothing had been streamed by then.
  assert.equal(heard.join(""), "hal|f|whole");
  // The first wait is the server's two seconds. The others double with the attempt number, and the
  // attempt that followed Retry-After counts too, so the second wait is 1000 and not 500.
  assert.deepEqual(waits, [2000, 1000, 2000]);
  assert.partialDeepStrictEqual(retries, [{ attempt: 1, max_retries: 3, status: 429 }, { attempt: 2 }, { attempt: 3 }]);
});

test("each source is asked once and the cloud last, only when that is allowed", async (t) => {
  // All three sources share this server, so the queue is used up in the order in which they are
  // asked: "a" is down, "b" has no credit, "cloud" answers.
  const server = await modelServer(t, down, { status: 402, message: "empty" }, { text: "cloud" }, down, down);
  // Registered in reverse, to show that the order comes from `own` and not from the list of
  // providers.
  const providers = ["cloud", "b", "a"].map((id) => source(server, id));
  const { gateway, policy } = world(providers, { source_fallback }, { retry: false });
  assert.partialDeepStrictEqual(await gateway.complete(hello), {
    model: ref("cloud"),
    switch_message: "你的 OpenAI 连不上，你的 智谱额度用完了，这一轮用Plenvaro积分",
  });

  gateway.reconfigure({ policy: { ...policy, source_fallback: { ...source_fallback, enabled: false } } });
  await assert.rejects(gateway.complete(hello), (error: GatewayError) => {
    // The error names the first source that failed and why, so a caller can tell that the fallback
    // was switched off.
    assert.deepEqual(sourceFallbackOffOf(error), { state: "off", reason: "unreachable", from: "a/m", label: "OpenAI" });
    return error.code === "provider_unavailable" && isSourceFallbackOffText(error.message);
  });
  // Three requests with the fallback on and two with it off, where "cloud" is left out although
  // `own` lists it.
  assert.equal(server.requests.length, 5);
});

test("a failing source rests; when all rest the first is tried, and a success clears it", async (t) => {
  const [first, second] = [await modelServer(t), await modelServer(t)];
  first.otherwise = down;
  second.otherwise = { text: "b" };
  const fallback = { ...source_fallback, cooldown: { failures: 2, ms: 60_000 } };
  const { gateway, clock } = world(
    [source(first, "a"), source(second, "b")],
    { source_fallback: fallback },
    { retry: false },
  );
  for (let call = 0; call < 3; call += 1)
    assert.match((await gateway.complete(hello)).switch_message ?? "", /OpenAI 连不上/);
  // Two failures put "a" to rest, so the third call goes straight to "b". Its switch message still
  // says why "a" was passed over.
  assert.equal(first.requests.length, 2);
  clock.advance(60_000);
  second.otherwise = down;
  for (let call = 0; call < 2; call += 1) await assert.rejects(gateway.complete(hello));
  // After the rest "a" gets one more try, and that single failure sends it back to rest. The
  // second call therefore asks only "b", whose second failure makes it rest as well.
  assert.equal(first.requests.length, 3);

  // Both sources rest now, so the first is asked regardless and its success wipes its failures.
  // The `down` that follows is then failure one of two.
  first.answers.push({ text: "back" }, down, { text: "still asked" });
  assert.equal((await gateway.complete(hello)).text, "back");
  await assert.rejects(gateway.complete(hello));
  second.otherwise = { text: "b" };
  // Less than the 60 seconds of a rest. If that one failure had put "a" to rest, this call would
  // not reach it.
  clock.advance(59_000);
  assert.equal((await gateway.complete(hello)).text, "still asked");
});

test("a settled refusal of the only source keeps its code, and asks for a new sign-in", async () => {
  const expired = new GatewayError("unauthenticated", "expired", { subscription: "expired" });
  const provider: ModelProvider = { ref: ref("a"), complete: () => Promise.reject(expired) };
  const { gateway, payloads } = world([provider], { source_fallback: { ...source_fallback, relogin: ["a"] } });
  // Comparing with the error itself proves that it wasn't replaced by `provider_unavailable`.
  await assert.rejects(gateway.complete(hello), expired);
  assert.equal(payloads("model_source.relogin_needed").length, 1);
});

test("a stop ends the call with what was streamed, and is no failure of the source", async (t) => {
  const server = await modelServer(t, { text: "so far", end: "stall" });
  const { gateway, payloads } = world([source(server)], { budget: { per_day: 1 } });
  const stop = new AbortController();
  const request = { ...hello, signal: stop.signal };
  assert.partialDeepStrictEqual(await gateway.complete({ ...request, on_delta: () => stop.abort() }), {
    stopped: true,
    text: "so far",
  });
  // The signal is already aborted, so this call ends before it sends anything; the request count
  // stays at one.
  assert.equal((await gateway.complete(request)).stopped, true);
  assert.equal(server.requests.length, 1);
  assert.deepEqual(payloads("model.provider_down"), []);
  // A stopped call has to give back what it reserved, or the day's budget would shrink with every
  // stop.
  assert.equal(gateway.budget({ workspace_id: "w1" })?.reserved_base, 0);
});

test("a stop waits neither for a deaf provider nor for a retry's delay", async (t) => {
  const server = await modelServer(t, down);
  // This promise doesn't settle and ignores the signal, so the gateway itself has to stop waiting.
  // The `sleep` below does the same for the retry.
  const deaf: ModelProvider = { ref: ref("a"), complete: () => new Promise(() => {}) };
  for (const provider of [deaf, source(server)]) {
    const stop = new AbortController();
    const { gateway } = world([provider], {}, { sleep: () => new Promise(() => {}) });
    const call = gateway.complete({ ...hello, signal: stop.signal, on_retry: () => stop.abort() });
    // The deaf provider never gets as far as a retry, so `on_retry` can't stop it.
    if (provider === deaf) stop.abort();
    assert.equal((await call).stopped, true);
  }
});

test("delays and Retry-After", () => {
  const policy = { max_retries: 3, initial_delay_ms: 500, max_delay_ms: 8000, jitter_ratio: 0.2 };
  // Doubling from 500 gives 16,000 at attempt 6, which is capped at 8000. Jitter comes after the
  // cap: 0.75 lies halfway up the upper half of the range, so it adds 10%.
  assert.equal(
    retryDelayMs(policy, 6, undefined, () => 0.75),
    8800,
  );
  // A requested delay replaces the computed one, without jitter. It is still capped, and fractions
  // round up: 1.2 becomes 2.
  assert.deepEqual(
    [30_000, 1.2].map((asked) => retryDelayMs(policy, 1, asked)),
    [8000, 2],
  );
  // Seconds or an HTTP date are accepted. The date at 60,000 is 10,000 ms ahead of the given now,
  // and one in the past means no wait. Negative, blank and unreadable values count as no header.
  const headers = ["120", "0", "-5", " ", "soon", new Date(60_000).toUTCString(), new Date(0).toUTCString()];
  assert.deepEqual(
    headers.map((value) => parseRetryAfter(value, 50_000)),
    [120_000, 0, undefined, undefined, undefined, 10_000, 0],
  );
});
