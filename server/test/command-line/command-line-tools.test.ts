/*
 * Takes the Shopify CLI through installation, login, cancelling and sign-out over the server's
 * routes, with a local registry and a script in place of the real tool. The routes only begin a
 * job and answer at once, so the tests poll the tool's view until the job reaches the state they
 * need. Test and script meet in the tool's home directory: the script leaves `pids.json` and
 * `runs.jsonl` there, and a file named `answer` lets a waiting login finish.
 */
import assert from "node:assert/strict";
import { existsSync, readFileSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { test } from "node:test";
import type { CliToolView } from "@plenvaro/api/routes/upkeep/command-line-tools";
import { commandLine } from "../../src/command-line/feature.ts";
import { createShopifyTheme, defaultRun, SHOPIFY_CLI } from "../../src/command-line/index.ts";
import {
  dataOf,
  type InProcessServer,
  type Scope,
  scratchDirectory,
  startChildServer,
  startTestServer,
  until,
} from "../../src/testing/index.ts";
import { isAlive } from "./is-alive.ts";
import { type NpmRegistry, startNpmRegistry } from "./npm-registry.ts";

const PATH = "/v1/command-line-tools";
const SHOPIFY = `${PATH}/shopify`;

async function shopifyOf(server: InProcessServer): Promise<CliToolView> {
  const [shopify] = await dataOf(server.owner.get<CliToolView[]>(PATH));
  return shopify ?? assert.fail("no tool");
}

/** Its last job, once that has ended. */
function finishedJob(server: InProcessServer) {
  // An earlier job also has `finished_at`, so the request that starts the new job must have been
  // answered before this is called; otherwise the old result is returned.
  return until(async () => {
    const { job } = await shopifyOf(server);
    return job?.finished_at !== undefined && job;
  });
}

async function startWithRegistry(scope: Scope): Promise<{ server: InProcessServer; registry: NpmRegistry }> {
  const registry = await startNpmRegistry(scope);
  // npm reads its registry from this variable, so an installation that the server starts fetches
  // from the local one.
  const server = await startTestServer(scope, { env: { npm_config_registry: registry.url } });
  return { server, registry };
}

async function publishShopify(registry: NpmRegistry, version: string): Promise<void> {
  const script = readFileSync(new URL("shopify-tool.mjs", import.meta.url), "utf8");
  // Would leave a file named `ran` in the package's directory. Its absence after an installation
  // shows that the package's scripts weren't run.
  const scripts = { postinstall: "node -e \"require('fs').writeFileSync('ran', '')\"" };
  const bin = { shopify: "bin/run.mjs" };
  await registry.publish({ name: "@shopify/cli", version, bin, scripts, files: { "bin/run.mjs": script } });
}

test("a tool is installed for this server alone, signs in, and leaves no process when that is cancelled", async (t) => {
  const { server, registry } = await startWithRegistry(t);
  await publishShopify(registry, "4.1.0");
  assert.equal((await (await server.addPerson()).post(`${SHOPIFY}/install`)).status, 403);
  // `constructor` exists on every plain JavaScript object, so a careless lookup by id would find
  // something. It has to be unknown, like any other wrong name.
  assert.equal((await server.owner.post(`${PATH}/constructor/install`)).status, 404);
  assert.deepEqual(await shopifyOf(server), { id: "shopify", name: "Shopify CLI", installed: false, can_login: true });

  const { job } = await dataOf(server.owner.post<CliToolView>(`${SHOPIFY}/install`));
  // The dot between `tools` and `shopify` stands for the path separator, which differs between
  // platforms.
  assert.match(job?.command ?? "", /^npm install --prefix ".*tools.shopify" @shopify\/cli@latest$/);
  // Sent while the installation is still under way: one tool has one job at a time, and the
  // refusal names the tool.
  const again = await server.owner.post(`${SHOPIFY}/login`);
  assert.deepEqual([again.status, again.error?.message], [409, "正在装 / 登录 Shopify CLI，等它好了再点"]);
  assert.equal((await finishedJob(server)).phase, "done");
  const { installed, source, version } = await shopifyOf(server);
  // "app" is the copy in the server's own data directory, as opposed to one found on the PATH.
  assert.deepEqual([installed, source, version], [true, "app", "4.1.0"]);
  const home = join(server.dataDir, "tools", "shopify", "node_modules", "@shopify", "cli");
  assert.equal(existsSync(join(home, "ran")), false);

  const toolHome = join(server.dataDir, "command-line", "shopify");
  const waiting = async () => {
    await server.owner.post(`${SHOPIFY}/login`);
    // Both conditions are needed: the address comes through the server's reading of the output,
    // the file straight from the script, and either may be there first.
    return until(async () => {
      const { job: login } = await shopifyOf(server);
      return login?.url !== undefined && existsSync(join(toolHome, "pids.json")) && login;
    });
  };
  const login = await waiting();
  assert.deepEqual(
    [login.phase, login.url, login.user_code],
    ["waiting", "https://accounts.shopify.com/activate?code=ABCD-EFGH", "ABCD-EFGH"],
  );
  const pids = JSON.parse(readFileSync(join(toolHome, "pids.json"), "utf8")) as number[];
  // Checked while the login waits. Without it, the wait for both processes to end would also pass
  // if they had never run.
  assert.deepEqual(pids.map(isAlive), [true, true]);
  const cancelled = await dataOf(server.owner.post<CliToolView>(`${SHOPIFY}/cancel`));
  assert.deepEqual([cancelled.job?.phase, cancelled.logged_in_at], ["cancelled", undefined]);
  await until(() => !pids.some(isAlive));

  await waiting();
  // The second login is answered rather than cancelled, and so ends as "done" and counts as signed
  // in.
  writeFileSync(join(toolHome, "answer"), "yes");
  assert.equal((await finishedJob(server)).phase, "done");
  const runs = readFileSync(join(toolHome, "runs.jsonl"), "utf8").trim().split("\n");
  // Each run has left one line of JSON with its arguments and what it saw in `leaked`; that list
  // has to be empty for the installed tool's every run so far.
  const seen = runs.map((line) => JSON.parse(line) as { args: string[]; leaked: string[] });
  assert.deepEqual(
    seen.flatMap(({ leaked }) => leaked),
    [],
  );
  assert.equal(seen.filter(({ args }) => args[0] === "config").length, 1);

  // Theme work runs the same copy, with the same login.
  const tools = await server.inside.shared(commandLine)();
  const theme = createShopifyTheme({
    workdir: join(server.dataDir, "command-line", "themes"),
    // Environment and invocation are passed as functions that ask the shared feature, so theme
    // work uses the copy installed above and the home that holds its login.
    env: () => tools.workEnv(SHOPIFY_CLI),
    run: defaultRun(() => tools.invocation(SHOPIFY_CLI)),
    emit: () => undefined,
  });
  assert.equal((await theme.status()).version, "4.1.0");
  await theme.pull({ shop: "lamps" });
  assert.match(readFileSync(join(toolHome, "runs.jsonl"), "utf8"), /"theme","pull","--live"/);

  // A server that stops ends the login that it has begun.
  rmSync(join(toolHome, "answer"));
  // With the earlier file still there, `waiting` could return too soon, and the ids read next
  // would belong to processes that have already ended. The `answer` file goes for a like reason:
  // it would let the new login finish.
  rmSync(join(toolHome, "pids.json"));
  await waiting();
  const others = JSON.parse(readFileSync(join(toolHome, "pids.json"), "utf8")) as number[];
  await server.restart();
  await until(() => !others.some(isAlive));
  // The login confirmed earlier survives both the restart and the unfinished login that the
  // restart ended.
  assert.equal((await shopifyOf(server)).logged_in_at, server.now());
  // Signing out forgets the time and also removes the tool's whole home, where the script kept its
  // files.
  assert.equal((await dataOf(server.owner.delete<CliToolView>(`${SHOPIFY}/login`))).logged_in_at, undefined);
  assert.equal(existsSync(toolHome), false);
  assert.deepEqual(server.reports, []);
});

test("an installation that fails or is cancelled leaves the earlier copy, and says why", async (t) => {
  const { server, registry } = await startWithRegistry(t);
  const install = async () => {
    await server.owner.post(`${SHOPIFY}/install`);
    return finishedJob(server);
  };
  // Nothing is published yet, so the registry answers 404 and the job ends with the general code.
  assert.equal((await install()).code, "failed");
  await publishShopify(registry, "4.1.0");
  assert.equal((await install()).phase, "done");

  await publishShopify(registry, "4.2.0");
  registry.tamperWith("@shopify/cli", "4.2.0");
  // The archive no longer matches its integrity value. The job fails for that reason, while the
  // copy of 4.1.0 still counts as installed.
  assert.deepEqual([(await install()).code, (await shopifyOf(server)).installed], ["integrity", true]);

  await publishShopify(registry, "4.3.0");
  // The registry now leaves the request for the archive unanswered, which keeps the job in
  // "installing" for as long as the test needs.
  registry.hold = true;
  await server.owner.post(`${SHOPIFY}/install`);
  await until(async () => (await shopifyOf(server)).job?.phase === "installing");
  // Signing out is no reason to stop it.
  assert.equal((await dataOf(server.owner.delete<CliToolView>(`${SHOPIFY}/login`))).job?.phase, "installing");
  const { job, installed } = await dataOf(server.owner.post<CliToolView>(`${SHOPIFY}/cancel`));
  assert.deepEqual([job?.phase, installed], ["cancelled", true]);
  const kept = readFileSync(join(server.dataDir, "tools/shopify/node_modules/@shopify/cli/package.json"), "utf8");
  // Neither the damaged 4.2.0 nor the cancelled 4.3.0 may have touched the files of 4.1.0.
  assert.match(kept, /"4\.1\.0"/);
  // An unfinished installation must not leave its `.part` directory behind.
  assert.deepEqual(
    readdirSync(join(server.dataDir, "tools")).filter((name) => name.endsWith(".part")),
    [],
  );
});

test("a login ends with a server that is killed", { skip: process.platform === "win32" }, async (t) => {
  const bin = scratchDirectory(t);
  // `exec` puts node in the shell's place, so no extra shell stands between the server and the
  // tool.
  const script = `#!/bin/sh\nexec node "${join(import.meta.dirname, "shopify-tool.mjs")}" "$@"\n`;
  writeFileSync(join(bin, "shopify"), script, { mode: 0o755 });
  // The server is a process of its own here, since the test has to kill it. The scratch directory
  // comes first on the PATH, so its `shopify` is found and nothing has to be installed.
  const server = await startChildServer(t, { env: { PATH: [bin, process.env.PATH].join(delimiter) } });
  await dataOf(server.owner.post(`${SHOPIFY}/login`));
  const file = join(server.dataDir, "command-line", "shopify", "pids.json");
  const pids = await until(() => existsSync(file) && (JSON.parse(readFileSync(file, "utf8")) as number[]));
  assert.deepEqual(pids.map(isAlive), [true, true]);
  await server.kill();
  await until(() => !pids.some(isAlive));
});

test("a damaged record of logins is set aside and reported", async (t) => {
  const server = await startTestServer(t);
  await server.stop();
  // Valid JSON of the wrong shape, so parsing alone wouldn't notice. It is written while the
  // server is stopped, for the next start to read.
  writeFileSync(join(server.dataDir, "platform-cli.json"), '{"confirmed": 3}');
  await server.restart();
  assert.equal((await shopifyOf(server)).logged_in_at, undefined);
  assert.match(server.reports[0]?.what ?? "", /platform-cli\.json is damaged and was moved/);
});
