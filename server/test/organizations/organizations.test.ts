/*
 * Exercises the company routes under /v1/organizations, where a company groups brands and has
 * members, a mode and a setting for being discoverable. setUp starts a server with the sample
 * feature and returns the owner's company, its path, and helpers for bearer clients and for a
 * brand outside the company. The tests act over HTTP as people of different standing, and use
 * server.inside to prepare states or to read the log. Several restart the server before they look
 * at the result. The last test turns to the role list, whose holder counts belong to one brand.
 */
import assert from "node:assert/strict";
import { test, type TestContext } from "node:test";
import {
  SESSION_COOKIE,
  type BrandRow,
  type BrandSession,
  type MemberRow,
  type OrganizationView,
  type RoleView,
} from "@plenvaro/api";
import type { ApprovalItem } from "@plenvaro/contracts";
import { roleFromDocument } from "@plenvaro/roles/documents";
import { organizations } from "../../src/organizations/feature.ts";
import type { CompanyChange } from "../../src/organizations/directory/organizations.ts";
import { cookieOf, dataOf, sample, START_TIME, startTestServer, type Client } from "../../src/testing/index.ts";

interface Me {
  workspace_id: string;
  assignments: { role_id: string }[];
}

const companiesOf = (client: Client) => dataOf(client.get<OrganizationView[]>("/v1/organizations"));

async function setUp(t: TestContext) {
  const server = await startTestServer(t, { features: [sample] });
  const [company] = await companiesOf(server.owner);
  assert.ok(company);
  // Built on the stranger client, so the token alone decides who is asking.
  const bearer = (token: string) => server.stranger.with({ authorization: `Bearer ${token}` });
  /** Somebody else's brand on the same server, which belongs to no company yet. */
  const addForeignBrand = (name: string) => {
    // Goes straight to the identity store because a brand from server.addBrand joins the owner's
    // company, as the count of two brands in the next test shows.
    const { identity } = server.inside;
    const owner_id = identity.createPerson({ name, email: `${name}@example.com` }).id;
    const { id } = identity.createWorkspace({ name, kind: "personal", owner_id });
    return { workspace_id: id, owner_id, client: bearer(identity.issue("session", owner_id, id).token) };
  };
  return { server, company, path: `/v1/organizations/${company.id}`, bearer, addForeignBrand };
}

test("the owner changes the company, which stays solo however many brands it has", async (t) => {
  const { server, company, path } = await setUp(t);
  const changes: CompanyChange[] = [];
  // The listener has to be in place before the first patch, as it collects changes only from here
  // on.
  server.inside.shared(organizations).onCompanyChanged((change) => changes.push(change));
  await server.addBrand();

  await dataOf(server.owner.patch(path, { legal_name: " Acme Co., Ltd. ", domain: "acme.com", mode: "company" }));
  await dataOf(server.owner.patch(path, { legal_name: "ACME Limited", discoverable: true }));
  assert.equal((await server.owner.patch(path, { legal_name: " ", domain: "" })).error?.message, "公司全称不能为空");
  // Two entries for three patches: the one with a blank name is refused and announces nothing. The
  // first patch alters the company's key, while the second, which rewrites the name and keeps the
  // domain, does not.
  assert.deepEqual(
    changes.map(({ discoverable, key_changed }) => [discoverable, key_changed]),
    [
      [false, true],
      [true, false],
    ],
  );

  await server.restart();
  // The first patch asked for the mode "company", but the owner is the only member, so the company
  // still reads as solo, with two brands.
  assert.deepEqual(await companiesOf(server.owner), [
    {
      id: company.id,
      legal_name: "ACME Limited",
      domain: "acme.com",
      discoverable: true,
      owner_id: server.owner.person_id,
      role: "owner",
      brands: 2,
      members: 1,
      solo: true,
      mode: "solo",
      created_at: START_TIME,
    },
  ]);
});

test("the member list has everybody who was ever added, with their present brands", async (t) => {
  const { server, company, path } = await setUp(t);
  const second = await server.addBrand();
  const ann = await server.addPerson({ name: "Ann", workspace_id: second.workspace_id });
  const bo = await server.addPerson({ name: "Bo" });
  // Bo leaves the company but stays in the list, with the time of leaving and no brands. The test
  // clock has not moved, so that time is START_TIME.
  server.inside.identity.removeOrganizationMember(company.id, bo.person_id);

  // Ann belongs to the second brand only, yet she sees the members of the whole company.
  const rows = await dataOf(ann.get<MemberRow[]>(`${path}/members`));
  assert.deepEqual(
    rows.map(({ person_id, role, left_at, brands }) => [person_id, role, left_at, brands]),
    [
      [server.owner.person_id, "owner", undefined, [server.owner.workspace_id, second.workspace_id]],
      [ann.person_id, "member", undefined, [second.workspace_id]],
      [bo.person_id, "member", START_TIME, []],
    ],
  );
  assert.equal(rows[1]?.name, "Ann");
  // The count covers only those still in the company, the owner and Ann, although the list has
  // three rows.
  assert.equal((await companiesOf(ann))[0]?.members, 2);
});

