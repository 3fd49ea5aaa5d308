/*
 * Asks about a card and edits the list of image hosts on a running server. The first test also
 * reads the prompt that the model received and the brand's event log, because the answer alone
 * can't show how the card's text was passed on or what was kept. Both tests bring in other people
 * to show whose data it is.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { AskAnswer } from "@plenvaro/api/routes/workstation/ask";
import type { ImageHostsView } from "@plenvaro/api/routes/workstation/image-hosts";
import { EXTERNAL_FENCE } from "@plenvaro/contracts/text";
import { profile } from "../../src/onboarding/profile/feature.ts";
import { addModelSource, dataOf, sample, startTestServer } from "../../src/testing/index.ts";
import { brandOf, promptOf } from "../runs/run-kit.ts";

test("a question is answered from the asker's own card, and isn't kept", async (t) => {
  const server = await startTestServer(t, { features: [sample] });
  const { owner } = server;
  const { id } = await dataOf(owner.post<{ id: string }>("/v1/sample/drafts", { text: "It left on Monday." }));
  const input = { question: "Is this too curt?", card_id: id };
  // The question is valid, but there is no model source yet, so this has to come before one is
  // added.
  assert.equal((await owner.post("/v1/ask", input)).error?.code, "conflict");
  const model = await addModelSource(t, owner, { answers: [{ text: "A little." }] });
  // A colleague can't use the question to learn about a card that isn't theirs.
  assert.equal((await (await server.addPerson()).post("/v1/ask", input)).status, 404);

  const { answer, answer_hash, grounded_on } = await dataOf(owner.post<AskAnswer>("/v1/ask", input));
  assert.deepEqual([answer, grounded_on], ["A little.", [{ type: "approval_item", id }]]);
  // Takes what stands between the last opening fence and the next closing one. Searching only
  // there shows that the card's words reached the model inside the fence, and not merely somewhere
  // in the prompt.
  const fenced = promptOf(await model.received(1))
    .split(EXTERNAL_FENCE.open)
    .at(-1)
    ?.split(EXTERNAL_FENCE.close)[0];
  assert.match(fenced ?? "", /It left on Monday/);
  // The log keeps a hash of the answer, but neither the question's words nor the answer's.
  const logged = JSON.stringify(brandOf(server).events.read({}));
  assert.deepEqual(
    [answer_hash, "too curt", answer].map((text) => logged.includes(text)),
    [true, false, false],
  );
});

test("an owner keeps the brand's list of image hosts", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const { store } = server.inside.shared(profile);
  // Written straight into the profile store, so that shop_hosts has a domain to show without going
  // through onboarding.
  store.put(owner.workspace_id, { set_at: server.now(), shopify_domain: "lamps.myshopify.com" });
  const add = (host: string, who = owner) => who.post<ImageHostsView>("/v1/image-hosts", { host });
  assert.equal((await add("not a host")).error?.message, "这不像一个网站域名");
  assert.equal((await add("cdn.example.com", await server.addPerson())).status, 403);
  // Scheme, www, capitals and path are dropped, which leaves cdn.example.com. Adding that host
  // again therefore keeps a single entry.
  await dataOf(add("https://www.CDN.example.com/a.png"));
  assert.deepEqual(await dataOf(add("cdn.example.com")), {
    hosts: [{ host: "cdn.example.com", added_at: server.now() }],
    shop_hosts: ["lamps.myshopify.com"],
  });
  assert.deepEqual((await dataOf((await server.addBrand()).get<ImageHostsView>("/v1/image-hosts"))).hosts, []);
  assert.deepEqual((await dataOf(owner.delete<ImageHostsView>("/v1/image-hosts/cdn.example.com"))).hosts, []);
});
