/*
 * Checks the team rules: which capabilities a duty lacks, which inbox and notification preferences
 * apply, how a task is titled, who receives a notice and which design duty a role or source
 * belongs to. Stored or partial input is completed from the defaults, and what is unknown or
 * malformed is dropped. The tests compare whole results where they can, so an extra member fails
 * as well as a missing one. Dates are fixed strings, with `now` passed in.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import * as team from "../../src/team/index.ts";
import { assertSurvivesJunk } from "../junk.ts";

test("an action is judged by the needs of its target first, and a known gap holds for every variant of a role", () => {
  // One capability from a list is enough. `post@group` is looked up before plain `post`, and an
  // action without an entry, such as `read`, needs nothing.
  const needs = {
    actions: new Map([
      ["post", ["api"]],
      ["post@group", ["hosts", "extension"]],
    ]),
    browserMode: ["hosts"],
    knownGaps: new Map([["social.old", ["post"]]]),
  };
  const duty = {
    id: "social.x",
    capabilities: ["api"],
    mode: "browser",
    actions: [{ id: "post" }, { id: "post", target: "group" }, { id: "read" }],
  };
  // `api` covers the plain post but not the group one, and the browser mode wants `hosts`. That
  // makes two problems.
  const problems = team.dutyCapabilityProblems(duty, needs);
  assert.deepEqual(
    problems.map(({ action }) => action),
    ["post", "mode:browser"],
  );
  assert.match(problems[0]?.message ?? "", /^social\.x 写了「动作 post」.*（要 hosts \/ extension 之一）/);
  // `extension` settles the group post, which leaves only the mode.
  assert.equal(team.dutyCapabilityProblems({ ...duty, capabilities: ["api", "extension"] }, needs).length, 1);
  // The id extends `social.old`, whose gap for `post` also covers the group target. The mode is
  // removed because it would be a problem of its own.
  assert.deepEqual(team.dutyCapabilityProblems({ ...duty, id: "social.old-custom-2", mode: undefined }, needs), []);
});

test("each platform without a shop to connect says why", () => {
  assert.equal(team.storefrontUnsupportedNote(), undefined);
  assert.equal(team.storefrontUnsupportedNote("unheard-of"), undefined);
  assert.match(team.storefrontUnsupportedNote("none") ?? "", /^还没搭网站/);
  assert.match(team.storefrontUnsupportedNote("woocommerce") ?? "", /用 WooCommerce 搭的/);
  assert.match(team.storefrontUnsupportedNote("other") ?? "", /你们选的是「其他/);
});

test("stored preferences are completed, and a patch changes only what it names", () => {
  // `mail: 0` is no boolean and falls back to the default, and `fax` is no known source. The
  // hidden list loses its duplicate, its empty entry and its number.
  const prefs = team.resolveInboxShowPrefs({
    sources: { chat: false, mail: 0, fax: true },
    hidden_positions: ["a", "", "a", 5, "b"],
  });
  const sources = { ...team.DEFAULT_INBOX_SHOW_PREFS.sources, chat: false };
  assert.deepEqual(prefs, { sources, hidden_positions: ["a", "b"], chat_sound: false });
  // `false` hides a position and `true` shows it: `c` is added, `b` is not added twice, `a`
  // leaves, and `d` was not hidden anyway.
  const patch = { sources: { im: false }, positions: { c: false, b: false, a: true, d: true }, chat_sound: true };
  assert.deepEqual(team.applyInboxShowPatch(prefs, patch), {
    sources: { ...sources, im: false },
    hidden_positions: ["b", "c"],
    chat_sound: true,
  });
  const full = { ...prefs, hidden_positions: Array.from({ length: team.INBOX_SHOW_MAX_POSITIONS }, (_, n) => `p${n}`) };
  // A full list takes no further position, and the patch is ignored rather than pushing an older
  // one out.
  assert.deepEqual(team.applyInboxShowPatch(full, { positions: { more: false } }), full);
  // With `inbox` off, `system` is forced off too, although it was stored as on.
  assert.deepEqual(team.resolveNotificationPrefs({ alert: { inbox: false, system: true }, retired: {} }), {
    ...team.DEFAULT_NOTIFICATION_PREFS,
    alert: { inbox: false, system: false },
  });
});

test("a long task gets its first sentence as title, or else its beginning", () => {
  // A short single line is the title as a whole, even with two sentences, and gets no summary.
  assert.deepEqual(team.splitTaskText(" 查一下订单。再回信 "), { title: "查一下订单。再回信" });
  // The dots in 19.99 and in the host name end no sentence, since no space follows them. Without
  // any sentence end the title is the first 40 characters, counted by whole emoji.
  const cases: [string, string][] = [
    ["查一下订单。再回信\n谢谢", "查一下订单…"],
    ["Price it at 19.99 on shop.example.com. Then\ntell Bo", "Price it at 19.99 on shop.example.com…"],
    ["😀".repeat(61), `${"😀".repeat(40)}…`],
  ];
  for (const [summary, title] of cases) assert.deepEqual(team.splitTaskText(summary), { title, summary });
  const titles = ["Daily and WEEKLY", "销售日报", "三月月报", undefined];
  assert.deepEqual(
    titles.map((title) => team.replyReportNoun(title)),
    ["weekly", "daily", "monthly", "report"],
  );
});

test("a notice goes to present owners, else to present fallback people, else to the owners anyway", () => {
  // With `now` at 10 March and 3 days allowed, `silent` is away after 9 days and `leave` until
  // April. `new` has no activity date and counts as present.
  const members = [
    { person_id: "here", last_active_at: "2026-03-09" },
    { person_id: "silent", last_active_at: "2026-03-01" },
    { person_id: "leave", away_until: "2026-04-01" },
    { person_id: "new" },
  ];
  const route = (owners: string[], fallbackPeople: string[]) =>
    team.routeToOwners({ members, owners, fallbackPeople, now: "2026-03-10", away_days: 3 });
  const away = ["silent", "leave"];
  // The repeated owner is listed once, and `left` is no member, so it disappears.
  assert.deepEqual(route(["here", "here", "left", "leave"], ["new"]), {
    to: ["here"],
    owners: ["here", "leave"],
    fallback: false,
    away: ["leave"],
  });
  assert.deepEqual(route(away, ["silent", "left", "new", "new"]), { to: ["new"], owners: away, fallback: true, away });
  // The only fallback person is away too, so the owners get the notice and `fallback` stays false.
  assert.deepEqual(route(away, ["leave"]), { to: away, owners: away, fallback: false, away });
  // With no owner among the members nobody is told, and the fallback is not tried.
  assert.deepEqual(route(["left"], ["new"]), { to: [], owners: [], fallback: false, away: [] });
});

test("a design role is found in any version, a request source only as it is listed", () => {
  assert.equal(team.designDutyOfRole("design.dtc@2")?.id, "dtc");
  // `equal` is strict here, so both lookups have to return the same object, not a copy.
  assert.equal(team.designDutyForSource("dtc.store"), team.designDutySpec("dtc"));
  assert.equal(team.designDutyForSource("dtc.store@2"), undefined);
});

test("junk makes nothing throw", () => {
  const {
    storefrontUnsupportedNote,
    resolveInboxShowPrefs,
    applyInboxShowPatch,
    resolveNotificationPrefs,
    splitTaskText,
    replyReportNoun,
    routeToOwners,
    designDutyOfRole,
  } = team;
  return assertSurvivesJunk(
    {
      storefrontUnsupportedNote,
      resolveInboxShowPrefs,
      applyInboxShowPatch,
      resolveNotificationPrefs,
      splitTaskText,
      replyReportNoun,
      routeToOwners,
      designDutyOfRole,
      // Passes the duty alone, so the default needs are used and junk lands only in the duty.
      dutyCapabilityProblems: (duty) => team.dutyCapabilityProblems(duty),
    },
    ["id", "actions", "target", "sources", "positions", "hidden_positions", "alert", "members", "owners", "now"],
  );
});
