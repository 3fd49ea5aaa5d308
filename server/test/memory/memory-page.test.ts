/*
 * Drives the memory endpoints of a started test server and checks what different callers may see
 * or change. One entry's life is followed through edits, replacement, promotion and deletion, then
 * read back after a restart from the layer lists and the journal. The access tests put an entry's
 * id through the same six requests for a colleague, for another brand and for the owner, so the
 * order of the statuses matters. Later tests also go below HTTP, calling the personal memory store
 * directly or spoiling a data file while the server is stopped.
 */
import assert from "node:assert/strict";
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import type { JournalRecord, MemoryEntry } from "@plenvaro/knowledge";
import { type Client, dataOf, startTestServer } from "@plenvaro/server/testing";
import { memory } from "../../src/memory/feature.ts";
import { bodiesOf, MEMBER_LAYER, OWNER_LAYER, write } from "./memory-kit.ts";

const found = async (client: Client, query: string) =>
  (await dataOf(client.get<{ hits: { entry: MemoryEntry }[] }>(`/v1/memory/search?${query}`))).hits.map(
    ({ entry }) => entry.body,
  );
const journal = async (client: Client, layer: string) =>
  (await dataOf(client.get<{ changes: JournalRecord[] }>(`/v1/memory/journal?${layer}`))).changes.map(
    ({ kind, text }) => `${kind} ${text}`,
  );

/** The statuses of everything that can be asked of one entry. */
async function statusesOn(client: Client, id: string): Promise<number[]> {
  // The order is get, edit, confirm, retire, promote, delete, and the expected lists rely on it.
  // The requests run together and would change or delete the entry if allowed, so this suits
  // callers who are to be refused.
  const path = `/v1/memory/${id}`;
  const answers = await Promise.all([
    client.get(path),
    client.patch(path, { body: "mine now" }),
    client.post(`${path}/confirm`),
    client.post(`${path}/retire`),
    client.post(`${path}/promote`, { to_tier: "personal" }),
    client.delete(path),
  ]);
  return answers.map(({ status }) => status);
}

test("an entry is written, edited, replaced, promoted and deleted, and the journal outlasts a restart", async (context) => {
  const server = await startTestServer(context);
  const { owner } = server;
  const { id } = await write(owner, { tier: "role", scope_id: "common.owner", body: "落款用 Mia" });
  const edited = await dataOf(
    owner.patch(`/v1/memory/${id}`, { pinned: true, expires_at: "2027-01-01T08:00:00+08:00" }),
  );
  // Priority was not sent, so 90 is the server's own value here. The expiry comes back in UTC:
  // 08:00 at +08:00 is 00:00Z.
  assert.partialDeepStrictEqual(edited, {
    body: "落款用 Mia",
    pinned: true,
    priority: 90,
    expires_at: "2027-01-01T00:00:00.000Z",
  });
  assert.equal((await owner.patch(`/v1/memory/${id}`, { body: " " })).error?.message, "记忆条目不能是空的");

  const { replacement } = await dataOf(
    owner.post<{ replacement: MemoryEntry }>(`/v1/memory/${id}/retire`, { replacement: "落款用 Leo" }),
  );
  // Search skips the retired entry, although both bodies contain the searched word.
  assert.deepEqual(await found(owner, `${OWNER_LAYER}&q=落款`), ["落款用 Leo"]);
  assert.equal((await owner.post(`/v1/memory/${id}/promote`, { to_tier: "company" })).status, 409);
  await dataOf(owner.post(`/v1/memory/${replacement.id}/promote`, { to_tier: "company" }));
  await dataOf(owner.delete(`/v1/memory/${id}`));

  await server.restart();
  assert.deepEqual([await bodiesOf(owner, OWNER_LAYER), await bodiesOf(owner, "tier=company")], [[], ["落款用 Leo"]]);
  // With status=all the role layer still shows Leo, because promotion leaves an inactive entry
  // behind, while the deleted Mia is gone from the list altogether.
  assert.deepEqual(await bodiesOf(owner, `${OWNER_LAYER}&status=all`), ["落款用 Leo"]);
  // The journal runs newest first and keeps the text of deleted entries. Mia's deletion came after
  // Leo's promotion, which the role layer records as a removal.
  assert.deepEqual((await journal(owner, OWNER_LAYER)).slice(0, 2), ["removed 落款用 Mia", "removed 落款用 Leo"]);

  // 21,846 characters of three UTF-8 bytes make 65,538; the 13 bytes of the entry already in the
  // company layer bring the total to 65,551.
  const tooMuch = await owner.post("/v1/memory", { tier: "company", body: "满".repeat(21_846) });
  assert.deepEqual([tooMuch.status, tooMuch.error?.message.slice(0, 18)], [400, "该记忆层写入后将占 65551 字节"]);
  assert.equal((await owner.get("/v1/memory/search?tier=company&q=%20")).error?.message, "要搜什么？");
});

