/*
 * Runs applications for membership between separate servers: a home server sends a request, an
 * office server raises a card for it, and the applicant enters through a link once it is approved.
 * A request exists on both sides, and home learns of the decision by asking the office again
 * whenever its list is read. Codes, discovery on the local network and the rules about addresses
 * decide whether a request is accepted at all. Where a real second server would not misbehave on
 * demand, a small HTTP server or a fake network takes its place.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { readdirSync, readFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { test } from "node:test";
import type { InviteCodeView, LocalPeer, MembershipRequestView } from "@plenvaro/api";
import { defineFeature } from "../../src/assembly/feature.ts";
import { companyKey } from "../../src/organizations/directory/company-key.ts";
import { memberships } from "../../src/organizations/memberships/feature.ts";
import { peerOf, type Announcement } from "../../src/organizations/memberships/local-network.ts";
import { INVITES_FILE, membershipStoreOf } from "../../src/organizations/memberships/membership-store.ts";
import { cookieOf, dataOf, startTestServer, type Client, type InProcessServer } from "../../src/testing/index.ts";
import {
  approveAfterAll,
  assertRefused,
  brandOf,
  companyOf,
  decideCard,
  eventsOf,
  invite,
  queueOf,
  setMode,
} from "./people-kit.ts";

const MEI = { name: "Mei", email: "mei@example.com" };
const JOINS = "/v1/memberships/joins";
const REQUESTS = "/v1/memberships/requests";
const UNREACHABLE = "对方的电脑这会儿连不上（Plenvaro没开，或者睡着了）";

/**
 * Leaving uses out lets the server choose its default; with 1 the code is spent by the first
 * request that is accepted.
 */
const codeOf = async (owner: Client, uses?: number) =>
  (await dataOf(owner.post<InviteCodeView>("/v1/memberships/invites", { uses }))).code;
const apply = (person: Client, input: object) => person.post<MembershipRequestView>(JOINS, { ...MEI, ...input });
/**
 * Joins the status kept at home with the one last heard from the other side, as in
 * "pending/unreachable". Reading the list is also what makes home ask, so a call can change what
 * the next one returns.
 */
const statusesOf = async (person: Client) =>
  (await dataOf(person.get<MembershipRequestView[]>(JOINS))).map(({ status, remote }) => `${status}/${remote?.status}`);
/**
 * Reads the stored request directly, because the tests need the other side's request id and the
 * ticket.
 */
const remoteOf = ({ inside }: InProcessServer, id: string) =>
  membershipStoreOf(inside.openStore(INVITES_FILE)).requests.get(id)?.remote ?? assert.fail("not stored");

