/*
 * Tests the identity store directly, without a gateway: people and their addresses, companies,
 * brands, memberships, invitations and tokens. Each test builds its own company, where ann owns
 * the company and its three brands, and bob starts out in none of them until join is called. The
 * clock stands still unless a test moves it, so records made in a row carry the same time, and
 * lifetimes can be checked at the exact millisecond.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openIdentity, START } from "./gateway-kit.ts";

const MINUTE = 60_000;

function company() {
  const opened = openIdentity();
  const { identity } = opened;
  const [ann = "", bob = ""] = ["ann", "bob"].map((name) => identity.createPerson({ email: `${name}@x.io`, name }).id);
  // The padded name and the blank domain are read back in the test of an organisation's details,
  // as "Acme" and as no domain at all.
  const org = identity.createOrganization({ legal_name: " Acme ", owner_id: ann, domain: " " }).id;
  const [one = "", two = "", three = ""] = ["One", "Two", "Three"].map(
    (name) => identity.createWorkspace({ name, kind: "shared", owner_id: ann, org_id: org }).id,
  );
  const join = (workspace_id: string) =>
    identity.addMember({ workspace_id, person_id: bob, role: "member", ranges: [] });
  return { ...opened, ann, bob, org, one, two, three, join };
}

test("an address belongs to one person, as their own or as an alias", () => {
  const { identity, ann, bob } = company();
  // Addresses are trimmed and compared without regard to case, so this finds ann instead of making
  // a second person.
  assert.equal(identity.createPerson({ email: " ANN@x.io ", name: "Twin" }).id, ann);
  const changed = identity.changePersonEmail(ann, "Ann@New.io", { keep_old_as_alias: true });
  assert.deepEqual(identity.getPerson(ann), changed);
  assert.deepEqual([changed.email, changed.identities[0]?.external_id], ["ann@new.io", "ann@new.io"]);
  assert.equal(identity.verifyLogin(identity.issueLogin("ann@x.io").token)?.person.id, ann);
  assert.throws(() => identity.changePersonEmail(bob, "ann@x.io"), { message: "这个邮箱已经是别人的了" });

  identity.changePersonEmail(ann, "ann@x.io");
  identity.changePersonEmail(ann, "ann@third.io");
  assert.deepEqual(
    ["ann@x.io", "ann@new.io"].map((email) => identity.personByEmail(email)),
    [undefined, undefined],
  );
});

test("refusals say what is wrong, and store nothing", () => {
  const { identity, store, ann, bob, org, one } = company();
  const other = identity.createOrganization({ legal_name: "Other", owner_id: bob }).id;
  // total_changes() counts the rows changed on this connection since it was opened, so an equal
  // count afterwards means that no refusal inserted, updated or deleted one. Whatever the cases
  // need must be made before the first reading.
  const changes = () => store.prepare("SELECT total_changes() AS count").get();
  const before = changes();
  const member = { workspace_id: one, person_id: ann, role: "member", ranges: [] };
  // Each attempt is wrapped in a function so that it throws inside assert.throws. The ids per_0
  // and ws_0 belong to nothing, ann can't be removed or demoted while she owns the company, and
  // bob isn't in it yet.
  const cases: [() => unknown, string, string][] = [
    [() => identity.createPerson({ email: "nobody", name: "n" }), "invalid_input", "email 不合法"],
    [() => identity.changePersonEmail("per_0", "a@b"), "not_found", "人不存在：per_0"],
    [() => identity.createWorkspace({ name: "n", kind: "k", owner_id: "per_0" }), "not_found", "owner 不存在：per_0"],
    [() => identity.createWorkspace({ name: " ", kind: "k", owner_id: ann }), "invalid_input", "name 不能为空"],
    [() => identity.addMember(member), "conflict", `已是成员：${ann}`],
    [() => identity.addMember({ ...member, workspace_id: "ws_0" }), "not_found", "工作区不存在：ws_0"],
    [() => identity.issue("session", "per_0", one), "not_found", "人不存在：per_0"],
    [() => identity.issueLogin("eve@x.io"), "not_found", "未知邮箱"],
    [() => identity.updateOrganization(org, { legal_name: " " }), "invalid_input", "公司全称不能为空"],
    [() => identity.createOrganization({ legal_name: "n", owner_id: ann, id: org }), "conflict", `组织已存在：${org}`],
    [
      () => identity.removeOrganizationMember(org, ann),
      "invalid_input",
      "组织所有者不能从组织里移除；先把所有权转给别人",
    ],
    [
      () => identity.setOrganizationMemberRole(org, ann, "admin"),
      "invalid_input",
      "所有者的角色不能这样改；先把所有权转给别人",
    ],
    [() => identity.transferOrganizationOwner(org, bob), "not_found", "这个人还不在这家公司里"],
    [
      () => identity.attachWorkspaceToOrg({ workspace_id: one, org_id: other }),
      "conflict",
      `这个品牌已经挂在另一个组织下：${org}`,
    ],
    [() => identity.setBrand(one, { name: " " }), "invalid_input", "品牌名不能为空"],
  ];
  for (const [attempt, code, message] of cases) assert.throws(attempt, { code, message });
  assert.deepEqual(changes(), before);
});

test("a login link works once, for 15 minutes, and leads to the oldest active membership", () => {
  const { identity, clock, bob, one, two, three, join } = company();
  const early = identity.issueLogin("bob@x.io").token;
  // The refused attempt still spends the link, so it yields nothing even after bob has a
  // workspace.
  assert.throws(() => identity.verifyLogin(early), { message: "该人还没有工作区" });
  // The three joins happen at the same clock time, so the order of joining has to decide. Once bob
  // has left two, three is the oldest active one.
  for (const workspace of [two, three, one]) join(workspace);
  identity.leaveWorkspace(two, bob);
  assert.equal(identity.verifyLogin(early), undefined);

  const [link, late] = [identity.issueLogin("bob@x.io").token, identity.issueLogin("bob@x.io").token];
  // A login link is no credential, and trying it as one doesn't use it up.
  assert.equal(identity.authenticate(link), undefined);
  // At 899,999 ms the first link still works; one millisecond later, at 900,000, the other is
  // dead.
  clock.advance(15 * MINUTE - 1);
  const session = identity.verifyLogin(link)?.session_token ?? "";
  assert.deepEqual(identity.authenticate(session), { person_id: bob, workspace_id: three, kind: "session" });
  assert.equal(identity.verifyLogin(link), undefined);
  clock.advance(1);
  assert.equal(identity.verifyLogin(late), undefined);
});

test("tokens are stored as hashes, and end with their lifetime or their membership", () => {
  const { identity, store, clock, bob, one, two, join } = company();
  join(one);
  // The last token is for a brand that bob hasn't joined: neither issuing nor using it needs a
  // membership. The second and third are given no lifetime, so the minute that passes below ends
  // just the session.
  const [brief = "", lasting = "", elsewhere = ""] = [
    identity.issue("session", bob, one, MINUTE),
    identity.issue("api_key", bob, one),
    identity.issue("runtime", bob, two),
  ].map(({ token }) => token);
  const working = () => [brief, lasting, elsewhere].map((token) => identity.authenticate(`Bearer ${token}`)?.kind);
  // The search leaves out the first four characters, so it would find the rest even if that were
  // stored without them.
  assert.ok(!JSON.stringify(store.prepare("SELECT * FROM tokens").all()).includes(lasting.slice(4)));
  assert.equal(identity.authenticate(`bearer ${brief}`), undefined);
  assert.deepEqual(working(), ["session", "api_key", "runtime"]);
  clock.advance(MINUTE);
  assert.deepEqual(working(), [undefined, "api_key", "runtime"]);
  assert.equal(identity.tokenInfo(brief)?.expires_at, clock.now());

  assert.equal(identity.leaveWorkspace(one, bob)?.left_at, clock.now());
  assert.equal(identity.tokenInfo(lasting)?.revoked, true);
  // Joining again adds a new membership beside the ended one, and doesn't revive the token that
  // leaving revoked.
  join(one);
  assert.deepEqual(working(), [undefined, undefined, "runtime"]);
  assert.deepEqual(
    identity.members(one).map(({ left_at }) => left_at),
    [undefined, clock.now(), undefined],
  );
});

test("an invitation makes the person and the membership, once", () => {
  const { identity, clock, ann, one, two } = company();
  const invite = (email: string) =>
    identity.createInvitation({ workspace_id: one, email, role: "manager", invited_by: ann, ttlMs: MINUTE });
  const [eve, known, revoked, late] = [invite("Eve@x.io"), invite("ann@x.io"), invite("r@x.io"), invite("l@x.io")];
  const { person, membership, invitation } = identity.acceptInvitation(eve.token);
  // The person is new, so the name comes from the part of the address before the @, in lower case.
  assert.deepEqual([person.name, membership.role, invitation.accepted_by], ["eve", "manager", person.id]);
  // Revoking an invitation that was already accepted returns it unchanged.
  assert.deepEqual(identity.revokeInvitation(one, invitation.id), invitation);
  // Ann is already a member, so accepting leaves her an owner instead of making her a manager.
  assert.equal(identity.acceptInvitation(known.token).membership.role, "owner");
  assert.equal(identity.revokeInvitation(two, revoked.invitation.id), undefined);
  assert.equal(identity.revokeInvitation(one, revoked.invitation.id)?.revoked_at, START);

  const spent = { code: "not_found", message: "邀请链接无效或已过期" };
  for (const { token } of [eve, revoked]) assert.throws(() => identity.acceptInvitation(token), spent);
  // The lifetime is over at exactly one minute, and the error doesn't tell an expired link from a
  // used or revoked one.
  clock.advance(MINUTE);
  assert.throws(() => identity.acceptInvitation(late.token), spent);
});

test("who is removed from the company leaves all its brands", () => {
  const { identity, bob, org, one, three, join } = company();
  const own = identity.createWorkspace({ name: "Own", kind: "personal", owner_id: bob }).id;
  const entry = identity.addOrganizationMember({ org_id: org, person_id: bob });
  // Adding a person twice returns the first entry unchanged, so the role given here has no effect.
  assert.deepEqual(identity.addOrganizationMember({ org_id: org, person_id: bob, role: "admin" }), entry);
  for (const workspace of [three, one]) join(workspace);
  const { token } = identity.issue("api_key", bob, three);
  // The brands come back in the order company made them, not in that of joining, and without two,
  // which bob hadn't joined.
  assert.deepEqual(identity.removeOrganizationMember(org, bob).brands, [one, three]);
  assert.deepEqual([identity.authenticate(token), identity.organizationsOf(bob)], [undefined, []]);
  assert.deepEqual(
    identity.workspacesOf(bob).map(({ id }) => id),
    [own],
  );
});

test("a new owner of the company owns every brand", () => {
  const { identity, ann, bob, org, one, two, join } = company();
  // Joining a brand also brings bob into the company, without which the transfer would be refused.
  join(one);
  const { members } = identity.transferOrganizationOwner(org, bob);
  const rolesIn = (entries: { person_id: string; role: string }[]) =>
    entries.map((each) => [each.person_id, each.role]);
  assert.deepEqual(rolesIn(members), [
    [ann, "admin"],
    [bob, "owner"],
  ]);
  assert.deepEqual(rolesIn(identity.members(one)), [
    [ann, "manager"],
    [bob, "owner"],
  ]);
  // Brand two gets bob as its owner_id below, yet no membership for him: ann is still its one
  // member.
  assert.deepEqual(rolesIn(identity.members(two)), [[ann, "manager"]]);
  assert.deepEqual(
    identity.brandsOf(org).map(({ owner_id }) => owner_id),
    [bob, bob, bob],
  );
  assert.deepEqual(identity.getOrganization(org)?.members, members);
});

test("an organisation's details follow its mode, and a lone workspace is migrated once", () => {
  const { identity, bob, org } = company();
  const solo = identity.requireOrganization(org);
  assert.deepEqual([solo.legal_name, solo.discoverable, "domain" in solo], ["Acme", false, false]);
  assert.equal(identity.createOrganization({ legal_name: "Team", owner_id: bob, mode: "company" }).discoverable, true);

  const workspace_id = identity.createWorkspace({ name: "Lone", kind: "personal", owner_id: bob }).id;
  identity.setBrand(workspace_id, { name: "Wolf", logo: "wolf.png" });
  // The new company takes the workspace's name, "Lone", not the brand's name, "Wolf".
  const first = identity.migrateWorkspace({ workspace_id, domain: "lone.io" });
  assert.deepEqual([first.organization.legal_name, "mode" in first.organization], ["Lone", false]);
  assert.deepEqual(first.workspace.brand, { name: "Wolf", logo: "wolf.png" });
  // The second call finds the company that the first one made, so created is all that differs, and
  // leaving out the domain doesn't clear it.
  assert.deepEqual(identity.migrateWorkspace({ workspace_id }), { ...first, created: false });
  // A change of mode keeps the domain, while an empty domain, as in the next line, removes it.
  assert.equal(identity.updateOrganization(first.organization.id, { mode: "solo" }).domain, "lone.io");
  assert.equal(identity.updateOrganization(first.organization.id, { domain: "" }).domain, undefined);
  // setBrand replaces the brand as a whole, so leaving out the logo drops it.
  assert.deepEqual(identity.setBrand(workspace_id, { name: "Wolf" }).brand, { name: "Wolf" });
});
