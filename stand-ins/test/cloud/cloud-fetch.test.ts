import assert from "node:assert/strict";
import { test } from "node:test";
import { CLOUD_STAND_IN_BASE_URL } from "@plenvaro/contracts/cloud/addresses";
import { cloudFetchOf, createCloudStandIn, enterSampleUsage } from "../../src/cloud/index.ts";
import { sseOf } from "../../src/cloud/models/event-stream.ts";

test("it answers for its own address only, and refuses what is no JSON", async () => {
  const cloud = createCloudStandIn();
  const cloudFetch = cloudFetchOf(cloud);
  const headers = { authorization: `Bearer ${cloud.frame.link("ws_1")}`, "content-type": "application/json" };
  const ask = async (url: string, init?: RequestInit) => {
    const response = await cloudFetch(url, { headers, ...init });
    // A successful answer has no `code`, so undefined stands for no error.
    return [response.status, ((await response.json()) as { code?: string }).code];
  };
  assert.deepEqual(await ask(`${CLOUD_STAND_IN_BASE_URL}/v1/wallet`), [200, undefined]);
  assert.deepEqual(await ask("https://cloud.real.example/v1/wallet"), [404, "not_found"]);
  const intents = `${CLOUD_STAND_IN_BASE_URL}/v1/services/intents`;
  assert.deepEqual(await ask(intents, { method: "POST", body: "{" }), [400, "invalid_input"]);
  // Refused requests are recorded too, the one for a foreign address included.
  assert.equal(cloud.frame.requests.length, 3);
  assert.ok(cloud.frame.requests.includes("GET https://cloud.real.example/v1/wallet"));
});

test("the month's usage begins with some calls of each block", async () => {
  const cloud = createCloudStandIn();
  const authorization = `Bearer ${cloud.frame.link("ws_1")}`;
  enterSampleUsage(cloud, "ws_1");
  const url = `${CLOUD_STAND_IN_BASE_URL}/v1/wallet/usage?group=capability&from=2000-01-01`;
  const usage = await (await cloudFetchOf(cloud)(url, { headers: { authorization } })).json();
  // The comparison is partial, so other fields may be added freely. Both rows come to 0.2 credits
  // a call: 8.2 for 41 and 3.2 for 16.
  assert.partialDeepStrictEqual(usage, {
    rows: [
      { key: "ai.chat", credits: 8.2, calls: 41 },
      { credits: 3.2, calls: 16 },
    ],
  });
});

test("an event stream ends with its caller", async () => {
  const gone = new AbortController();
  // This has to come before the loop below, because an aborted signal can't be used again. Left
  // alone, the stream runs to its closing `[DONE]`.
  assert.equal(await sseOf([{ n: 1 }], 0, gone.signal).text(), 'data: {"n":1}\n\ndata: [DONE]\n\n');
  let heard = "";
  for await (const bytes of sseOf([{ n: 1 }, { n: 2 }, { n: 3 }], 1, gone.signal).body ?? []) {
    heard += Buffer.from(bytes).toString();
    // The caller leaves after the first piece. A second event may already be on its way, so the
    // check is made on the third.
    gone.abort();
  }
  assert.doesNotMatch(heard, /"n":3/);
});
