/*
 * Checks how official plugins are installed, upgraded, removed and configured. A change runs from
 * a proposal through a card to an installation from an npm registry that the test itself runs, and
 * ends in an event, with an alert to the owner if it failed. The plugins on offer come from a JSON
 * list, which the tests rewrite and then restart the server to have read again. Further tests
 * cover whose approval counts, which file a saved configuration goes to, and the states and card
 * texts, which need no server.
 */
import assert from "node:assert/strict";
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import type { CardView } from "@plenvaro/api";
import type {
  OfficialPluginsView,
  OfficialPluginView,
  PluginAction,
} from "@plenvaro/api/routes/upkeep/official-plugins";
import { addressedToHolder } from "../../src/schedule/index.ts";
import { pluginView, summaryOf } from "../../src/plugins/plugin-view.ts";
import {
  dataOf,
  type InProcessServer,
  scratchDirectory,
  startChildServer,
  startTestServer,
  type TestServer,
  until,
} from "../../src/testing/index.ts";
import { startNpmRegistry } from "../command-line/npm-registry.ts";

const PATH = "/v1/official-plugins";
const NAME = "@quorvane-ai/kiv-voice-input";
const spec = {
  name: NAME,
  title: "语音输入",
  version: "1.2.0",
  source: "npm",
  license: "MIT",
  tools: ["listen"],
  network: false,
} as const;

async function pluginOf(server: TestServer): Promise<OfficialPluginView> {
  const { plugins } = await dataOf(server.owner.get<OfficialPluginsView>(PATH));
  return plugins.find(({ name }) => name === NAME) ?? assert.fail("not listed");
}

const propose = (server: TestServer, action: PluginAction, name: string = NAME) =>
  server.owner.post(`${PATH}/changes`, { action, name });

/**
 * Fetches the card first, because the decision must carry its current token, then sends it as a
 * batch of one.
 */
async function decide({ owner }: TestServer, id: string, action: string) {
  const { decision_token } = await dataOf(owner.get<CardView>(`/v1/approvals/${id}`));
  await dataOf(owner.post("/v1/approvals/decide-batch", { action, entries: [{ id, decision_token }] }));
}

/**
 * Gives the id of the card that the proposal raised, taken from the plugin's pending entry. Tests
 * use it to decide the card and to match it with the event that follows.
 */
async function change(server: TestServer, action: PluginAction): Promise<string> {
  await dataOf(propose(server, action));
  return (await pluginOf(server)).pending?.approval_item_id ?? assert.fail("no card");
}

const alertsOf = ({ inside, owner }: InProcessServer) =>
  inside.brands.forWorkspace(owner.workspace_id).cards.list({ kind: "system_alert" });

