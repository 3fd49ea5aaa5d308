/*
 * Checks how failures are recorded, rendered and classified, and which API keys are accepted. Most
 * tests are tables: each row pairs an input with the exact result, and a loop at the end runs them
 * all. The inputs include values that are hostile to reading, such as throwing getters, objects
 * without a prototype and circular causes, because code that describes a failure must not fail
 * itself.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  assertUsableApiKey,
  errorChain,
  failureSnapshot,
  isContextWindowExceededError,
  isQuotaExceededError,
  LlmError,
  normalizeLlmFailure,
} from "../src/index.ts";

test("a snapshot holds the members that have a value, and a malformed one is none", () => {
  const failure = { message: "slow down", code: "RATE_LIMIT", status: 429 };
  // `requestId` has no value and `secret` is no member of a failure, so neither may appear in the
  // snapshot.
  const snapshot = failureSnapshot({ ...failure, requestId: undefined, secret: "x" });
  assert.deepEqual(snapshot, failure);
  assert.ok(Object.isFrozen(snapshot));

  // Each entry spoils one member of a failure that is otherwise valid, and that alone must discard
  // the whole snapshot.
  const faulty = [
    { status: 600 },
    { status: 404.5 },
    { providerRetryAfterMs: 0 },
    { providerRetryAfterMs: Infinity },
    { requestId: "" },
    { offloadImages: 0 },
    { message: "" },
    { code: undefined },
    {
      // An exception from a getter must not escape from failureSnapshot either.
      get status(): number {
        throw new Error("read twice");
      },
    },
  ];
  for (const fault of faulty) {
    // Copying the descriptors keeps the getter a getter. A spread would run it here and throw
    // before failureSnapshot is called.
    const value = Object.defineProperties({ ...failure }, Object.getOwnPropertyDescriptors(fault));
    assert.equal(failureSnapshot(value), undefined);
  }
});

test("whatever was thrown becomes a failure with a message and a code", () => {
  const refused = new AggregateError([], "");
  const limited = new LlmError("slow down", "RATE_LIMIT", { status: 429, cause: refused });
  // Unlike in a snapshot, bad details drop out one by one: 999 and NaN vanish, while the request
  // id stays.
  const odd = new LlmError("odd", "SERVER", { status: 999, providerRetryAfterMs: Number.NaN, requestId: "r" });
  // Not an LlmError, though it carries a genuine failure. Its own message and code count, and the
  // status 429 must not show up.
  const disguised = Object.assign(new Error("other"), { code: "OTHER", failure: limited.failure });
  // The last row has no prototype and so no toString: converting it to a string throws, and a
  // fixed text has to stand in.
  const cases: [thrown: unknown, failure: object][] = [
    ["plain text", { message: "plain text", code: "UNKNOWN" }],
    [new Error("boom"), { message: "boom", code: "UNKNOWN" }],
    [refused, { message: "AggregateError", code: "UNKNOWN" }],
    [limited, { message: "slow down", code: "RATE_LIMIT", status: 429 }],
    [LlmError.fromFailure(limited.failure), limited.failure],
    [odd, { message: "odd", code: "SERVER", requestId: "r" }],
    [disguised, { message: "other", code: "OTHER" }],
    [new LlmError("", "TRANSPORT"), { message: "LlmError", code: "TRANSPORT" }],
    [Object.create(null), { message: "<unrenderable value>", code: "UNKNOWN" }],
  ];
  for (const [thrown, failure] of cases) assert.deepEqual(normalizeLlmFailure(thrown), failure);
});

test("an error is rendered with its causes on one line", () => {
  const circular = new Error("loop");
  circular.cause = circular;
  // Appears twice in one aggregate without being its own cause, so it must be written out both
  // times and not be taken for a cycle.
  const shared = new Error("shared");
  const cases: [value: unknown, text: string][] = [
    [new Error("sending failed", { cause: new Error("reset") }), "sending failed: reset"],
    [new Error("same", { cause: new Error("same") }), "same"],
    [new Error("no cause", { cause: null }), "no cause"],
    [new TypeError("", { cause: { message: "told by a record" } }), "TypeError: told by a record"],
    [new AggregateError([shared, "text", shared], "all failed"), "all failed [shared; text; shared]"],
    [circular, "loop: <circular cause>"],
    [new Error("outer", { cause: Object.create(null) }), "outer: <unrenderable value>"],
  ];
  for (const [value, text] of cases) assert.equal(errorChain(value), text);
});

test("a provider's words tell an overflowing context and an empty account from other failures", () => {
  const overflows = [
    "This model's maximum context length is 8192 tokens",
    "max allowed context window: 200000",
    "The prompt is too long for this model",
    "prompt is too long: 213462 tokens > 200000 maximum",
    "error code context_length_exceeded",
    "model_context_window_exceeded",
    "too many tokens for the model's context window",
    "Your input exceeds the context window of this model",
    "input length and max_tokens exceed context limit: 190000 + 21000 > 200000",
    "The input token count (1200000) exceeds the maximum number of tokens allowed",
  ];
  const emptyAccounts = [
    "insufficient_quota",
    "Insufficient balance",
    "You exceeded your current quota, please check your plan",
    "usage limit reached",
    "credits depleted",
    "you are out of credits",
    "Your credit balance is too low",
  ];
  // Near misses. The last one shares its ending with an overflow above, but there it is the output
  // limit that is too high, not the input.
  const others = [
    "rate limit exceeded",
    "the context is missing",
    "the request body is too large",
    "invalid quota name",
    "max_tokens (90000) exceeds the maximum number of tokens allowed",
  ];
  // Every text goes through both tests, so an overflow that also passed for an empty account would
  // fail here, and the reverse.
  for (const text of [...overflows, ...emptyAccounts, ...others]) {
    assert.equal(isContextWindowExceededError(text), overflows.includes(text), text);
    assert.equal(isQuotaExceededError(text), emptyAccounts.includes(text), text);
  }
});

test("an API key is usable without the blanks around it, and never with what a header can't carry", () => {
  assert.equal(assertUsableApiKey(" sk-1\n", "llm-x", "X_KEY"), "sk-1");
  // Only blanks at the ends are removed. A line break inside the key or typographic quotes around
  // it lead to a refusal, whose message names the client and the variable.
  const refusals: [raw: string, message: RegExp][] = [
    [" \n", /^llm-x: the API key resolved from X_KEY is blank; set X_KEY to the raw key/],
    ["sk-1\nsk-2", /^llm-x: the API key resolved from X_KEY contains characters no HTTP header can carry/],
    ["“sk-1”", /contains characters/],
  ];
  for (const [raw, message] of refusals) {
    assert.throws(() => assertUsableApiKey(raw, "llm-x", "X_KEY"), { code: "INVALID_CREDENTIAL", message });
  }
});
