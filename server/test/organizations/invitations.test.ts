/*
 * Tests the way of an invitation from the link to an account: what position and roles it gives,
 * when the link stops working, and who may use it for an address that is already known.
 * Invitations come from a brand or from the company, and accepting one signs its user in to the
 * brand that the token belongs to. The recurring concern is that holding a link doesn't prove who
 * somebody is, so an existing account with rights elsewhere can be reached only by its own
 * signed-in person.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { InvitationView, MemberView, PositionView } from "@plenvaro/api";
import { work } from "../../src/work/feature.ts";
import { dataOf, startTestServer } from "../../src/testing/index.ts";
import { accept, assertRefused, brandOf, companyOf, eventsOf, invite } from "./people-kit.ts";

const BAD_LINK = "邀请链接无效或已过期";
const ACCEPT = "/v1/invitations/accept";

test("a colleague accepts an invitation to a position, sees only what is hers, and is locked out once removed", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const otherBrand = await server.addBrand();
  // The owner of each brand is the sole participant, so the matters must stay hidden from anybody
  // invited later.
  const matterOf = async ({ person_id, workspace_id }: typeof owner) =>
    (await brandOf(server, workspace_id).use(work)).work.createMatter({
      kind: "project",
      title: "Private",
      participants: [person_id],
    });
  const matters = [await matterOf(owner), await matterOf(otherBrand)];
  const foreign = await invite(otherBrand, { email: "else@example.com" });
  // The address has a leading space and capitals. It must be stored in one form, since the same
  // mailbox is invited again further down in lower case.
  const { token } = await invite(owner, { email: " Mei@Example.com", name: "Mei", position_id: "customer-care" });

  const mei = await accept(server, token);
  const position = await dataOf(owner.get<PositionView>("/v1/org/positions/customer-care"));
  // The expected roles are read from the position itself, so the test keeps up when its default
  // duties change.
  const duties = position.roles.filter((duty) => duty.default).map(({ role_id }) => role_id);
  assert.ok(duties.includes("dtc.support"));
  // The member role comes first and belongs to no position; the duties follow under customer-care.
  // The set keeps a role that appears in both from being expected twice.
  assert.deepEqual(
    mei.assignments.map(({ role_id, position_id }) => [role_id, position_id]),
    [...new Set(["common.member", ...duties])].map((id) => [id, id === "common.member" ? undefined : "customer-care"]),
  );
  const members = await dataOf(mei.browser.get<MemberView[]>("/v1/org/members"));
  assert.deepEqual(
    members
      .at(-1)
      ?.positions.map(({ id }) => id)
      .toSorted(),
    ["assistant", "customer-care"],
  );
  assert.equal(companyOf(server).mode, "peers");
  assert.partialDeepStrictEqual(eventsOf(server, "invitation.created"), [{ payload: { email_domain: "example.com" } }]);
  // Events may keep the domain of the address, but neither the mailbox nor the token, in whatever
  // case.
  assert.doesNotMatch(JSON.stringify(brandOf(server).events.read({})), new RegExp(`mei@|${token}`, "i"));

  await assertRefused(server.stranger.post(ACCEPT, { token }), "not_found", BAD_LINK);
  await assertRefused(mei.browser.post("/v1/org/invitations", { email: "pal@example.com" }), "forbidden");
  // Works under the first assignment after the plain member role, to show that a duty doesn't open
  // private matters either.
  const atWork = mei.browser.with({ "x-assignment": mei.assignments[1]?.id ?? "" });
  for (const { id } of matters) await assertRefused(atWork.get(`/v1/matters/${id}`), "not_found");
  // Another brand's invitation is reported as missing, not as forbidden.
  await assertRefused(owner.delete(`/v1/org/invitations/${foreign.id}`), "not_found", "没有这条邀请");

  // Issued while she is still a member. Her removal must void it, or she could use it to come
  // straight back.
  const spare = await invite(owner, { email: "mei@example.com" });
  const removed = await dataOf(owner.delete(`/v1/org/members/${mei.person_id}`));
  assert.deepEqual(removed, { revoked_assignments: mei.assignments.length });
  await assertRefused(mei.browser.get("/v1/me"), "unauthenticated");
  await assertRefused(server.stranger.post(ACCEPT, { token: spare.token }), "not_found", BAD_LINK);
  // A removed member stays in the company's records with the time she left.
  assert.ok(companyOf(server).members.at(-1)?.left_at);
});

test("the token picks the brand, and a link that is revoked or expired opens nothing", async (t) => {
  const server = await startTestServer(t);
  const owner = await server.addBrand();
  // Awaited one after another, so the invitations have a definite order. The list at the end is
  // newest first: c expired, b revoked, a accepted.
  const [taken, revoked, late] = [
    await invite(owner, { email: "a@example.com" }),
    await invite(owner, { email: "b@example.com" }),
    await invite(owner, { email: "c@example.com" }),
  ];
  const { browser, assignments } = await accept(server, taken.token);
  assert.equal((await dataOf(browser.get<{ workspace_id: string }>("/v1/me"))).workspace_id, owner.workspace_id);
  assert.deepEqual(
    assignments.map(({ role_id }) => role_id),
    ["common.member"],
  );

  // An accepted invitation can't be revoked any more; taking the person out is a separate act.
  await assertRefused(owner.delete(`/v1/org/invitations/${taken.id}`), "conflict");
  await assertRefused(owner.post("/v1/org/invitations", { email: "d@example.com", position_id: "x" }), "not_found");
  await dataOf(owner.delete(`/v1/org/invitations/${revoked.id}`));
  // Seven days are enough for the unused link to expire. The revoked one keeps its own state and
  // isn't listed as expired.
  await server.advance(7 * 24 * 3_600_000);
  for (const { token } of [revoked, late]) {
    await assertRefused(server.stranger.post(ACCEPT, { token }), "not_found", BAD_LINK);
  }
  const listed = await dataOf(owner.get<InvitationView[]>("/v1/org/invitations"));
  assert.deepEqual(
    listed.map(({ state }) => state),
    ["expired", "revoked", "accepted"],
  );
});

test("an inviter can't sign in as somebody who may do more than they", async (t) => {
  const server = await startTestServer(t);
  const { identity } = server.inside;
  const { workspace_id } = await server.addBrand();
  const inviter = await server.addPerson({ workspace_id, role_id: "common.owner" });
  const coOwner = await server.addPerson({ workspace_id, role_id: "common.owner" });
  const elsewhere = await server.addPerson();
  const administrator = await server.addPerson({ workspace_id });
  identity.setOrganizationMemberRole(companyOf(server).id, administrator.person_id, "admin");

  // Four people whose accounts reach further than the inviter's brand or equal her in it: the
  // company's owner, a fellow owner, a member of another brand and the company's administrator.
  for (const person of [server.owner, coOwner, elsewhere, administrator]) {
    const { token } = await invite(inviter, { email: identity.requirePerson(person.person_id).email });
    // A token issued for a runtime carries the right person's id but isn't that person signed in,
    // so it is refused like the others.
    const run = identity.issue("runtime", person.person_id, person.workspace_id).token;
    for (const impostor of [server.stranger, inviter, server.stranger.with({ authorization: `Bearer ${run}` })]) {
      await assertRefused(impostor.post(ACCEPT, { token }), "forbidden");
    }
    // The three refusals before this haven't spent the link, so the right person can still use it.
    assert.equal((await person.post(ACCEPT, { token })).status, 200);
  }
});

test("a former colleague can return, and whoever merely has the link doesn't get her old account", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const { identity } = server.inside;
  const toBrand = async (email: string) => (await invite(owner, { email })).token;
  async function toCompany(email: string): Promise<string> {
    const path = `/v1/organizations/${companyOf(server).id}/members`;
    const invited = owner.post<{ tokens: { token: string }[] }>(path, { email, brands: [owner.workspace_id] });
    return (await dataOf(invited)).tokens[0]?.token ?? "";
  }
  // Makes somebody who took part in a private matter and was then removed, so the tests can see
  // whether a new invitation brings the old access back.
  async function leaver() {
    const person = await server.addPerson();
    const matter = (await brandOf(server).use(work)).work.createMatter({
      kind: "project",
      title: "Private",
      participants: [person.person_id],
    });
    await dataOf(owner.delete(`/v1/org/members/${person.person_id}`));
    return { person_id: person.person_id, email: identity.requirePerson(person.person_id).email, matter };
  }

  // Both ways of inviting, by the brand and by the company, must treat a returning address alike.
  for (const inviteBack of [toBrand, toCompany]) {
    const { person_id, email, matter } = await leaver();
    const back = await accept(server, await inviteBack(email));
    // She gets a new account under the old address. The matter stays closed to it, and the old
    // account belongs to no company.
    assert.notEqual(back.person_id, person_id);
    assert.equal(back.email, email);
    const atWork = back.browser.with({ "x-assignment": back.assignments[0]?.id ?? "" });
    await assertRefused(atWork.get(`/v1/matters/${matter.id}`), "not_found");
    assert.deepEqual(identity.organizationsOf(person_id), []);
  }

  const { person_id, email } = await leaver();
  // This time the former colleague is active in another brand, so her account is in use. A
  // stranger with the link is refused, and she herself, signed in, keeps her old id.
  const elsewhere = await server.addPerson({ person_id, workspace_id: (await server.addBrand()).workspace_id });
  const token = await toBrand(email);
  await assertRefused(server.stranger.post(ACCEPT, { token }), "forbidden");
  assert.equal((await dataOf(elsewhere.post<{ person_id: string }>(ACCEPT, { token }))).person_id, person_id);
});

test("an invitation is worth no more than its inviter's right is when it is accepted", async (t) => {
  const server = await startTestServer(t);
  const mei = await server.addPerson({ role_id: "common.owner" });
  const { token } = await invite(mei, { email: "back-door@example.com", position_id: "owner" });
  // The inviter loses her owner's assignment after sending the link. Her right is checked again on
  // acceptance, so the link fails and is listed as revoked.
  await dataOf(server.owner.post(`/v1/org/assignments/${mei.assignment_id}/revoke`));

  await assertRefused(server.stranger.post(ACCEPT, { token }), "not_found", BAD_LINK);
  assert.equal((await dataOf(server.owner.get<InvitationView[]>("/v1/org/invitations")))[0]?.state, "revoked");
});

test("the founder of another company can't sign in as somebody whom this one is waiting for", async (t) => {
  const server = await startTestServer(t);
  const { identity } = server.inside;
  const email = "awaited@example.com";
  // The company expects this address but has given it no brand, so the person exists without any
  // role in one.
  await dataOf(server.owner.post(`/v1/organizations/${companyOf(server).id}/members`, { email, brands: [] }));
  const { id: person_id } = identity.createPerson({ name: "Outsider", email: "outsider@example.com" });
  const { id: workspace_id } = identity.createWorkspace({ name: "Other", kind: "shared", owner_id: person_id });
  // The outsider owns a workspace of her own and may invite there. Her link for the awaited
  // address must not sign her in as that person.
  const { token } = await invite(await server.addPerson({ person_id, workspace_id, role_id: "common.owner" }), {
    email,
  });

  await assertRefused(server.stranger.post(ACCEPT, { token }), "forbidden");
});

test("an invitation's link opens the built-in page", async (t) => {
  const server = await startTestServer(t);
  const { token } = await invite(server.owner, { email: "a@example.com" });
  const page = await server.stranger.fetch(`/invite/${token}`, { headers: { accept: "text/html" } });
  assert.match(await page.text(), /src="\/page\.js"/);
  // Fetching it, as a chat's link preview does, doesn't spend it.
  await accept(server, token);
});
