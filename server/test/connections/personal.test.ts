/*
 * Follows accounts that belong to one person, and a shop that passes from one brand to another. A
 * colleague may connect an account of their own only once the organisation's mode is "peers",
 * which the tests set directly on the identity store. Ownership is checked from both sides, by
 * what each person's list contains and by what a token of the brand can reach.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ConnectAnswer, ConnectionRow } from "@plenvaro/api/routes/connections/connections";
import { startGoogle, startShopify } from "@plenvaro/connect-runtime/testing";
import { HOUR_MS } from "@plenvaro/contracts/durations";
import { dataOf } from "@plenvaro/server/testing";
import { joins } from "../../src/organizations/joins/feature.ts";
import { brandConnections, connectGmail, connectShop, setGoogleClient, startWorld } from "./connections-kit.ts";

test("a colleague's own account is theirs alone, and leaves with them", async (t) => {
  const google = await startGoogle(t);
  const { server, owner } = await startWorld(t, [google]);
  await setGoogleClient(owner);
  const colleague = await server.addPerson();
  const begin = { service: "gmail", personal: true };
  // In the organisation's first mode the same request ends in a conflict, so this has to run
  // before the mode is changed.
  assert.equal((await colleague.post("/v1/connections", begin)).error?.code, "conflict");
  const { org_id = "" } = server.inside.identity.requireWorkspace(colleague.workspace_id);
  server.inside.identity.updateOrganization(org_id, { mode: "peers" });

  const brands = (await connectGmail(owner, google)).connection;
  // Aliases are shared between the brand's accounts and personal ones, so the colleague can't take
  // the one in use. The brand's account is then deleted, which leaves the colleague's as the only
  // one.
  const taken = await colleague.post("/v1/connections", { ...begin, alias: brands?.alias });
  assert.match(taken.error?.message ?? "", /已经有人用了/);
  await dataOf(owner.delete(`/v1/connections/${brands?.id}`));

  // Decides which account signs in on Google's page from here on.
  google.account = "mei@gmail.com";
  const { connection } = await connectGmail(colleague, google, { personal: true });
  assert.partialDeepStrictEqual(connection, { ownership: "personal", identity: { display_name: "mei@gmail.com" } });
  assert.deepEqual(await dataOf(owner.get("/v1/connections")), []);
  assert.deepEqual(await dataOf(owner.get("/v1/mailboxes")), []);
  const { connect } = await brandConnections(server);
  // The token is for the owner's assignment. The colleague's mailbox is the only one left, and the
  // call must fail rather than fall back to it.
  const token = await connect.mintToken(server.owner.assignment_id, "role-apply");
  await assert.rejects(connect.execute("gmail.get_profile", {}, { token }), { message: "gmail 没有默认连接" });

  const path = `/v1/org/members/${colleague.person_id}`;
  // The preview names the accounts that go with the person, and has to be read before the removal.
  assert.deepEqual(await dataOf(owner.get(`${path}/remove-preview`)), {
    personal_connections: [{ workspace_id: colleague.workspace_id, id: connection?.id, label: "mei@gmail.com" }],
  });
  await dataOf(owner.delete(path));
  // One grant was revoked when the brand's account was deleted, the other when the colleague was
  // removed.
  assert.equal(google.revoked.length, 2);
  assert.deepEqual(await connect.connections(colleague.workspace_id), []);
});

test("an own account that was authorised while nobody looked doesn't become the brand's", async (t) => {
  const google = await startGoogle(t);
  const { server, owner } = await startWorld(t, [google]);
  await setGoogleClient(owner);
  const colleague = await server.addPerson();
  const { org_id = "" } = server.inside.identity.requireWorkspace(colleague.workspace_id);
  server.inside.identity.updateOrganization(org_id, { mode: "peers" });
  const begun = await dataOf(colleague.post<ConnectAnswer>("/v1/connections", { service: "gmail", personal: true }));
  assert.ok("authorization_url" in begun);
  await google.authorize(begun.authorization_url);
  // Nobody polled the request, and after an hour away the server finds a connection it never saw
  // completed. The owner looks first, so an account wrongly taken for the brand's would appear in
  // that list.
  await server.stayDownFor(HOUR_MS);
  assert.deepEqual(await dataOf(owner.get("/v1/connections")), []);
  const [own] = await dataOf(colleague.get<ConnectionRow[]>("/v1/connections"));
  assert.deepEqual([own?.ownership, own?.owner_person_id], ["personal", colleague.person_id]);
});

test("a shop that moves to another brand is read and renewed there, and gone here", async (t) => {
  const shopify = await startShopify(t);
  const { server, owner } = await startWorld(t, [shopify]);
  const other = await server.addBrand();
  const { id: connection_id } = await connectShop(owner, shopify);
  // Both brands now hold a connection to the same shop, so the one that moves meets another of its
  // kind on arrival.
  await connectShop(other, shopify);
  const move = { connection_id, from: server.owner.workspace_id, to: other.workspace_id };
  await server.inside.shared(joins).transferConnection?.(move);
  // It is asked again after a crash.
  await server.inside.shared(joins).transferConnection?.(move);
  assert.deepEqual(await dataOf(owner.get("/v1/connections")), []);
  const rows = await dataOf(other.get<ConnectionRow[]>("/v1/connections"));
  // "default" was taken in the receiving brand, so the arriving connection becomes "default-2".
  // Two rows also show that asking for the move twice added nothing.
  assert.deepEqual(rows.map(({ alias }) => alias).toSorted(), ["default", "default-2"]);
  const { broker } = await brandConnections(server, other.workspace_id);
  // The id stays the same through the move, and the receiving brand's broker has to know it in
  // order to renew it.
  assert.deepEqual(await broker.refresh(connection_id), { connection_id });
  assert.partialDeepStrictEqual(await dataOf(other.post(`/v1/connections/${connection_id}/check`)), { ok: true });
});
