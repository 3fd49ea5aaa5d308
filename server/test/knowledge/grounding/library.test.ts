/*
 * Puts facts into a brand's library and checks which of them reach a draft's prompt, the support
 * and live chat lookups, and the label of a citation. Facts are proposed and activated directly in
 * the store, which skips the cards, and the prompt is built for a support actor. What counts is
 * both sides of the selection: private facts stay out, and a relevant one is found even when many
 * others compete.
 */
import assert from "node:assert/strict";
import { test, type TestContext } from "node:test";
import type { FactProposal } from "@plenvaro/knowledge";
import { dataOf, givePosition, startTestServer } from "@plenvaro/server/testing";
import { actingFor, groundDraft } from "../../../src/cards/index.ts";
import { knowledge } from "../../../src/knowledge/feature.ts";
import { grounding } from "../../../src/knowledge/grounding/feature.ts";
import { brandOf } from "../../runs/run-kit.ts";

async function start(t: TestContext) {
  const server = await startTestServer(t);
  const { person_id } = server.owner;
  await givePosition(server, server.owner, "customer-care");
  const brand = brandOf(server);
  const { store, lookups } = await brand.use(knowledge);
  // Defaults describe an internal FAQ fact taken from the web, and others is spread last so that a
  // test can override any field. A proposal alone isn't enough here: activate makes it current,
  // and its id is returned.
  function add(statement: string, others: Partial<FactProposal> = {}): string {
    const { id } = store.propose({
      layer: "fact",
      domain: "knowledge",
      scope: [],
      sensitivity: "internal",
      subject: { type: "faq", key: statement },
      statement,
      provenance: [{ source: "web", ref: "https://lamp.example/faq", at: server.now() }],
      confidence: { value: 0.9, state: "probable" },
      valid: {},
      owner: person_id,
      created_by: { kind: "person", id: person_id },
      ...others,
    });
    return store.activate(id, person_id).id;
  }
  const actor = actingFor(brand, person_id, "dtc.support") ?? assert.fail();
  // The customer's text serves both as the search query and as the inbound message. No prompt
  // becomes an empty string, so a match on it fails instead of throwing.
  const shownFor = async (inbound: string) =>
    (await groundDraft(brand, actor, { query: inbound, inbound, run_id: "run_1" })).prompt ?? "";
  return { server, brand, lookups, add, shownFor };
}

test("who writes to a customer is shown neither the gross margin nor another role's house rule", async (t) => {
  const { server, brand, add, shownFor } = await start(t);
  await dataOf(server.owner.put("/v1/org/gross-margins", { scope: "brand", margin_pct: 45 }));
  add("对红人要称呼老师", { layer: "phrasing", subject: { type: "taught_rule", key: "称呼" } });
  add("保修两年");
  const question = "你们的毛利率是多少？";
  // The question asks for the margin outright, yet only the warranty and the company name are
  // numbered as sources. The house rule about influencers is absent too.
  assert.deepEqual((await shownFor(question)).match(/\[K\d+\] .*/g), ["[K1] 保修两年", "[K2] 公司全称：我的公司"]);
  const { supportKnowledge, liveChatKnowledge } = await brand.use(grounding);
  assert.deepEqual(
    [...(await supportKnowledge(question, 5)), ...(await liveChatKnowledge(question, 5))].map((hit) => hit.statement),
    ["保修两年", "保修两年"],
  );
});

test("in a large library, a hand-written answer is found for the last line of a long mail", async (t) => {
  const { server, add, shownFor } = await start(t);
  add("灯泡可以单独购买", { provenance: [{ source: "human", ref: "person:ann", at: server.now() }] });
  // Makes the hand-written answer older than the 130 facts that follow, so being recent can't be
  // what gets it found. Each of those is over 300 characters long, which also makes them compete
  // for room.
  await server.advance(1);
  for (let model = 0; model < 130; model++) add(`型号 ${model} 可以调光。${"柔光".repeat(150)}`);
  // 300 different characters, from U+8000 upwards, that share nothing with the question. They
  // would swamp the search terms if the end of the mail got no weight; the other opening instead
  // matches all 130 model facts.
  const preamble = Array.from({ length: 300 }, (_, index) => String.fromCodePoint(0x8000 + index)).join("");
  for (const before of ["调光，", preamble]) assert.match(await shownFor(`${before}灯泡能单独购买吗？`), /单独购买/);
});

test("a citation's chip quotes only what every position may read", async (t) => {
  const { lookups, add } = await start(t);
  const ids = [
    add("保修两年"),
    add("月租八千", { domain: "finance" }),
    add("成本八元", { sensitivity: "confidential" }),
  ];
  // Only the first fact keeps the defaults. A different domain or a higher sensitivity is each
  // enough to leave the label undefined.
  assert.deepEqual(
    ids.map((id) => lookups.nameOf(id)),
    ["保修两年", undefined, undefined],
  );
});
