/*
 * Follows the lifetime of cards that nobody decides: who gets them, when they expire, and who is
 * reminded first. The tests of routing, escalation and settings run on a server whose clock is
 * moved by hand. Those of stored settings, housekeeping and reminders call the functions with
 * plain data and a time of their own.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { CardExpiryView } from "@plenvaro/api";
import type { ApprovalItem } from "@plenvaro/contracts";
import { OWNER_ROLE_ID } from "@plenvaro/roles";
import { expiringGroups, expiringText } from "../../src/cards/expiry/expiry-reminders.ts";
import { normalizeCardExpiry } from "../../src/cards/expiry/expiry-settings.ts";
import { runApprovalHousekeeping } from "../../src/cards/expiry/housekeeping.ts";
import { dataOf, startTestServer } from "../../src/testing/index.ts";
import { cardAt, cardsOf, DAY_MS, draftFor, HOUR_MS, idsAt } from "./card-kit.ts";

test("an untouched card escalates to the owner of its own brand, and then expires", async (t) => {
  const server = await startTestServer(t);
  const { workspace_id, assignment_id } = await server.addBrand();
  const boss = await server.addPerson({ workspace_id, role_id: OWNER_ROLE_ID });
  // Revoking the assignment that came with the brand leaves `boss` to receive what escalates
  // there.
  server.inside.roles.assignments.revoke(assignment_id);
  const ada = await server.addPerson({ workspace_id });
  const { id } = await cardsOf(server, ada).propose(draftFor([ada], { body: "Hi" }));

  // At 23 hours the owner sees nothing, at 24 the card shows up, and six days later, seven in all,
  // it has expired.
  await server.advance(23 * HOUR_MS);
  assert.deepEqual(await idsAt(boss, "/v1/approvals"), []);
  await server.advance(HOUR_MS);
  assert.deepEqual(await idsAt(boss, "/v1/approvals"), [id]);
  await server.advance(6 * DAY_MS);
  assert.equal((await cardAt(ada, id)).state, "expired");
  assert.deepEqual(await idsAt(boss, "/v1/approvals/past?outcome=expired"), [id]);
});

test("a card for the scope manager goes to another owner than the first, and never to its proposer", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const second = await server.addPerson({ role_id: OWNER_ROLE_ID });
  // Both proposals carry the second owner's id and differ only in the proposer's kind. No
  // recipients are given, so the rule has to find one.
  const recipientFor = async (kind: "agent" | "person") => {
    const draft = draftFor([], { body: "Hi" }, { proposer: { kind, id: second.person_id } });
    const { routing } = await cardsOf(server).propose({
      ...draft,
      routing: { ...draft.routing, rule: "scope_manager" },
    });
    return routing.recipients[0]?.person;
  };
  const { identity } = server.inside;
  const org_id = identity.getWorkspace(owner.workspace_id)?.org_id ?? "";
  identity.updateOrganization(org_id, { mode: "company" });
  // In company mode the second owner is preferred, but not when that person proposed the card;
  // then it falls to the first. An agent with the same id excludes nobody.
  assert.deepEqual([await recipientFor("agent"), await recipientFor("person")], [second.person_id, owner.person_id]);
  identity.updateOrganization(org_id, { mode: "solo" });
  assert.equal(await recipientFor("person"), second.person_id, "without an approval flow people decide their own");
});

test("a brand's setting times new cards and re-times the open ones that nobody timed by hand", async (t) => {
  const server = await startTestServer(t);
  const { owner } = server;
  const elsewhere = await server.addBrand();
  // The form "reply" is what the setting for that kind matches further down.
  const propose = async (rest = {}, person = owner) =>
    (await cardsOf(server, person).propose(draftFor([person], { form: "reply", body: "Hi" }, rest))).id;
  // Gives the lifetime in days, or null for a card that doesn't expire.
  const daysOf = async (id: string, viewer = owner) => {
    const { created_at, expires_at } = await cardAt(viewer, id);
    return expires_at === undefined ? null : (Date.parse(expires_at) - Date.parse(created_at)) / DAY_MS;
  };
  // The four cards stand for a plain one, one from the position "desk", one timed by hand to ten
  // days and a daily plan, which keeps its one day throughout.
  const ids = [
    await propose(),
    await propose({ proposer: { kind: "agent", id: "test", assignment_id: "desk" } }),
    await propose({ expires_at: "2026-03-12T02:00:00.000Z" }),
    await propose({ kind: "daily_plan" }),
  ];
  const foreign = await propose({}, elsewhere);
  // The patches build on each other. After `days: 3` the desk is set to never expire, and it keeps
  // that when replies get 0.25, since a position outranks a kind. Once the position is cleared,
  // its card falls to 0.25 as well. The "__proto__" row must change nothing.
  const steps: [patch: object, days: (number | null)[]][] = [
    [{ days: 3 }, [3, 3, 10, 1]],
    [{ position_id: "desk", days: null }, [3, null, 10, 1]],
    [{ kind: "reply", days: 0.25 }, [0.25, null, 10, 1]],
    [{ position_id: "desk", clear: true }, [0.25, 0.25, 10, 1]],
    [{ kind: "__proto__", days: 2 }, [0.25, 0.25, 10, 1]],
  ];
  for (const [patch, days] of steps) {
    await dataOf(owner.put("/v1/card-expiry", patch));
    assert.deepEqual(await Promise.all(ids.map((id) => daysOf(id))), days, JSON.stringify(patch));
  }
  // A patch without `days` is refused like one out of range: 0.01 days is about 14 minutes, under
  // the hour that is the minimum.
  for (const patch of [{}, { days: 0.01 }, { days: 366 }]) {
    const { error } = await owner.put("/v1/card-expiry", patch);
    assert.equal(error?.message, "时长要在 1 小时到 365 天之间（或者不过期）。");
  }
  const ada = await server.addPerson();
  assert.equal((await ada.put("/v1/card-expiry", { days: 1 })).status, 403);

  await server.restart();
  // A colleague who may not change the settings can still read them, here after a restart, so they
  // were stored.
  assert.equal((await dataOf(ada.get<CardExpiryView>("/v1/card-expiry"))).by_kind.default, 3);
  // The other brand's card still has the seven days it began with.
  assert.deepEqual([await daysOf(await propose()), await daysOf(foreign, elsewhere)], [0.25, 7]);
});

test("stored settings lose what is no lifetime", () => {
  // 0.01 and 400 are out of range and "3" is a string, so they are dropped. null stays because it
  // means no expiry, and 1/24 is exactly the shortest lifetime, one hour. An array is no map of
  // positions and becomes empty.
  const stored = { by_kind: { a: 0.01, b: 400, c: null, d: "3", e: 1 / 24 }, by_position: [1] };
  assert.deepEqual(normalizeCardExpiry(stored), { by_kind: { c: null, e: 1 / 24 }, by_position: {} });
});

test("a housekeeping step that fails is reported and stops no other", async () => {
  // `expire` comes first and rejects, yet the ids from `escalate` and the count from `remind`
  // still reach the result, with an empty list for the step that failed.
  const approvals = { expire: () => Promise.reject(new Error("locked")), escalate: async () => [{ id: "a" }] };
  assert.deepEqual(await runApprovalHousekeeping({ approvals, remind: () => 2 }, "now"), {
    expired: [],
    escalated: ["a"],
    failed: [{ step: "expire", error: "locked" }],
    reminded: 2,
  });
});

test("a person is reminded once a card is fresh, of all their cards that expire soon", () => {
  const at = (hours: number) => new Date(hours * HOUR_MS).toISOString();
  // `made` and `expires` are hours from the moment of the reminder, which is hour 0.
  const card = (id: string, person_id: string, made: number, expires: number, rest = {}) =>
    ({
      ...draftFor([{ person_id }], {}),
      id,
      workspace_id: "w",
      state: "pending",
      created_at: at(made),
      expires_at: at(expires),
      ...rest,
    }) as ApprovalItem;
  // Ada's cards at 25 and 0 hours fall outside the time looked at, and the report and the approved
  // card don't count at all. "brief, just made" also lives for only three hours but has all of
  // them left, so it isn't due yet, while "plugin, brief" has one of its three left.
  const cards = [
    card("later", "ada", -99, 20),
    card("reminded", "ada", -99, 5),
    card("plugin", "ada", -99, 6),
    card("far", "ada", -99, 25),
    card("over", "ada", -99, 0),
    card("report", "ada", -99, 5, { kind: "daily_report" }),
    card("decided", "ada", -99, 5, { state: "approved" }),
    card("plugin, brief", "bo", -2, 1),
    card("brief, just made", "bo", 0, 3),
    card("reminded too", "cy", -99, 5),
  ];
  const groups = expiringGroups(
    cards,
    at(0),
    (id) => id.startsWith("reminded"),
    ({ id }) => id.startsWith("plugin"),
  );
  // Cy's only card was already reminded of, so nothing is fresh and there is no group. Ada's text
  // counts that kind of card too: "later" and "reminded" make 2, and the plugin adds 1. `first`
  // skips plugin cards, which leaves Bo without one.
  assert.deepEqual(
    groups.map((group) => [group.person_id, group.fresh, group.first, expiringText(group)]),
    [
      ["bo", ["plugin, brief"], undefined, "插件里 1 条快过期了"],
      ["ada", ["plugin", "later"], "reminded", "2 张卡明天过期，插件里还有 1 条"],
    ],
  );
});
