/*
 * Checks where search results come from and who sees the brand's own key. The first test swaps in
 * fake providers, then walks one brand from the official source, through an empty purse, to its
 * own key and on to a second provider; each step builds on the settings left by the one before.
 * The second test checks two plain functions: the mapping of the cloud's refusals to error codes,
 * and the tidying of queries.
 */
import assert from "node:assert/strict";
import { readdirSync, readFileSync } from "node:fs";
import { test } from "node:test";
import type { SearchSettingsView, SerpAnswer } from "@plenvaro/api/routes/cloud/search";
import { dataOf, type Person } from "@plenvaro/server/testing";
import { defineFeature } from "../../src/assembly/feature.ts";
import { cloud as cloudFeature } from "../../src/cloud/feature.ts";
import { officialFailure, SearchDataError } from "../../src/cloud/search/search-data-error.ts";
import type { SearchProvider } from "../../src/cloud/search/search-provider.ts";
import { normalizeSerpQuery } from "../../src/cloud/search/serp-query.ts";
import { brandOf } from "../runs/run-kit.ts";
import { startLinked } from "./cloud-kit.ts";

/**
 * Untidy on purpose: the first test expects the blanks trimmed, engine and country in lower case,
 * and the unknown device left out.
 */
const TENTS = { query: " tents ", engine: "Google", country: "US", language: "en", device: "watch" };
const KEY = "serper-key-of-the-brand";

/** Which key each provider has been given. */
const keys: string[] = [];
/**
 * A fake that notes its id and the key on each call. Its result is titled with the id.
 */
const provider = (id: string): SearchProvider => ({
  engines: ["google"],
  serp: async (_query, key) => {
    keys.push(`${id} ${key}`);
    return { items: [{ title: id }] };
  },
  test: async (key) => {
    keys.push(`${id} ${key}`);
    // The message repeats the key, so the test can see that the server shows "…" in its place.
    if (key !== KEY) throw new SearchDataError("unauthorized", `这把 key 不对：${key}`);
  },
  // Lacks the Claude model that the server uses, which makes claudeModelCheck below answer no.
  models: async () => ["claude-elsewhere"],
});
const providers = defineFeature({
  name: "test-search-providers",
  // Puts the fakes into the shared map under the real ids, so no request leaves for a real
  // service.
  start(server): undefined {
    const { searchProviders } = server.shared(cloudFeature);
    for (const id of ["serper", "serpapi"]) searchProviders.set(id, provider(id));
  },
});

test("search results come from the cloud, or with a key that only its own provider gets", async (t) => {
  const { cloud, server, owner } = await startLinked(t, [providers]);
  const serp = (person: Person, more: object = {}) =>
    person.post<SerpAnswer>("/v1/cloud/search/serp", { ...TENTS, ...more });
  const official = await dataOf(serp(owner));
  assert.deepEqual([official.source, official.credits, official.items.length], ["official", 0.3, 3]);
  assert.deepEqual(official.query, { query: "tents", engine: "google", country: "us", language: "en" });
  const { org_id } = cloud.frame.accounts.verify(cloud.frame.link(owner.workspace_id)) ?? assert.fail();
  // Of 100 credits the search took 0.3, so moving out 99.7 leaves nothing for the next one.
  cloud.wallet.move(org_id, -99.7);
  const broke = await serp(owner);
  assert.deepEqual(
    [broke.status, broke.error?.code, broke.error?.details],
    [402, "provider_unavailable", { reason: "insufficient_credits" }],
  );

  const put = (body: object) => dataOf(owner.put<SearchSettingsView>("/v1/cloud/search/own-key", body));
  const tryKey = (body: object) =>
    dataOf(owner.post<{ ok: boolean; message: string }>("/v1/cloud/search/own-key/test", body));
  // Naming a provider without a key doesn't switch the source; that takes the trimmed key in the
  // next call.
  assert.equal((await put({ provider: "serper" })).choice, "official");
  const view = await put({ provider: "serper", api_key: ` ${KEY} ` });
  assert.deepEqual([view.choice, view.has_key], ["byo", true]);
  // A blank key means the saved one, tried with the chosen provider. For serpapi no key is saved,
  // so that provider isn't even asked.
  assert.deepEqual(await tryKey({ api_key: "  " }), { ok: true, message: "通了。这把 key 能用。" });
  assert.deepEqual(await tryKey({ provider: "serpapi" }), { ok: false, message: "先填 key。" });
  assert.deepEqual(await tryKey({ api_key: "guess" }), { ok: false, message: "这把 key 不对：…" });
  assert.equal((await dataOf(serp(owner))).source, "byo:serper");
  assert.deepEqual([(await serp(owner, { engine: "bing" })).error?.message], ["你选的服务商查不了 bing。"]);
  const { search } = await brandOf(server).use(cloudFeature);
  assert.deepEqual(await search.claudeModelCheck(), { ok: false, reason: "清单里没有我们用的那个 Claude 模型" });

  // Another provider doesn't inherit the key.
  assert.equal((await put({ provider: "serpapi" })).has_key, false);
  // With a provider chosen but no key for it, the search fails and doesn't fall back on the
  // official source.
  assert.equal((await serp(owner)).status, 503);
  // Two trials and one search. The bing query and everything about serpapi left no trace, so they
  // were refused before a provider was called.
  assert.deepEqual(keys, [`serper ${KEY}`, "serper guess", `serper ${KEY}`]);
  // Reading as latin1 turns each byte into one character, so the key would be found in databases
  // as well as in text files.
  const files = readdirSync(server.dataDir, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  assert.ok(files.every(({ parentPath, name }) => !readFileSync(`${parentPath}/${name}`, "latin1").includes(KEY)));
});

test("what the cloud's refusals and faulty queries mean", () => {
  // The body can outweigh the status: a 400 that names insufficient_credits is about money, and a
  // 403 with a required scope is about setup, while a bare 403 is a provider error.
  const cases: [status: number, body: object, code: string][] = [
    [402, {}, "insufficient_credits"],
    [400, { code: "insufficient_credits" }, "insufficient_credits"],
    [401, {}, "not_configured"],
    [403, { details: { required_scope: "data" } }, "not_configured"],
    [403, {}, "provider_error"],
    [501, {}, "not_configured"],
    [400, { details: { reason: "unsupported" } }, "unsupported"],
    [400, {}, "invalid_input"],
    [429, {}, "rate_limited"],
    [504, {}, "timeout"],
    [500, {}, "provider_error"],
  ];
  assert.deepEqual(
    cases.map(([status, body]) => officialFailure(status, body).code),
    cases.map(([, , code]) => code),
  );
  for (const [faulty, message] of [
    [{ query: " " }, /空的或太长/],
    [{ query: "x".repeat(401) }, /空的或太长/],
    [{ engine: "ask" }, /google \/ bing/],
    [{ country: "usa" }, /两位字母/],
    [{ language: "English" }, /语言代码/],
  ] as const) {
    // Each fault is laid over a query that passes otherwise, so the message belongs to that one
    // field.
    assert.throws(() => normalizeSerpQuery({ ...TENTS, ...faulty }), message);
  }
  assert.equal(normalizeSerpQuery({ ...TENTS, device: "mobile" }).device, "mobile");
});