test("an administrator adds a brand, switches to it and owns it", async (t) => {
  const { server, company, path, bearer } = await setUp(t);
  const admin = await server.addPerson();
  // The role is one in the company and not in a brand; it is what lets this person add brands.
  server.inside.identity.setOrganizationMemberRole(company.id, admin.person_id, "admin");
  assert.equal((await admin.post(`${path}/brands`, { name: " " })).error?.message, "品牌名不能为空");

  const added = await admin.post<BrandRow>(`${path}/brands`, { name: " Nordlicht " });
  assert.equal(added.status, 201);
  const { workspace_id } = added.data;
  // The switch below must find the new brand and its owner's grant after a restart.
  await server.restart();

  const session = await dataOf(admin.post<BrandSession>(`${path}/brands/${workspace_id}/switch`));
  assert.deepEqual([session.name, session.expires_at], ["Nordlicht", "2026-03-02T14:00:00.000Z"]);
  const me = await dataOf(bearer(session.session_token).get<Me>("/v1/me"));
  // The session is for the new brand, where the administrator who added it holds common.owner and
  // nothing else.
  assert.deepEqual([me.workspace_id, me.assignments.map(({ role_id }) => role_id)], [workspace_id, ["common.owner"]]);

  // The company's owner sees the brand, but isn't in it.
  assert.equal((await dataOf(server.owner.get<BrandRow[]>(`${path}/brands`))).length, 2);
  const { error } = await server.owner.post(`${path}/brands/${workspace_id}/switch`);
  assert.deepEqual([error?.code, error?.message], ["forbidden", "你不在这个品牌里；让公司管理员把你加进去"]);
});

test("a page that switches brands gets a cookie, and no token that its scripts could read", async (t) => {
  const { server, path } = await setUp(t);
  const { workspace_id } = await server.addBrand();
  // The owner's token is sent as a cookie here, the way a page would, and not as a bearer token.
  const page = server.stranger.with({ cookie: `${SESSION_COOKIE}=${server.owner.token}` });
  const answer = await page.post<BrandSession>(`${path}/brands/${workspace_id}/switch`);
  // The comparison is with the exact list of keys, so a session_token in the body would fail it.
  // The cookie is then shown to work by itself.
  assert.deepEqual(Object.keys(answer.data), ["workspace_id", "name", "expires_at"]);
  const me = await dataOf(server.stranger.with({ cookie: cookieOf(answer) }).get<Me>("/v1/me"));
  assert.equal(me.workspace_id, workspace_id);
});

test("a brand's row counts the viewer's own waiting and failed cards", async (t) => {
  const { server, path } = await setUp(t);
  const second = await server.addBrand("Nordlicht");
  const ann = await server.addPerson();
  const propose = (client: Client, draft: object) =>
    dataOf(client.post<ApprovalItem>("/v1/sample/drafts", { text: "Hello", ...draft }));
  // The card is addressed to Ann, so it waits for her and not for the owner who proposed it.
  await propose(server.owner, { to: [ann.person_id] });
  await propose(second, {});
  // No one delivers to this channel, so the card, once approved, turns into the failed one that
  // the alerts count.
  const { id } = await propose(second, { channel: "taken-by-nobody" });
  const { cards } = server.inside.brands.forWorkspace(second.workspace_id);
  await cards.decide(id, second.person_id, {
    action: "approve",
    via: "workstation",
    decision_token: cards.require(id).deliveries[0]?.decision_token ?? "",
  });
  // Time has to pass before the approved card counts as failed.
  await server.advance(130_000);

  const rowsOf = async (client: Client) => {
    const rows = await dataOf(client.get<BrandRow[]>(`${path}/brands`));
    return rows.map(({ workspace_id, current, pending_approvals, alerts }) => [
      workspace_id,
      current,
      pending_approvals,
      alerts,
    ]);
  };
  // The owner's own brand shows no waiting card, since the one there is Ann's. The second brand
  // has one waiting and one failed.
  assert.deepEqual(await rowsOf(server.owner), [
    [server.owner.workspace_id, true, 0, 0],
    [second.workspace_id, false, 1, 1],
  ]);
  assert.deepEqual(await rowsOf(ann), [[ann.workspace_id, true, 1, 0]]);
});