test("a person applies to another server with its invite code, is approved, and enters by the link", async (t) => {
  const [home, office] = await Promise.all([startTestServer(t), startTestServer(t)]);
  const code = await codeOf(office.owner);
  // The trailing slash and the lower-case code are deliberate: both must be accepted as a person
  // might type them.
  const { id, remote } = await dataOf(apply(home.owner, { url: `${office.url}/`, code: code.toLowerCase() }));
  const enter = (person: Client = home.owner) => person.post<{ url: string }>(`${JOINS}/${id}/enter`);
  assert.equal(remote?.label, office.inside.identity.requireWorkspace(office.owner.workspace_id).brand.name);
  await assertRefused(enter(), "conflict", "对方还没同意");

  await approveAfterAll(office);
  // After the restart home has to find the approval from what it stored, and approval alone must
  // not count as a claim yet.
  await home.restart();
  assert.deepEqual(await statusesOf(home.owner), ["approved/approved"]);
  assert.deepEqual(eventsOf(office, "membership.claimed"), []);
  await assertRefused(enter(await home.addPerson()), "not_found");
  const link = new URL((await dataOf(enter())).url);
  assert.equal(link.origin, office.url);
  // The token travels in the fragment, which browsers don't send to a server, and is then
  // exchanged for a session cookie.
  const token = new URLSearchParams(link.hash.slice(1)).get("plenvaro-enter") ?? "";
  const browser = office.stranger.with({ cookie: cookieOf(await office.stranger.post("/v1/auth/verify", { token })) });
  const me = await dataOf(browser.get<{ person: { id: string; email: string }; assignments: unknown[] }>("/v1/me"));
  assert.deepEqual([me.person.email, me.assignments.length, companyOf(office).mode], [MEI.email, 1, "peers"]);

  const { request_id, ticket } = remoteOf(home, id);
  // A real id with a wrong ticket and an unknown id get the same answer, so the reply doesn't tell
  // which requests exist.
  for (const target of [request_id, "mrq_unknown"]) {
    const claim = office.stranger.post(`${REQUESTS}/${target}/claim`, { ticket: "wrong", login: true });
    await assertRefused(claim, "not_found", "没有这条申请");
  }
  // The code, the ticket and the token must not be readable in the events or on disk, although the
  // store itself could just hand out the ticket.
  const secret = new RegExp([code, ticket, token].join("|"));
  for (const server of [home, office]) {
    assert.doesNotMatch(JSON.stringify(brandOf(server).events.read({})), secret);
    // Matching by prefix also takes in companion files that the database may keep beside its main
    // one. Latin-1 turns each byte into one character, so a binary file can be searched as text.
    for (const file of readdirSync(server.dataDir).filter((name) => name.startsWith(INVITES_FILE))) {
      assert.doesNotMatch(readFileSync(join(server.dataDir, file), "latin1"), secret);
    }
  }

  await dataOf(office.owner.delete(`/v1/org/members/${me.person.id}`));
  // Being added again under the same person id doesn't revive the old approval; the way in through
  // this request stays closed.
  await office.addPerson({ person_id: me.person.id });
  await assertRefused(enter(), "conflict", "你已经不在对方那边了");
  await office.stop();
  await assertRefused(enter(), "not_found", UNREACHABLE);
  assert.deepEqual([...home.reports, ...office.reports], []);
});

test("a request needs a live code and an address that is nobody's, also when it is approved", async (t) => {
  const [home, office] = await Promise.all([startTestServer(t), startTestServer(t)]);
  const { identity } = office.inside;
  // One code allows a single use, the other is left unused so that time alone can end it.
  const [once, lapsing] = [await codeOf(office.owner, 1), await codeOf(office.owner)];
  const send = (input: object) => apply(home.owner, { url: office.url, ...input });
  const elsewhere = await office.addPerson({ workspace_id: (await office.addBrand()).workspace_id });

  const [active, former] = [elsewhere, await office.addPerson()].map(({ person_id }) =>
    identity.requirePerson(person_id),
  );
  await dataOf(office.owner.delete(`/v1/org/members/${former?.id}`));
  await invite(office.owner, { email: "awaited@example.com", position_id: "owner" });

  // Four kinds of taken address: the owner's, that of a member of another brand in different case,
  // a former member's, and one with an open invitation. The refusals must not use up the
  // single-use code, as the request below still succeeds with it.
  for (const email of [office.inside.ownerEmail(), active?.email.toUpperCase(), former?.email, "awaited@example.com"]) {
    await assertRefused(send({ code: once, email }), "conflict", "这个邮箱已经是这里一位成员的了，换一个再申请");
  }
  const { id } = await dataOf(send({ code: once }));
  await assertRefused(send({ code: lapsing }), "conflict");
  // Seven days, or 604,800,000 ms. Afterwards the spent code, the unused but lapsed one and an
  // unknown one are refused alike.
  await office.advance(7 * 24 * 3_600_000);
  for (const code of [once, lapsing, "AAAAAAAA"])
    await assertRefused(send({ code, email: "b@example.com" }), "forbidden");

  // The address was free when the request came in and is taken now, so approving must check it
  // again. Rejecting still works, which keeps such a request from being stuck.
  await office.addPerson({ person_id: identity.createPerson(MEI).id });
  const decide = (action: string, by: Client = office.owner) =>
    by.post(`${REQUESTS}/${remoteOf(home, id).request_id}/decide`, { action });
  await assertRefused(decide("approve", elsewhere), "forbidden");
  await assertRefused(decide("approve"), "conflict");
  await dataOf(decide("reject"));
  assert.deepEqual(await queueOf(office.owner), []);
  assert.deepEqual(await statusesOf(home.owner), ["rejected/rejected"]);
});

