/*
 * Tests the life of a company's mode: who may open and close company mode, the notice card that
 * opening sends to colleagues, and what follows when one of them picks leaving. It also covers
 * offboarding across several brands, invitations from the company, founding a second company, and
 * the choice of a company for a brand that has none. Tests mostly act over HTTP and then check
 * roles, cards or events inside the server. Where a test needs a failure or a reading from
 * elsewhere, it replaces one hook on a shared feature.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { BrandRow, CompanyInvitation, CompanyModeSetup, OrganizationView } from "@plenvaro/api";
import { defineFeature } from "../../src/assembly/feature.ts";
import { cards } from "../../src/cards/feature.ts";
import { profile } from "../../src/onboarding/profile/feature.ts";
import { company } from "../../src/organizations/company/feature.ts";
import { COMPANY_NOTICE_CARD, COMPANY_NOTICE_LEAVE } from "../../src/organizations/company/mode/company-notice.ts";
import { organizations } from "../../src/organizations/feature.ts";
import { people } from "../../src/organizations/people/feature.ts";
import { OFFBOARDING_CARD } from "../../src/organizations/people/offboarding/offboarding-card.ts";
import { pickCompany, tieToOwnersCompany } from "../../src/organizations/directory/pick-company.ts";
import { dataOf, startTestServer, type Person } from "../../src/testing/index.ts";
import { cardAt, cardsOf, changeFor, decide, draftFor, stage } from "../cards/card-kit.ts";
import { startPeers, waitingFor } from "./company-kit.ts";
import { refusalOf } from "./org-kit.ts";

/**
 * Marks the option without an action, so a test can combine it with another action, as the one
 * about deferring does.
 */
const LEAVE = { selected_option_id: COMPANY_NOTICE_LEAVE };

/**
 * Insists on exactly one waiting notice, so a test that uses it also fails when somebody was sent
 * two.
 */
async function noticeOf(person: Person): Promise<string> {
  const [notice, ...others] = await waitingFor(person, COMPANY_NOTICE_CARD);
  assert.ok(notice && others.length === 0);
  return notice.id;
}

/**
 * Takes the first company in the list, which is enough for people who belong to one.
 */
async function companyOf(person: Person): Promise<OrganizationView | undefined> {
  return (await dataOf(person.get<OrganizationView[]>("/v1/organizations")))[0];
}

test("only the owner opens and closes company mode, and not while an offboarding waits", async (t) => {
  const { server, owner, ada, bo, path, setMode } = await startPeers(t);
  const setupFor = (person: Person) => dataOf(person.get<CompanyModeSetup>(`${path}/mode`));
  // Stands for an unfinished offboarding. It is there from the start, but blocks nothing until
  // company mode is open and somebody wants to close it.
  const waiting = await cardsOf(server).propose(draftFor([owner], {}, { kind: OFFBOARDING_CARD }));
  const before = await setupFor(owner);
  assert.deepEqual([before.can_open, before.close_blocked, (await setupFor(ada)).can_open], [true, undefined, false]);
  assert.deepEqual(
    before.people.map(({ name, role }) => `${name} ${role}`),
    ["主人 owner", "Ada member", "Bo member"],
  );
  // Asking for solo means closing company mode, which isn't open yet.
  assert.deepEqual(await refusalOf(setMode("solo")), ["conflict", "现在不是公司模式"]);
  assert.equal((await refusalOf(setMode("company", ada)))[0], "forbidden");

  const opened = await dataOf(setMode("company"));
  // can_close is false because of the waiting offboarding card, which the refusal below counts as
  // one.
  assert.deepEqual([opened.mode, opened.can_open, opened.can_close], ["company", false, false]);
  assert.equal((await refusalOf(setMode("company")))[0], "conflict");
  assert.deepEqual(await refusalOf(setMode("peers")), ["conflict", "还有 1 张离职交接没做完"]);
  // Having seen the notice is recorded per person, so it is still undefined for Ada after the
  // owner's switch.
  const seen = await companyOf(ada);
  assert.deepEqual([seen?.mode_changed_by_name, seen?.mode_notice_seen], ["主人", undefined]);
  await dataOf(ada.post(`${path}/mode/seen`));
  assert.equal((await companyOf(ada))?.mode_notice_seen, true);

  // A rejected offboarding is finished too, so this removes the block. Ada's refusal right after
  // it can then come only from who she is.
  await dataOf(decide(owner, waiting.id, { action: "reject" }));
  assert.equal((await refusalOf(setMode("peers", ada)))[0], "forbidden");
  // Fetched before closing, because closing expires the notice and noticeOf looks for one that
  // still waits.
  const notice = await noticeOf(bo);
  // The request says solo, but the mode that results follows from who is in the company, here
  // three people.
  assert.equal((await dataOf(setMode("solo"))).mode, "peers", "there are colleagues");
  assert.equal((await cardAt(bo, notice)).state, "expired");
  // Closing is a new change of mode, so the mark Ada set for the previous one no longer counts.
  assert.equal((await companyOf(ada))?.mode_notice_seen, undefined);
});

