/*
 * Covers the path of a model listing from the provider's JSON to what the harness uses. Rows are
 * parsed and counted, then judged by version requirement, badge and capabilities, and finally laid
 * over the settings already known. The cache test drives a clock and fetches by hand, so the order
 * of its steps matters. The last test replaces the global fetch to see how failures are named.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { JsonObject } from "@quorvane-ai/kiv-util-values";
import { gateOf, type GateRefusal } from "../src/client-gate.ts";
import { requestModelListing } from "../src/index.ts";
import { listed } from "../src/listed-model.ts";
import { badgeOf } from "../src/listing-badge.ts";
import { capabilitiesOf } from "../src/listing-capabilities.ts";
import { ModelListingCache } from "../src/listing-cache.ts";
import { type ModelListing, parseModelListing, requirementOf } from "../src/listing.ts";

/**
 * Without this capability a row isn't usable, so the rows below add one flaw at a time to it.
 */
const speaksMessages = { api_capabilities: { anthropic_messages: {} } };

function listingOf(...ids: string[]): ModelListing {
  return parseModelListing({ data: ids.map((id) => ({ id, ...speaksMessages })) });
}

test("the first row of a model counts, and rows that are none are skipped", () => {
  // Three rows are skipped: the repeated "a", even though it has a name that the first lacks, the
  // empty id, and the number. A listing in which no row is left is an error rather than an empty
  // list.
  const { entries, skipped } = parseModelListing({ data: [{ id: "a" }, { id: "a", name: "A" }, { id: "" }, 7] });
  assert.deepEqual(
    entries.map(({ id, name }) => [id, name]),
    [["a", undefined]],
  );
  assert.equal(skipped, 3);
  assert.throws(() => parseModelListing({ data: [7] }), { code: "INVALID_RESPONSE" });
  assert.throws(() => parseModelListing([]), { code: "INVALID_RESPONSE" });
});

test("a model may be used from the version on that it asks for", () => {
  const upgrade: GateRefusal = { kind: "upgrade-required", requiredVersion: "1.4.0" };
  const unsupported: GateRefusal = { kind: "unsupported" };
  // Without a requirement it depends on whether the harness knows the model. A requirement under
  // another client's name counts as none. One for kiv settles the matter even for an unknown
  // model, and the version asked for is itself enough. A version that can't be read closes the
  // gate, however new the client is.
  const cases: [
    requirements: JsonObject | undefined,
    known: boolean,
    client: string,
    refusal: GateRefusal | undefined,
  ][] = [
    [undefined, true, "1.0.0", undefined],
    [undefined, false, "1.0.0", unsupported],
    [{ other: { min_version: "9.0.0" } }, true, "1.0.0", undefined],
    [{ kiv: { min_version: "1.4.0" } }, false, "1.4.0", undefined],
    [{ kiv: { min_version: "1.4.0" } }, true, "1.3.9", upgrade],
    [{ kiv: { min_version: "1.2" } }, true, "9.0.0", unsupported],
    [{ kiv: { min_version: "" } }, true, "9.0.0", unsupported],
  ];
  for (const [requirements, known, client, refusal] of cases) {
    const row = { id: "m", ...(requirements && { client_requirements: requirements }) };
    const entry = { id: "m", requirement: requirementOf(row), capabilities: capabilitiesOf(row) };
    const problems: string[] = [];
    assert.deepEqual(gateOf(entry, known, client, problems), refusal, JSON.stringify(requirements));
    // Client 9.0.0 appears just in the two rows with an unreadable version, so it marks the cases
    // in which a problem has to be reported.
    assert.equal(problems.length, client === "9.0.0" ? 1 : 0);
  }
});

test("a badge is a few words on one line, in English at least", () => {
  const badge = (text: JsonObject | string, tone = "info"): unknown =>
    badgeOf({ client_metadata: { kiv: { badge: { text, tone } } } });
  assert.deepEqual(badge("New"), { valid: true, text: "New", tone: "info" });
  // A tone that isn't known falls back to neutral and leaves the badge valid. Faults in the text
  // are treated more strictly.
  assert.deepEqual(badge({ en: "New", "zh-cn": "新" }, "loud"), {
    valid: true,
    text: { en: "New", "zh-cn": "新" },
    tone: "neutral",
  });
  // In turn: 13 characters are too many, a line break, nothing at all, no English, and a language
  // tag in capitals.
  const wrong: (JsonObject | string)[] = ["thirteen char", "a\nb", "", { de: "Neu" }, { en: "New", DE: "Neu" }];
  for (const text of wrong) {
    assert.equal((badge(text) as { valid: boolean }).valid, false, JSON.stringify(text));
  }
  assert.equal(badgeOf({ client_metadata: { other: 7 } }), undefined);
});