test("a plugin changes only through an approved card, in the reviewed version, and the person learns of a failure", async (t) => {
  const registry = await startNpmRegistry(t);
  const publish = (version: string) =>
    registry.publish({ name: NAME, version, files: { "index.js": "export const name = 'voice';" } });
  const list = join(scratchDirectory(t), "plugins.json");
  // Replaces the whole list with a single entry. Passing the integrity that `publish` gave makes
  // the entry match the registry; any other value makes the installation fail.
  const review = (version: string, integrity: string) =>
    writeFileSync(list, JSON.stringify([{ ...spec, version, integrity }]));
  review("1.2.0", await publish("1.2.0"));
  const server = await startTestServer(t, {
    env: { npm_config_registry: registry.url, PLENVARO_OFFICIAL_PLUGINS: list },
  });
  const layer = join(server.dataDir, "official-plugins", "layer", "packages");
  // Reads the version from the package on disk, so that it can be compared with what the server
  // says. It looks at the first directory in the layer only.
  const installedFile = () => {
    const [directory = ""] = readdirSync(layer);
    return JSON.parse(readFileSync(join(layer, directory, "node_modules", NAME, "package.json"), "utf8")) as {
      version: string;
    };
  };

  assert.equal((await (await server.addPerson()).get(PATH)).status, 403);
  // A name outside the list is forbidden, and an upgrade needs something installed; both are
  // refused at the proposal, each with its own reason.
  const unlisted = await propose(server, "install", "left-pad");
  assert.deepEqual([unlisted.status, unlisted.error?.details], [403, { reason: "not_allowlisted" }]);
  assert.deepEqual((await propose(server, "upgrade")).error?.details, { reason: "not_installed" });

  const rejected = await change(server, "install");
  // An open card blocks a second proposal for the same plugin. The pending state outlasts a
  // restart, and rejecting the card makes the plugin available again, so the next proposal goes
  // through.
  assert.equal((await propose(server, "install")).status, 409);
  await server.restart();
  assert.equal((await pluginOf(server)).state, "pending");
  await decide(server, rejected, "reject");
  assert.equal((await pluginOf(server)).state, "available");

  const approved = await change(server, "install");
  await decide(server, approved, "approve");
  const event = await server.waitForEvent("official_plugin.changed");
  assert.deepEqual(event.payload, { action: "install", name: NAME, version: "1.2.0", approval_item_id: approved });
  const { state, installed_version } = await pluginOf(server);
  assert.deepEqual([state, installed_version, installedFile().version], ["installed", "1.2.0", "1.2.0"]);
  assert.equal((await propose(server, "install")).status, 409);

  // What the registry has by now isn't what was reviewed.
  await publish("1.3.0");
  // This isn't the integrity that `publish` gave for 1.3.0. The upgrade is therefore approved and
  // then fails at the comparison, and 1.2.0 stays in place both in the server's view and on disk.
  review("1.3.0", "sha512-AAAA");
  await server.restart();
  assert.equal((await pluginOf(server)).state, "upgradable");
  await decide(server, await change(server, "upgrade"), "approve");
  await server.waitForEvent("official_plugin.change_failed");
  assert.match(alertsOf(server)[0]?.summary ?? "", /^升级没做成：没装上.*和审过的那一份对不上$/);
  assert.deepEqual([(await pluginOf(server)).installed_version, installedFile().version], ["1.2.0", "1.2.0"]);

  // The list has moved on while the card was open.
  const stale = await change(server, "upgrade");
  // The card says 1.3.0, the list now says 1.4.0. An approval covers only the version on its card,
  // so neither is installed, and the alert names both and asks for a new proposal.
  review("1.4.0", await publish("1.4.0"));
  await server.restart();
  await decide(server, stale, "approve");
  const message = await until(() => alertsOf(server).find(({ summary }) => summary.includes("1.4.0"))?.summary);
  assert.equal(message, "升级没做成：卡上是 1.3.0，现在清单里是 1.4.0，请重新点一次");

  // A server that stops in the middle leaves the earlier version, and says so.
  registry.hold = true;
  await decide(server, await change(server, "upgrade"), "approve");
  // The new version gets a directory of its own beside the old one. Waiting for the second
  // directory makes sure that the restart falls in the middle of the installation, which can't
  // finish while the registry holds.
  await until(() => readdirSync(layer).length === 2);
  await server.restart();
  registry.hold = false;
  assert.ok(alertsOf(server).some(({ summary }) => summary === "升级没做成：服务停下时还没装完，请重新点一次"));
  assert.deepEqual([(await pluginOf(server)).installed_version, installedFile().version], ["1.2.0", "1.2.0"]);

  await decide(server, await change(server, "remove"), "approve");
  // The state and the directory needn't change at the same moment, so each is waited for.
  await until(async () => (await pluginOf(server)).state === "available");
  await until(() => readdirSync(layer).length === 0);
  // The failed upgrades above were told to the owner as alerts; none of them counts as an error of
  // the server itself.
  assert.deepEqual(server.reports, []);
});