test("whoever picks leaving on the notice is out of every brand, with their personal connections", async (t) => {
  const { server, owner, ada, bo, setMode, answer, rolesOf } = await startPeers(t);
  const { workspace_id } = await server.addBrand();
  // The same person in a second brand, so there are two sessions and two sets of roles to lose.
  const adaThere = await server.addPerson({ workspace_id, person_id: ada.person_id });
  const disconnected: string[] = [];
  // Replaces the hook to personal connections with one that records which brands were cleared.
  server.inside.shared(people).connections = {
    personalConnections: async () => [],
    disconnectPersonal: async (brand_id) => disconnected.push(brand_id),
  };
  await dataOf(setMode("company"));
  // The owner who opened the mode gets no notice, and Ada gets hers in one brand rather than in
  // both.
  assert.deepEqual(await waitingFor(owner, COMPANY_NOTICE_CARD), []);
  assert.deepEqual(await waitingFor(adaThere, COMPANY_NOTICE_CARD), []);

  await answer(bo, await noticeOf(bo), { selected_option_id: "stay" });
  await answer(ada, await noticeOf(ada), LEAVE);
  assert.deepEqual([rolesOf(ada), rolesOf(ada, workspace_id), rolesOf(bo)], [[], [], ["common.member"]]);
  // Both of her sessions have to end, not just the one in which she answered.
  assert.deepEqual([(await ada.get("/v1/approvals")).status, (await adaThere.get("/v1/approvals")).status], [401, 401]);
  assert.deepEqual(disconnected, [owner.workspace_id, workspace_id]);
  // The owner and Bo are left. Bo never posted to the seen route, so his answer alone marks the
  // notice as seen.
  const company = await companyOf(bo);
  assert.deepEqual([company?.members, company?.mode_notice_seen], [2, true]);
});

test("a brand's last owner neither leaves by the notice nor is offboarded, and loses nothing by trying", async (t) => {
  const { server, owner, ada, bo, org_id, path, setMode, rolesOf } = await startPeers(t);
  const { identity } = server.inside;
  // As an administrator Ada adds a brand of her own. She is its sole owner, while in the first
  // brand she stays a plain member.
  identity.setOrganizationMemberRole(org_id, ada.person_id, "admin");
  const { workspace_id } = await dataOf(ada.post<BrandRow>(`${path}/brands`, { name: "Hers" }));
  await dataOf(setMode("company"));
  const notice = await noticeOf(ada);
  // Goes through the company, so it concerns the person's roles in all of its brands at once.
  const offboard = (by: Person, { person_id }: Person) => by.delete(`${path}/members/${person_id}`);

  // Four refusals for different reasons: Ada can't leave her brand without an owner, nor be sent
  // away from it, the company's owner can't be offboarded, and Bo has no right to offboard
  // anybody.
  assert.equal((await refusalOf(decide(ada, notice, LEAVE)))[0], "conflict");
  assert.equal((await refusalOf(offboard(owner, ada)))[0], "conflict");
  assert.equal((await refusalOf(offboard(ada, owner)))[0], "invalid_input");
  assert.equal((await refusalOf(offboard(bo, ada)))[0], "forbidden");
  // A refused departure must leave no trace: the card can still be answered, and her role in the
  // other brand, where she could have been removed, is intact.
  assert.deepEqual([(await cardAt(ada, notice)).state, rolesOf(ada)], ["pending", ["common.member"]]);

  // With a second owner in place the same call succeeds. It revokes two assignments, one in each
  // brand, and the brand's ownership passes to Bo.
  await server.addPerson({ workspace_id, person_id: bo.person_id, role_id: "common.owner" });
  assert.deepEqual(await dataOf(offboard(owner, ada)), {
    person_id: ada.person_id,
    brands: [owner.workspace_id, workspace_id],
    revoked_assignments: 2,
  });
  assert.equal(identity.requireWorkspace(workspace_id).owner_id, bo.person_id);
});