test("only an owner lets somebody in, also among peers, and strangers can't crowd out who has a code", async (t) => {
  const office = await startTestServer(t);
  const [peer, coOwner] = [await office.addPerson(), await office.addPerson({ role_id: "common.owner" })];
  setMode(office, "peers");
  const company = office.inside.identity.updateOrganization(companyOf(office).id, { discoverable: true });
  const send = (email: string, key: object) =>
    office.stranger.post(REQUESTS, { person: { name: "Pal", email }, ticket_hash: "0".repeat(64), ...key });
  const uninvited = (index: number) => send(`pal${index}@example.com`, { company_key: companyKey(company) });

  await dataOf(uninvited(0));
  assert.deepEqual(await queueOf(peer), []);
  // The co-owner loses the role while the card is open and returns as an ordinary member. What
  // counts is the role held when deciding, so no approval may be recorded.
  await dataOf(office.owner.post(`/v1/org/assignments/${coOwner.assignment_id}/revoke`));
  const formerOwner = await office.addPerson({ person_id: coOwner.person_id });
  await decideCard(office, formerOwner, { action: "approve" });
  assert.deepEqual(eventsOf(office, "membership.approved"), []);

  // Together with number 0 this makes 50 open requests without a code, and number 50, the 51st, is
  // refused. A request with a code is accepted even then.
  for (let index = 1; index < 50; index++) await dataOf(uninvited(index));
  await assertRefused(uninvited(50), "conflict");
  await dataOf(send(MEI.email, { code: await codeOf(office.owner) }));
});

test("a peer's failures are told apart from its refusals, and its redirects aren't followed", async (t) => {
  const home = await startTestServer(t);
  // The peer gives this one reply to whatever it is asked; the loops below swap it before each
  // step.
  let reply: [number, unknown] = [201, { data: { id: "mrq_1" } }];
  const paths: string[] = [];
  const peer = createServer((request, response) => {
    paths.push(request.url ?? "");
    // The location header goes out with each reply but matters for the 307. Following it would
    // leave "/elsewhere" in the recorded paths.
    response.writeHead(reply[0], { location: "/elsewhere" }).end(JSON.stringify(reply[1]));
  });
  await once(peer.listen(0, "127.0.0.1"), "listening");
  // Closing alone waits for open connections, so kept-alive ones are cut as well to let the test
  // end.
  t.after(() => peer.close().closeAllConnections());
  const send = () => apply(home.owner, { url: `http://127.0.0.1:${(peer.address() as AddressInfo).port}`, code: "X" });
  await dataOf(send());

  // A refusal's text is taken from the envelope or from beside it, with a fixed sentence if the
  // body isn't JSON. A redirect, or a success that can't be read, counts as unreachable.
  for (const [status, body, code, message] of [
    [409, { error: { message: "in the envelope" } }, "conflict", "in the envelope"],
    [403, { message: "beside it" }, "forbidden", "beside it"],
    [403, "<html>", "forbidden", "对方没收这条申请"],
    [307, {}, "not_found", UNREACHABLE],
    [200, "<html>", "not_found", UNREACHABLE],
  ] as const) {
    reply = [status, body];
    await assertRefused(send(), code, message);
  }
  assert.ok(!paths.includes("/elsewhere"));

  // The steps build on each other. Failures don't take back an approval, a 404 turns it into a
  // rejection, and a later approval doesn't reopen that. The single entry in the list also shows
  // that the refused requests above were not stored.
  for (const [status, body, expected] of [
    [500, {}, "pending/unreachable"],
    [200, { data: { status: "approved" } }, "approved/approved"],
    [500, {}, "approved/approved"],
    [200, "<html>", "approved/approved"],
    [404, {}, "rejected/rejected"],
    [200, { data: { status: "approved" } }, "rejected/rejected"],
  ] as const) {
    reply = [status, body];
    assert.deepEqual(await statusesOf(home.owner), [expected]);
  }
});