test("one writes only where one may read, and for the whole brand only as its owner", async (context) => {
  const server = await startTestServer(context);
  const member = await server.addPerson();
  const ofOwners = await write(server.owner, { tier: "role", scope_id: "common.owner", body: "owners only" });
  const ofBrand = await write(server.owner, { tier: "company", body: "for everybody" });
  const own = await write(member, { tier: "role", scope_id: "common.member", body: "ours" });

  assert.deepEqual(await statusesOn(member, ofOwners.id), [403, 403, 403, 403, 403, 403]);
  // A brand-wide entry may be read by a colleague, hence the one 200.
  assert.deepEqual(await statusesOn(member, ofBrand.id), [200, 403, 403, 403, 403, 403]);
  const refused = await Promise.all([
    member.get(`/v1/memory?${OWNER_LAYER}`),
    member.get("/v1/memory/search?tier=role&q=owners"),
    member.post("/v1/memory", { tier: "company", body: "x" }),
    member.post("/v1/memory", { tier: "role", scope_id: "common.owner", body: "x" }),
    member.post(`/v1/memory/${own.id}/promote`, { to_tier: "company" }),
    member.post("/v1/memory/copy", { from: "a", into: "b" }),
  ]);
  assert.deepEqual(
    refused.map(({ status }) => status),
    [403, 403, 403, 403, 403, 403],
  );

  // A runtime token issued for the member may not delete even the member's own entry.
  const { token } = server.inside.identity.issue("runtime", member.person_id, member.workspace_id, 60_000);
  assert.equal((await member.with({ authorization: `Bearer ${token}` }).delete(`/v1/memory/${own.id}`)).status, 403);
  assert.deepEqual(await bodiesOf(member, MEMBER_LAYER), ["ours"]);

  const elsewhere = await server.addBrand();
  // Another brand gets 404 where a colleague gets 403, so the answer doesn't reveal that the id
  // exists.
  assert.deepEqual(await statusesOn(elsewhere, ofBrand.id), [404, 404, 404, 404, 404, 404]);
  assert.deepEqual(await found(elsewhere, `tier=company&scope_id=${member.workspace_id}&q=everybody`), []);
});

test("not even the owner can list, search or delete a person's assistant memories", async (context) => {
  const server = await startTestServer(context);
  const { owner } = server;
  const member = await server.addPerson();
  const { person_id } = member;
  const { personal } = await server.inside.brands.forWorkspace(member.workspace_id).use(memory);
  const [kept] = await personal.remember(person_id, [{ text: "我周五不开会", asked: true }], { session_id: "chat" });
  assert.ok(kept);
  assert.deepEqual(await found(member, "tier=personal&q=开会"), ["我周五不开会"]);

  const layer = "tier=personal";
  // Without a scope the personal tier means the asker's own, so the owner gets empty lists rather
  // than an error.
  assert.deepEqual(
    [await bodiesOf(owner, layer), await found(owner, `${layer}&q=开会`), await journal(owner, layer)],
    [[], [], []],
  );
  for (const path of ["", "/search", "/journal"]) {
    const { error } = await owner.get(`/v1/memory${path}?${layer}&q=开会&scope_id=${person_id}`);
    assert.equal(error?.message, "「我的」记忆只有本人看得到，负责人也不行");
  }
  assert.deepEqual(await statusesOn(owner, kept.id), [404, 404, 404, 404, 404, 404]);
  // The store checks the person as well as the id: a mismatch returns undefined and removes
  // nothing.
  assert.equal(await personal.remove(owner.person_id, kept.id), undefined);
  assert.deepEqual(personal.list(person_id), [kept]);

  await personal.remove(person_id, kept.id);
  const events = [await server.waitForEvent("memory.added"), await server.waitForEvent("memory.removed")];
  // Both events share a trace id built from the entry's id. They differ in actor and in
  // written_by, the assistant adding and the person removing.
  const payload = { entry_id: kept.id, tier: "personal", scope_id: person_id, skill: "my-assistant", by: person_id };
  assert.deepEqual(
    events.map((event) => [event.actor, event.correlation.trace_id, event.payload]),
    [
      [{ kind: "agent", id: "assistant" }, `tr_amem_${kept.id}`, { ...payload, written_by: "ai" }],
      [{ kind: "person", id: person_id }, `tr_amem_${kept.id}`, { ...payload, written_by: "person" }],
    ],
  );
});

test("the switch is one person's in one brand, and a damaged file is set aside", async (context) => {
  const server = await startTestServer(context);
  const { owner } = server;
  const path = "/v1/settings/auto-memory";
  const isOn = async (client: Client) => (await dataOf(client.get<{ enabled: boolean }>(path))).enabled;
  const others = [await server.addPerson(), await server.addBrand()];
  await dataOf(owner.put(path, { enabled: false }));
  await server.restart();
  assert.deepEqual(await Promise.all([owner, ...others].map(isOn)), [false, true, true]);

  await server.stop();
  writeFileSync(join(server.dataDir, "auto-memory.json"), '{"half');
  await server.restart();
  // The unreadable file counts as no setting, so the switch is back on. Saving again must leave
  // the set-aside copy untouched.
  assert.equal(await isOn(owner), true);
  await dataOf(owner.put(path, { enabled: false }));
  const aside = readdirSync(server.dataDir).filter((name) => name.startsWith("auto-memory.json.damaged"));
  assert.deepEqual(
    aside.map((name) => readFileSync(join(server.dataDir, name), "utf8")),
    ['{"half'],
  );
  assert.match(server.reports[0]?.what ?? "", /auto-memory\.json is damaged/);
});