test("of a brand's two owners who are seen off at once, one stays, and has lost nothing anywhere", async (t) => {
  const { server, owner, ada, bo, org_id, rolesOf } = await startPeers(t);
  const elsewhere = await server.addBrand();
  const { workspace_id } = elsewhere;
  for (const { person_id } of [ada, bo]) await server.addPerson({ person_id, workspace_id, role_id: "common.owner" });
  // Takes the original owner out, so that Ada and Bo are the brand's last two owners.
  await dataOf(elsewhere.post(`/v1/org/assignments/${elsewhere.assignment_id}/revoke`));
  const { members } = await server.inside.brands.forWorkspace(owner.workspace_id).use(company);

  // Both calls start before either has finished, so each could find the other still an owner. The
  // check and the revocation must therefore not be interleaved. allSettled keeps the order of the
  // input: Ada is let go and Bo is refused.
  const results = await Promise.allSettled(
    [ada, bo].map(({ person_id }) => members.offboard(owner, org_id, person_id)),
  );
  assert.deepEqual(
    results.map(({ status }) => status),
    ["fulfilled", "rejected"],
  );
  // Bo's role in the first brand must survive as well, which means that the refusal has to come
  // before anything is revoked elsewhere.
  assert.deepEqual([rolesOf(bo), rolesOf(bo, workspace_id)], [["common.member"], ["common.owner"]]);
});

test("company mode isn't open until every colleague has the notice, so a failure can be made up for", async (t) => {
  let created = 0;
  const fullDisk = defineFeature({
    name: "full-disk",
    // Wraps creation alone; the bus's other methods pass through unchanged.
    start: (server) =>
      server.shared(cards).wrapBus((bus) => ({
        ...bus,
        // The counter runs on across attempts. With two colleagues to notify, the first attempt
        // creates one card and fails on the second, while the retry meets no failure.
        create: (input) => (++created === 2 ? Promise.reject(new Error("disk full")) : bus.create(input)),
      })),
  });
  const { ada, bo, setMode } = await startPeers(t, [fullDisk]);
  assert.equal((await setMode("company")).status, 500);
  await dataOf(setMode("company"));
  // One notice apiece also means that the colleague who was reached by the failed attempt isn't
  // sent another by the retry.
  for (const person of [ada, bo]) await noticeOf(person);
});

test("putting the notice off is no answer, whichever option was marked", async (t) => {
  const { server, ada, setMode, answer, rolesOf } = await startPeers(t);
  await dataOf(setMode("company"));
  // An hour from now by the test server's clock, which tests move by hand and which may differ
  // from the real time.
  const defer_until = new Date(Date.parse(server.now()) + 3_600_000).toISOString();
  // The leaving option is still marked, but the action defers, so the roles must stay as they
  // were.
  await answer(ada, await noticeOf(ada), { ...LEAVE, action: "defer", defer_until });
  assert.deepEqual(rolesOf(ada), ["common.member"]);
});

test("an administrator invites to several brands at once, which makes peers of one person's company", async (t) => {
  // Starts the plain server rather than the kit's peers, because the company must have one person
  // at first.
  const server = await startTestServer(t);
  const { owner, stranger } = server;
  const second = await server.addBrand();
  const path = `/v1/organizations/${(await companyOf(owner))?.id}/members`;
  const invite = (input: object) => owner.post<CompanyInvitation>(path, { email: "Kim@example.com", ...input });
  const brands = [owner.workspace_id, second.workspace_id];

  // One unknown brand refuses the whole invitation. The checks that follow make sure that it left
  // neither a person nor a changed mode behind.
  assert.deepEqual(await refusalOf(invite({ brands: [...brands, "ws_x"] })), [
    "not_found",
    "这家公司下没有这个品牌：ws_x",
  ]);
  assert.equal((await refusalOf(invite({ brands, role: "owner" })))[0], "invalid_input");
  assert.equal(server.inside.identity.personByEmail("kim@example.com"), undefined);
  assert.equal((await companyOf(owner))?.mode, "solo");

  // There is one token per brand, in the order of the brands. They are split off because their
  // values can't be predicted. The address comes back in lower case.
  const { tokens, ...invited } = await dataOf(invite({ brands, role: "admin" }));
  assert.deepEqual(invited, { email: "kim@example.com", role: "admin", brands });
  assert.equal((await companyOf(owner))?.mode, "peers");
  // Inviting the same address again as a member doesn't lower the administrator role it was
  // already given.
  assert.equal((await dataOf(invite({ brands: [], role: "member" }))).role, "admin");
  const accept = (index: number) =>
    stranger.post<{ person_id: string }>("/v1/invitations/accept", { token: tokens[index]?.token });
  const { person_id } = await dataOf(accept(0));
  // The event log may mention the invitation, but neither the invited address nor the token that
  // opens it.
  const log = JSON.stringify(server.inside.eventLog.readSync({ workspace_id: owner.workspace_id }));
  assert.ok(!log.includes("kim@") && !log.includes(tokens[0]?.token ?? ""));

  // Removing her from the company also voids the second link, which she hadn't used yet.
  await dataOf(owner.delete(`${path}/${person_id}`));
  assert.deepEqual(await refusalOf(accept(1)), ["not_found", "邀请链接无效或已过期"]);
});