test("a discoverable company is found and asked without a code, and the first machine to approve counts", async (t) => {
  const announced = new Map<string, readonly Announcement[]>();
  // Stands in for discovery: announcements are gathered from the shared map, and each port becomes
  // a loopback address that the test can reach.
  const browse = async () =>
    [...announced.values()].flat().map(({ port, ...peer }) => ({ ...peer, url: `http://127.0.0.1:${port}` }));
  const start = (name: string, PLENVARO_BIND_HOST: string) => {
    const network = { browse, announce: async (all: readonly Announcement[]) => void announced.set(name, all) };
    const lan = defineFeature({ name: "lan", start: (server) => void (server.shared(memberships).network = network) });
    return startTestServer(t, { env: { PLENVARO_BIND_HOST }, features: [lan] });
  };
  const [home, first, second] = await Promise.all([
    start("home", "127.0.0.1"),
    start("first", "0.0.0.0"),
    start("second", "0.0.0.0"),
  ]);
  const peers = () => dataOf(home.owner.get<LocalPeer[]>("/v1/memberships/peers"));
  const describe = (server: InProcessServer, discoverable: boolean) =>
    dataOf(server.owner.patch(`/v1/organizations/${companyOf(server).id}`, { legal_name: "Acme", discoverable }));
  assert.deepEqual(await peers(), []);
  for (const server of [home, first, second]) await describe(server, true);
  // Home is discoverable too, but it listens on loopback alone, where no other machine could reach
  // it, so it must not announce itself.
  assert.equal(announced.has("home"), false);

  const found = await peers();
  for (const { peer_id } of found) assert.equal((await dataOf(apply(home.owner, { peer_id }))).via, "lan");
  await decideCard(first, first.owner, { action: "approve" });
  // Both machines describe the same company, so one approval settles the matter: the request to
  // the second is superseded and its card withdrawn. Sorting makes the comparison independent of
  // the list's order.
  assert.deepEqual((await statusesOf(home.owner)).toSorted(), ["approved/approved", "superseded/superseded"]);
  assert.deepEqual(await queueOf(second.owner), []);

  await describe(second, false);
  assert.equal((await peers()).length, 1);
  const uninvited = { person: MEI, company_key: found[0]?.company_key, ticket_hash: "0".repeat(64) };
  // Turning discovery off must close the door as well as hide the company, also for somebody who
  // still has a key from before.
  await assertRefused(second.stranger.post(REQUESTS, uninvited), "forbidden");
});

test("a discovered record leads to its IPv4 address where it has one", () => {
  const txt = { peer_id: "org_1", label: "Acme", company_key: "key" };
  for (const [record, url] of [
    [{ addresses: ["fd00::1", "192.168.1.7"] }, "http://192.168.1.7:7777"],
    [{ addresses: ["fd00::1", "fd00::2"] }, "http://[fd00::1]:7777"],
    [{}, "http://office.local:7777"],
    [{ txt: {} }, undefined],
  ] as const) {
    // The record is spread last, so it can replace the txt data too. IPv4 wins even when listed
    // second, a lone IPv6 address is put in brackets, and without addresses the host name serves.
    // Empty txt data gives no peer.
    assert.equal(peerOf({ host: "office.local", port: 7777, txt, ...record })?.url, url);
  }
});
