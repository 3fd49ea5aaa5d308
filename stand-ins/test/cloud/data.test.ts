/*
 * Tests what the cloud's data services charge, and the sample data that they give. `world` joins
 * one wallet, one clock and both services, so a charge by either shows in the same purse. The
 * amounts depend on the order of the calls, because tasks and repeated searches leave their traces
 * in that shared state.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { MINUTE_MS } from "@plenvaro/contracts/durations";
import type { CloudPrincipal } from "../../src/cloud/accounts/accounts.ts";
import { KolPublicStandIn } from "../../src/cloud/data/creators.ts";
import { DataServiceStandIn } from "../../src/cloud/data/data-service.ts";
import { inputSignatureOf } from "../../src/cloud/data/input-signature.ts";
import { sampleIgPosts } from "../../src/cloud/data/sample-posts.ts";
import { SAMPLE_PRICING_CATALOG } from "../../src/cloud/money/price-list.ts";
import { StandInWallet } from "../../src/cloud/money/wallet.ts";

const BRAND: CloudPrincipal = { account_id: "a", org_id: "o", workspace_id: "w", scopes: [], link_id: "l" };

function world() {
  const clock = { ms: Date.parse("2026-03-02T00:00:00.000Z") };
  const now = () => new Date(clock.ms).toISOString();
  const wallet = new StandInWallet(now);
  // At 0.5 credits for each item, a task of 80 items reserves 40.
  const prices = new Map([["leads.companies", 0.5]]);
  const data = new DataServiceStandIn({ wallet, now, prices });
  data.holdsTasks = true;
  const creators = new KolPublicStandIn({ wallet, now, pricing: SAMPLE_PRICING_CATALOG.pricing });
  return { clock, wallet, data, creators, available: () => wallet.purseOf("o").available };
}

test("a task reserves its most, and is paid by what it has delivered", () => {
  const { data, available } = world();
  const run = (status: string, items: object[]) => {
    const { id } = data.submit(BRAND, { capability: "leads.companies", input: {}, max_items: 80 });
    const task = data.tasks.get(id) ?? assert.fail();
    task.items = items;
    if (status === "cancelled") data.cancel(BRAND, id);
    else data.finish(task, status);
    // Cancelling a task that has ended changes nothing and returns its settled figures, which is
    // how the test reads them.
    const { credits, refunded_credits } = data.cancel(BRAND, id);
    return [task.view.status, credits, refunded_credits];
  };
  const three = [{}, {}, {}];
  // Three items cost 1.5, and the other 38.5 of the 40 go back.
  assert.deepEqual(run("succeeded", three), ["succeeded", 1.5, 38.5]);
  // A timeout costs nothing, even with items delivered. A cancelled task below still pays for its
  // three.
  assert.deepEqual(run("timed_out", three), ["timed_out", 0, 40]);
  assert.deepEqual(run("cancelled", three), ["cancelled", 1.5, 38.5]);
  assert.deepEqual(run("succeeded", []), ["succeeded", 0, 40]);
  // Two of the four tasks cost 1.5 each, so 3 credits are gone in all and no reservation is left
  // open.
  assert.equal(available(), 97);
  // 500 items would reserve 250 credits, more than the purse holds.
  assert.throws(() => data.submit(BRAND, { capability: "leads.companies", input: {}, max_items: 500 }), /积分不够了/);
  // An unknown capability and one that is switched off are refused in different words. The second
  // one is still listed, as unavailable and with its reason.
  assert.throws(() => data.specOf("social.reddit.search", "async"), /没有「social.reddit.search」这项异步能力/);
  assert.throws(() => data.specOf("ai_answer.claude", "sync"), /没有开通，这一次没有扣积分/);
  const off = data.capabilities().capabilities.find(({ id }) => id === "ai_answer.claude");
  assert.deepEqual([off?.available, off?.reason], [false, "这项能力现在没有开通。"]);
});

test("the directory charges once for a search, and never for nothing", () => {
  const { clock, creators } = world();
  const card = { channel: "youtube", handle: "trail", followers: 10, categories: [], posts_30d: 0, engagement_rate: 1 };
  creators.add(card, { observations: [{ engagement_rate: 1 }] });
  // The three observations matter for the audit below, and the observed 0 for the missing metrics.
  creators.add({ ...card, handle: "trailer", followers: 20 }, { observations: [{ posts_30d: 0 }, {}, {}] });
  const search = (q: string, limit?: number) => creators.browse(BRAND, { q, limit });
  // A limit of 0 still gives one creator, the one with more followers, and capitals in the query
  // make no difference.
  const first = search("TRAIL", 0);
  assert.deepEqual([first.credits, first.creators.map(({ handle }) => handle)], [0.5, ["trailer"]]);
  clock.ms += 5 * MINUTE_MS;
  // Five minutes later the same words are free, though case and limit differ.
  assert.equal(search("trail").credits, 0);
  clock.ms += 6 * MINUTE_MS;
  const [one, other] = search("trail").creators;
  // More followers come first, so `one` is "trailer". Its zero posts were observed and count as a
  // figure, while the zero of "trail" was never observed and is named as missing.
  assert.deepEqual([one?.metrics_missing, other?.metrics_missing], [undefined, ["posts_30d"]]);
  assert.equal(search("nobody").credits, 0);
  const auditOf = (handle: string) => creators.audit(BRAND, { channel: "youtube", handle });
  // One observation is too little to charge for, three are enough.
  assert.deepEqual([auditOf("trail").credits, auditOf("trailer").credits], [0, 2]);
  assert.match(auditOf("trail").note, /只有 1 条观察.*这次不收/);
  assert.throws(() => creators.reveal(BRAND, card), /没有公开的联系方式/);
  // An item without a price throws, so it can't slip through as free.
  assert.throws(() => creators.charge(BRAND, "data.unknown"), /价目表里没有 data.unknown 这一项/);
});

test("sample posts and input signatures", () => {
  const [first, second] = sampleIgPosts("hidden.few", 1000, 1);
  // Hidden likes are given as -1, not as 0.
  assert.deepEqual([first?.likes, first?.type, second?.type, second?.comments], [-1, "Video", "Image", 3]);
  assert.deepEqual([sampleIgPosts("fewposts", 1000, 2).length, sampleIgPosts("a", 1000, 2)[1]?.likes], [2, 43]);
  const image = { type: "image", mime: "image/png", sha256: "ab" } as const;
  const signature = inputSignatureOf([{ type: "text", text: "12345678" }, image]);
  // The token count covers the text and the image together. In the fingerprint the image stands
  // for itself by type, format and digest, as the second part after the bar.
  assert.deepEqual([signature.tokens, signature.fingerprint.split("|")[1]], [260, "image:image/png:ab"]);
});