test("an owner founds another company, which nobody else can see or change", async (t) => {
  const { owner, ada, logged, org_id, brand } = await startPeers(t);
  const found = (by: Person) => by.post<OrganizationView>("/v1/organizations", { legal_name: "Nord GmbH" });
  assert.equal((await refusalOf(found(ada)))[0], "forbidden");
  const { id, mode, discoverable, brands, role } = await dataOf(found(owner));
  assert.deepEqual([mode, discoverable, brands, role], ["solo", false, 0, "owner"]);
  // Founding a company doesn't move the founder's existing brand, which stays where it was.
  assert.equal(brand().server.identity.requireWorkspace(owner.workspace_id).org_id, org_id);
  assert.equal(logged("organization.created").length, 1);
  // The answer is 404 rather than 403, so Ada doesn't learn that the company exists.
  assert.equal((await ada.get(`/v1/organizations/${id}/mode`)).status, 404);
  assert.equal((await ada.put(`/v1/organizations/${id}/mode`, { mode: "company" })).status, 404);
});

test("a brand without a company goes under its owner's largest, and among equals under the oldest", async (t) => {
  const { server, ada, bo } = await startPeers(t);
  const { identity } = server.inside;
  const owner_id = ada.person_id;
  // Without an org_id the brand belongs to no company, which is the case the last step settles.
  const addBrand = (org_id?: string) => identity.createWorkspace({ name: "B", kind: "shared", owner_id, org_id }).id;
  const older = identity.createOrganization({ legal_name: "Older", owner_id }).id;
  // Gives the two companies different creation times, as the tie below is broken by age.
  await server.advance(1_000);
  const newer = identity.createOrganization({ legal_name: "Newer", owner_id }).id;
  // Neither company has a brand yet, so the older one wins. Ada is also a member of the kit's
  // company, which isn't considered because she doesn't own it. Bo owns none, hence undefined.
  assert.deepEqual([pickCompany(identity, owner_id)?.id, pickCompany(identity, bo.person_id)], [older, undefined]);
  addBrand(newer);
  const loose = addBrand();
  // The newer company now has one brand against none, and size comes before age.
  tieToOwnersCompany(identity, loose);
  assert.equal(identity.requireWorkspace(loose).org_id, newer);
});

test("a brand's row says what it sells, and doesn't count what is decided in the browser extension", async (t) => {
  const { server, owner, path } = await startPeers(t);
  const brandProfile = server.inside.shared(profile).of(owner.workspace_id);
  brandProfile.saveForm({ vertical: "goods" });
  brandProfile.setStorefrontPlatform("shopify", "human");
  server.inside.shared(organizations).brandReaders.salesToday = () => ({ amount: 12, currency: "EUR" });
  // Two changes are staged, but this one is decided in the extension, so the row counts one
  // pending approval.
  await stage(server, changeFor([owner], "social_post", { after: { desk: "plugin" } }));
  await stage(server, changeFor([owner], "social_post"));
  const [row] = await dataOf(owner.get<BrandRow[]>(`${path}/brands`));
  assert.deepEqual(
    [row?.vertical, row?.storefront_platform, row?.pending_approvals, row?.sales_today?.amount, row?.background?.state],
    ["goods", "shopify", 1, 12, "running"],
  );
});