test("each route asks for its standing in the company, and another company's ids are not found", async (t) => {
  const { server, company, path, bearer, addForeignBrand } = await setUp(t);
  const { identity } = server.inside;
  const { workspace_id, person_id } = server.owner;
  const foreign = addForeignBrand("rival");
  // Migrating gives the rival's brand a company of its own, so its owner comes as a member of
  // another company and not as a person without any.
  server.inside.shared(organizations).migrate({ workspace_id: foreign.workspace_id });
  const guest = await server.addPerson({ person_id: identity.createPerson({ name: "G", email: "g@example.com" }).id });
  const run = bearer(identity.issue("runtime", person_id, workspace_id).token);

  // The statuses come in the order of the requests: change the company, add a brand, list members,
  // list brands, switch.
  const statusesOf = async (client: Client) => {
    const answers = await Promise.all([
      client.patch(path, { legal_name: "Mine now" }),
      client.post(`${path}/brands`, { name: "Mine" }),
      client.get(`${path}/members`),
      client.get(`${path}/brands`),
      client.post(`${path}/brands/${workspace_id}/switch`),
    ]);
    return answers.map(({ status }) => status);
  };
  // Owning a brand does not make a person an administrator of the company: changing it and adding
  // brands are refused, while reading and switching are allowed.
  assert.deepEqual(await statusesOf(await server.addPerson({ role_id: "common.owner" })), [403, 403, 200, 200, 200]);
  assert.deepEqual(await statusesOf(guest), [403, 403, 403, 403, 403]);
  // The token is the company owner's, but a runtime one, and gets no further than the guest does.
  assert.deepEqual(await statusesOf(run), [403, 403, 403, 403, 403]);
  // For somebody from another company the answer is 404 throughout, which does not reveal that the
  // company exists.
  assert.deepEqual(await statusesOf(foreign.client), [404, 404, 404, 404, 404]);

  const seenByGuest = (await companiesOf(guest)).map(({ legal_name, role, brands }) => [legal_name, role, brands]);
  assert.deepEqual(seenByGuest, [[company.legal_name, "member", 1]]);
  assert.equal(
    (await companiesOf(foreign.client)).some(({ id }) => id === company.id),
    false,
  );
  // The owner is first made a member of the rival's brand, so the refusal must rest on the brand
  // belonging to another company and not on a missing membership.
  identity.addMember({ workspace_id: foreign.workspace_id, person_id, role: "member", ranges: [] });
  const { error } = await server.owner.post(`${path}/brands/${foreign.workspace_id}/switch`);
  assert.deepEqual([error?.code, error?.message], ["not_found", `这家公司下没有这个品牌：${foreign.workspace_id}`]);
});

test("a migrated company gets its mode at the next start, once, from who is in it", async (t) => {
  const { server, addForeignBrand } = await setUp(t);
  const alone = addForeignBrand("alone");
  const shared = addForeignBrand("shared");
  for (const { workspace_id } of [alone, shared]) await server.addPerson({ workspace_id });
  // Each brand now has two people. The second one leaves the brand "alone", which makes it solo by
  // who is present and not by who was ever added.
  const [, leaver] = server.inside.identity.members(alone.workspace_id);
  server.inside.identity.leaveWorkspace(alone.workspace_id, leaver?.person_id ?? "");
  // The brand "alone" is migrated twice, and its log below must still have just one
  // organization.created.
  for (const { workspace_id } of [alone, shared, alone]) {
    server.inside.shared(organizations).migrate({ workspace_id, discoverable: true });
  }
  assert.equal(server.inside.shared(organizations).modeOfSync(shared.workspace_id), "peers");
  await server.restart();
  // The second restart must find the mode settled; if it were inferred again, the log would have
  // another organization.mode_changed.
  await server.restart();

  const cases = [
    [alone, { mode: "solo", discovery_off: true }],
    [shared, { mode: "peers" }],
  ] as const;
  for (const [{ client, workspace_id }, settled] of cases) {
    const [view] = await companiesOf(client);
    // Both were migrated as discoverable. The one with peers stays so, while the solo one has it
    // switched off, which its event records as discovery_off.
    assert.deepEqual([view?.mode, view?.discoverable], [settled.mode, settled.mode !== "solo"]);
    const events = server.inside.eventLog.readSync({ workspace_id });
    assert.deepEqual(
      events.map(({ type }) => type),
      ["organization.created", "organization.mode_changed"],
    );
    assert.deepEqual(events[1]?.payload, { organization_id: view?.id, inferred: true, ...settled });
  }
});

test("the roles are listed with their holders in the caller's brand", async (t) => {
  const { server } = await setUp(t);
  server.inside.roles.roles.register(
    roleFromDocument({
      id: "dtc.desk",
      version: "1.0.0",
      name: { zh: "前台", en: "Desk" },
      description: "回客户的信",
      domain: "dtc",
      actions: [{ id: "reply", draft_channel: "email", risk_class: "low" }],
    }),
  );
  const ann = await server.addPerson({ role_id: "dtc.desk" });
  const second = await server.addBrand();
  const roleIn = async (client: Client, role_id: string) =>
    (await dataOf(client.get<RoleView[]>("/v1/roles"))).find(({ id }) => id === role_id);
  const desk = await roleIn(ann, "dtc.desk");
  // The listed action lacks the draft_channel it was registered with, and has the route_to that
  // the document left out.
  assert.deepEqual([desk?.holders, desk?.actions], [1, [{ id: "reply", risk_class: "low", route_to: "role_holder" }]]);
  assert.equal((await roleIn(second, "dtc.desk"))?.holders, 0);
  // Each brand has its own holder of common.owner, so the count is one and not the sum over both
  // brands.
  assert.equal((await roleIn(second, "common.owner"))?.holders, 1);
});