test("an approved change survives a kill, and brings no package that nobody reviewed", async (t) => {
  const registry = await startNpmRegistry(t);
  const files = { "index.js": "" };
  // Published but not in the list: it is here to be the dependency of the upgrade at the end.
  await registry.publish({ name: "left-pad", version: "1.0.0", files });
  const list = join(scratchDirectory(t), "plugins.json");
  const integrity = await registry.publish({ name: NAME, version: "1.2.0", files });
  writeFileSync(list, JSON.stringify([{ ...spec, integrity }]));
  // Runs as a process of its own, so that it can be killed without a chance to finish or tidy up.
  const server = await startChildServer(t, {
    env: { npm_config_registry: registry.url, PLENVARO_OFFICIAL_PLUGINS: list },
  });
  registry.hold = true;
  const card = await change(server, "install");
  await decide(server, card, "approve");
  const layer = join(server.dataDir, "official-plugins", "layer", "packages");
  // Waits until the installation has reached the disk, so that the kill falls between the approval
  // and its result.
  await until(() => existsSync(layer) && readdirSync(layer).length === 1);
  assert.equal((await pluginOf(server)).state, "pending");
  await server.kill();
  registry.hold = false;
  await server.restart();
  // Nobody approves again: after the kill the server takes up the approved installation by itself,
  // and the event carries the same card's id. In the test above, a restart in the middle of an
  // upgrade ends that change with an alert instead.
  const { payload } = await server.waitForEvent("official_plugin.changed");
  assert.deepEqual(payload, { action: "install", name: NAME, version: "1.2.0", approval_item_id: card });
  assert.equal((await pluginOf(server)).state, "installed");

  const dependencies = { "left-pad": "^1.0.0" };
  // The integrity in the list matches this time, so it is the dependency that makes the upgrade
  // fail: left-pad isn't in the list, and 1.2.0 stays.
  const dependent = await registry.publish({ name: NAME, version: "1.3.0", files, dependencies });
  writeFileSync(list, JSON.stringify([{ ...spec, version: "1.3.0", integrity: dependent }]));
  await server.restart();
  await decide(server, await change(server, "upgrade"), "approve");
  await server.waitForEvent("official_plugin.change_failed");
  assert.equal((await pluginOf(server)).installed_version, "1.2.0");
});

test("an approval counts only when it is that of the server's owner", async (t) => {
  const server = await startTestServer(t);
  const { person_id, workspace_id } = await server.addPerson();
  const { cards } = server.inside.brands.forWorkspace(workspace_id);
  const name = "@quorvane-ai/kiv-mcp-client";
  // Puts the card straight into the store, past the proposal route, both proposed by and addressed
  // to somebody who isn't the server's owner. She can decide her card, but the change it asks for
  // must still fail.
  const { id, deliveries } = await cards.propose({
    ...addressedToHolder(person_id),
    kind: "official_plugin",
    title: "安装",
    summary: "",
    payload: { action: "install", name, version: "0.1.0" },
    proposer: { kind: "person", id: person_id },
    subject: { object: { type: "official_plugin", id: name } },
  });
  const decision_token = deliveries[0]?.decision_token ?? "";
  await cards.decide(id, person_id, { action: "approve", via: "workstation", decision_token });
  await server.waitForEvent("official_plugin.change_failed");
  const { plugins } = await dataOf(server.owner.get<OfficialPluginsView>(PATH));
  assert.equal(plugins[0]?.state, "available");
});

