/*
 * Checks how settings and the launch environment become adapter and account options, and what
 * model information follows from them. The environment is passed in as a snapshot, so the
 * variables of the machine that runs the tests don't count. Most tests resolve a small
 * configuration and compare a few members of the result; the table of bad settings compares error
 * messages instead.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { createLaunchEnvironmentSnapshot } from "@quorvane-ai/kiv-launch-environment";
import { DEFAULT_BASE_URL } from "../src/api-terms.ts";
import { resolveAccountOptions, resolveAdapterOptions } from "../src/index.ts";
import { modelInfo } from "../src/model-info.ts";

const empty = createLaunchEnvironmentSnapshot([]);
/**
 * The address ends in a slash on purpose: the resolved one is expected without it.
 */
const launched = createLaunchEnvironmentSnapshot([
  { source: "process", values: { QUORVANE_BASE_URL: "http://localhost:1/v1/" } },
]);

// Three steps of precedence: a configured address wins over the environment's, the environment's
// over the default, and the default stands when neither is there.
test("the endpoint comes from the configuration, then from the environment", () => {
  assert.equal(resolveAdapterOptions({ baseURL: "http://own/v1" }, launched).baseURL, "http://own/v1");
  assert.equal(resolveAdapterOptions({}, launched).baseURL, "http://localhost:1/v1");
  assert.equal(resolveAdapterOptions({}, empty).baseURL, DEFAULT_BASE_URL);
});

test("a retry policy without codes retries nothing", () => {
  // An empty list of codes must stay empty and not fall back to default codes, while `maxRetries:
  // null` counts as not set and gives 4.
  const { retryPolicy } = resolveAdapterOptions({ retryPolicy: { retryableCodes: [], maxRetries: null } }, empty);
  assert.ok(retryPolicy.mode === "bounded");
  assert.deepEqual([retryPolicy.retryableCodes, retryPolicy.maxRetries], [[], 4]);
});

// A listing is resolved when neither the address nor the models are replaced. Another address from
// the environment is enough to drop it, and so is a list of one's own models. The maximum age of 0
// must survive as 0 and not be taken for a missing value.
test("only the official endpoint with the built-in models is asked for a listing", () => {
  const { listing } = resolveAdapterOptions({ modelsMaxAgeMs: 0 }, empty);
  assert.deepEqual(listing, { url: `${DEFAULT_BASE_URL}/models`, timeoutMs: 10_000, maxAgeMs: 0 });
  assert.equal(resolveAdapterOptions({}, launched).listing, undefined);
  assert.equal(resolveAdapterOptions({ models: [{ id: "own" }] }, empty).listing, undefined);
});

test("bad settings are refused with what is wrong", () => {
  // This has two things to complain about, and the message must begin with `models`. Held in a
  // variable, an object also escapes the check for unknown properties that TypeScript makes on
  // fresh literals.
  const outdated = { models: [], modelsTimeoutMs: 0 };
  const renamed = { id: "b", name: "B" };
  // Some patterns check more than the wording. The lookahead `(?!.*secret)` fails if the password
  // shows up in the message. The case with an infinite timeout and the address "?" has two faults
  // and expects the timeout to be reported. Patterns with `^` also pin the prefix that tells which
  // package refused.
  const cases: [settle: () => unknown, fault: RegExp][] = [
    [() => resolveAdapterOptions({ baseURL: "ftp://x" }, empty), /baseURL must be an http or https address/],
    [() => resolveAdapterOptions({ baseURL: "http://me:secret@x" }, empty), /^(?!.*secret).*user name or password/],
    [
      () => resolveAdapterOptions({ modelsTimeoutMs: Infinity, baseURL: "?" }, empty),
      /^llm-quorvane-api-key: modelsTimeoutMs/,
    ],
    [() => resolveAdapterOptions({ modelsMaxAgeMs: -1 }, empty), /^llm-quorvane-api-key: modelsMaxAgeMs/],
    [() => resolveAdapterOptions({ models: [{ id: "a" }, { id: "a" }] }, empty), /model "a" is listed twice/],
    [() => resolveAdapterOptions({ models: [{ id: "a", imagePixelBudget: 9 }] }, empty), /takes no image input/],
    [() => resolveAccountOptions(outdated, empty), /^llm-quorvane-account: models is no longer/],
    [() => resolveAccountOptions({ modelOverrides: { "": {} } }, empty), /keys must be non-empty model ids/],
    [
      () => resolveAccountOptions({ modelOverrides: { a: renamed } }, empty),
      /modelOverrides.a sets "id", which is its key/,
    ],
    [
      () => resolveAccountOptions({ modelOverrides: { a: { maxTokens: 0 } } }, empty),
      /^llm-quorvane-account: modelOverrides.a is invalid: /,
    ],
  ];
  for (const [settle, fault] of cases) {
    // `assert.throws` takes a validation function as passed only when it returns true, hence the
    // return after the match.
    assert.throws(settle, ({ message }: Error) => {
      assert.match(message, fault);
      return true;
    });
  }
});

test("an override keeps what was set, and nothing else", () => {
  // `as const` keeps "low" a literal type but makes the array readonly, so the call below puts a
  // fresh array in its place.
  const override = { imagePixelBudget: "low", name: null, inputModalities: [] } as const;
  const { modelOverrides } = resolveAccountOptions(
    { modelOverrides: { a: { ...override, inputModalities: [] } } },
    empty,
  );
  // The null name and the empty list of modalities count as not set and leave no key behind, not
  // even one with an undefined value.
  assert.deepEqual([...modelOverrides], [["a", { imagePixelBudget: "low" }]]);
});

test("models have the defaults of their connection", () => {
  // The limit of 9 set on the connection comes back as `defaultMaxTokens`, and the unknown id
  // "strange" doubles as the name.
  const info = (defaults: object, model = "strange"): ReturnType<typeof modelInfo> =>
    modelInfo(resolveAdapterOptions({ defaults, maxTokens: 9 }, empty), "p", model);
  const { reasoning, ...rest } = info({});
  assert.deepEqual(rest, {
    provider: "p",
    id: "strange",
    name: "strange",
    inputModalities: ["text"],
    context: { contextWindow: 200_000 },
    defaultMaxTokens: 9,
  });
  assert.deepEqual(
    reasoning?.efforts.map(({ id }) => String(id)),
    ["off", "low", "high", "max"],
  );
  // Without a setting the effort is "high"; a configured one, "off" included, takes its place.
  assert.deepEqual(
    [{}, { reasoningEffort: "low" }, { reasoningEffort: "off" }].map((defaults) =>
      String(info(defaults).reasoning?.defaultEffort),
    ),
    ["high", "low", "off"],
  );
  // Disabled thinking beats the configured effort: "max" is dropped, and "off" is the one choice
  // left.
  const disabled = info({ thinking: "disabled", reasoningEffort: "max" }).reasoning;
  assert.deepEqual(disabled, { efforts: [{ id: "off", name: "Off" }], defaultEffort: "off" });
});