test("only models that can be talked to are usable", () => {
  const cases: [row: JsonObject, isUsable: boolean][] = [
    [speaksMessages, true],
    [{}, false],
    [{ ...speaksMessages, output_modalities: ["image"] }, false],
    [{ ...speaksMessages, input_modalities: ["audio"] }, false],
    [{ ...speaksMessages, context_window: 0 }, false],
  ];
  for (const [row, isUsable] of cases) assert.equal(capabilitiesOf(row).usable, isUsable, JSON.stringify(row));
});

test("a listing lays its facts over what the harness knows", () => {
  const base = {
    id: "m",
    maxTokens: 8000,
    inputModalities: ["text"],
    systemPromptUpdate: "in-history",
    toolUpdate: "addition-only",
  } as const;
  const facts = {
    inputModalities: ["text", "image"],
    systemPromptUpdate: "leading-only",
    maxOutputTokens: 64_000,
  } as const;
  // Three rules meet here. The listed 64,000 tokens come out as the 32,000 passed last, replacing
  // the 8000 of the base. The listed modalities win. And "leading-only" is expressed by leaving
  // systemPromptUpdate out, so the value of the base must not shine through.
  assert.deepEqual(listed(base, { name: "M" }, facts, 32_000), {
    id: "m",
    name: "M",
    maxTokens: 32_000,
    inputModalities: ["text", "image"],
    toolUpdate: "addition-only",
  });
  // Where the listing says nothing about output, the base keeps its own limit and the 32,000 don't
  // apply.
  assert.equal(listed(base, {}, { inputModalities: ["text"] }, 32_000).maxTokens, 8000);
});

test("an old listing stays in use while a new one is fetched, and only news is announced", async () => {
  let time = 0;
  let changes = 0;
  // Each fetch leaves its settling function here, so the test decides when and how it ends.
  const fetches: ((listing: ModelListing | Error) => void)[] = [];
  const warnings: string[] = [];
  const cache = new ModelListingCache({
    timeoutMs: 10_000,
    maxAgeMs: 100,
    now: () => time,
    info: () => undefined,
    warn: (message) => warnings.push(message),
    changed: () => (changes += 1),
    fetch: () =>
      new Promise((resolve, reject) => {
        fetches.push((listing) => (listing instanceof Error ? reject(listing) : resolve(listing)));
      }),
  });
  const impatient = AbortSignal.abort(new Error("no time"));
  // Giving up concerns this caller alone. The two calls that follow share one fetch, and settling
  // fetches[0] satisfies both.
  await assert.rejects(cache.get(impatient), /no time/);
  const [one, two] = [cache.get(), cache.get()];
  fetches[0]?.(listingOf("a"));
  assert.equal(await one, await two);

  // The listing was fetched at 0 and may be 100 old, so at 101 it is stale. The call still returns
  // at once, while the second fetch is pending; waiting for it here would hang the test.
  time = 101;
  assert.deepEqual(await cache.get(), listingOf("a"));
  fetches[1]?.(new Error("offline"));
  // Lets the pending promise callbacks run, so that the cache has dealt with the outcome before it
  // is looked at.
  await new Promise(setImmediate);
  assert.match(warnings.join(), /could not be refreshed: offline/);
  // The failed refresh doesn't put off the next one: the clock stands still at 101, and yet the
  // first get() fetches again.
  for (const listing of [listingOf("a"), listingOf("b")]) {
    await cache.get();
    fetches.at(-1)?.(listing);
    await new Promise(setImmediate);
    time += 101;
  }
  assert.deepEqual(cache.latest, listingOf("b"));
  // Four fetches: the first, the failed one and two in the loop. Two changes: "a" at the start and
  // "b" at the end, since the second "a" brought nothing new.
  assert.deepEqual([fetches.length, changes], [4, 2]);
});

test("a listing that can't be had says why", async (t) => {
  const bodies: Record<string, Response> = {
    "/down": new Response("", { status: 503 }),
    "/page": new Response("<html>"),
  };
  t.mock.method(
    globalThis,
    "fetch",
    async (url: string) => bodies[new URL(url).pathname] ?? assert.fail("unreachable"),
  );
  const ask = (path: string, signal = new AbortController().signal): Promise<unknown> =>
    requestModelListing(`http://host${path}`, {}, signal);
  await assert.rejects(ask("/down"), { code: "HTTP_503", message: "http://host/down answered HTTP 503" });
  await assert.rejects(ask("/page"), { code: "INVALID_RESPONSE" });
  await assert.rejects(ask("/gone"), { code: "TRANSPORT", message: "could not reach http://host/gone" });
  // The fake fetch fails here just as above, so it is the aborted signal that turns TRANSPORT into
  // ABORTED.
  await assert.rejects(ask("/gone", AbortSignal.abort()), { code: "ABORTED" });
});