test("a save reaches the layer's file, and no row that belongs to people", async (t) => {
  const server = await startTestServer(t);
  const profile = join(server.dataDir, "official-plugins");
  // Two files of the same name: `own` belongs to people and must come out unchanged, `layer` is
  // the one that saves write to.
  const [own, layer] = [join(profile, "trellon.patch.yml"), join(profile, "layer", "trellon.patch.yml")];
  // The row `deep` sits three inserts down, so a search through the top rows alone would miss it
  // and let the save below through.
  const patch = "- insert:\n    - id: outer\n      insert:\n        - insert: [{ id: deep, config: !!js ctx.home }]\n";
  mkdirSync(join(profile, "layer"), { recursive: true });
  writeFileSync(own, patch);
  const save = (row_id: string, config: unknown) =>
    dataOf(server.owner.put<{ ok: boolean; reason?: string; message?: string }>(`${PATH}/config`, { row_id, config }));

  // `deep` is locked because it stands in the people's own file, `profile-guard` because it is in
  // a fixed table of locked rows.
  assert.equal((await save("deep", {})).reason, "locked_row");
  assert.equal(
    (await save("profile-guard", {})).message,
    "profile-guard 在锁定表里（要人拍板的那几行），运行中的保存改不动它",
  );
  // A configuration has to be a mapping: a number, null and a list are all refused.
  for (const config of [3, null, []]) assert.equal((await save("mcp", config)).reason, "invalid_config");
  const { payload } = await server.waitForEvent("profile.config_rejected");
  assert.deepEqual((payload as { fields: unknown }).fields, []);
  // None of the refused saves has created the layer's file.
  assert.equal(existsSync(layer), false);

  // Saves have to keep what is already there to the letter, the comments and the `!!js` value
  // included. The second save of `mcp` replaces its row and doesn't add another, so only url b is
  // left.
  writeFileSync(layer, "# by hand\n- id: other # keep\n  config: { a: !!js ctx.x }\n");
  await save("mcp", { url: "a" });
  await save("mcp", { url: "b" });
  const saved = "# by hand\n- id: other # keep\n  config: { a: !!js ctx.x }\n- id: mcp\n  config:\n    url: b\n";
  assert.equal(readFileSync(layer, "utf8"), saved);

  // A mapping where a list of rows belongs counts as damage. The file is moved aside and the move
  // reported, and the save still succeeds, into a new file that holds only its own row.
  writeFileSync(layer, "other: {}\n");
  assert.equal((await save("mcp", { url: "c" })).ok, true);
  assert.equal(readFileSync(layer, "utf8"), "- id: mcp\n  config:\n    url: c\n");
  assert.match(server.reports[0]?.what ?? "", /is damaged and was moved to/);
  assert.equal(readFileSync(own, "utf8"), patch);
});

test("a plugin's state and its line on the card follow from its versions", () => {
  const shipped = { ...spec, source: "shipped", network: true, network_note: "听写服务" } as const;
  const stateOf = (plugin: typeof spec | typeof shipped, installed?: string, available = "1.2.0") =>
    pluginView(plugin, {
      // Leaving `installed` out gives an empty map, which is how a plugin that was never approved
      // looks to `pluginView`.
      approved: () => new Map(installed === undefined ? [] : [[NAME, installed]]),
      shippedVersion: () => available,
    }).state;
  // A shipped plugin comes in whatever version the server has. Here that is 1.3.0 while the list
  // has 1.2.0, so it counts as unreviewed although 1.2.0 was approved. For the npm plugin the
  // installed version is compared with the list's: 1.2.0 is installed, 1.1.0 is upgradable.
  assert.equal(stateOf(shipped, "1.2.0", "1.3.0"), "unreviewed");
  assert.deepEqual(
    [stateOf(shipped), stateOf(spec, "1.2.0"), stateOf(spec, "1.1.0")],
    ["available", "installed", "upgradable"],
  );
  // An upgrade names both versions, 1.1.0 from `from_version` and 1.2.0 from the list's entry; an
  // installation names one.
  assert.equal(
    summaryOf({ ...shipped, action: "upgrade", from_version: "1.1.0" }),
    `${NAME}，从 1.1.0 升到 1.2.0，来源：Quorvane 官方（kiv 自带的可选包），许可证 MIT。给 AI 加这些工具：listen；会出网：听写服务。`,
  );
  // Without tools or network access, the text says so outright and doesn't drop the part, so
  // whoever decides the card sees both points answered.
  assert.match(
    summaryOf({ ...spec, tools: [], action: "install" }),
    /，版本 1\.2\.0，来源：Quorvane 官方（npm）.*。不给 AI 加工具；不出网。$/,
  );
});
