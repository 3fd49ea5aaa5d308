/*
 * Installs, kills, upgrades, rolls back and removes the connector runtime through the server's
 * routes, then checks what survives. An install can go on after its route has answered, so tests
 * poll with inStatus, or watch the job's phase, before they assert. accessOf borrows the address
 * and admin token that the server itself uses, which lets a test speak to the runtime directly.
 * The later tests cover a runtime that another party runs or supervises, and the wait for a port.
 */
import assert from "node:assert/strict";
import { globSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { once } from "node:events";
import { type AddressInfo, createServer } from "node:net";
import { join } from "node:path";
import { test, type TestContext } from "node:test";
import type { ConnectorRuntimeView } from "@plenvaro/api/routes/upkeep/connector-runtime";
import { localRuntimeLayout, RuntimeSupervisor } from "@plenvaro/connect-adapter/runtime";
import { packRelease } from "@plenvaro/connect-runtime/pack";
import { GOOGLE_CLIENT, startGoogle, startRuntime, startShopify } from "@plenvaro/connect-runtime/testing";
import { childEnv } from "@quorvane-ai/kiv-subprocess";
import { connectorRuntime } from "../../src/connector-runtime/feature.ts";
import { portPicker } from "../../src/connector-runtime/port.ts";
import { dataOf, type InProcessServer, scratchDirectory, startTestServer, until } from "../../src/testing/index.ts";

const PATH = "/v1/connector-runtime";

const view = (server: InProcessServer) => dataOf(server.owner.get<ConnectorRuntimeView>(PATH));

/**
 * Polls until the status matches. The callback gives false until then and the view itself
 * afterwards, so the caller gets the very view that had the status, not one read later.
 */
function inStatus(server: InProcessServer, status: ConnectorRuntimeView["status"]): Promise<ConnectorRuntimeView> {
  return until(async () => {
    const now = await view(server);
    return now.status === status && now;
  });
}

async function accessOf(server: InProcessServer) {
  const { access } = await server.inside.shared(connectorRuntime)();
  // The access names the variable that holds the token, so the name isn't repeated here. A missing
  // token becomes an empty string.
  const token = access.env[access.adminTokenEnv] ?? "";
  return {
    token,
    // Returns the parsed body whatever the HTTP status, so a caller has to judge by the data.
    ask: async (method: string, path: string, body?: unknown): Promise<{ data: unknown }> => {
      const headers = { authorization: `Bearer ${token}`, "content-type": "application/json" };
      // baseUrl is called for each request, so an ask made before a kill still finds the host
      // afterwards. Without a body JSON.stringify gives undefined, which a GET needs, as fetch
      // refuses one that has a body.
      const answer = await access.fetchImpl(access.baseUrl() + path, { method, headers, body: JSON.stringify(body) });
      return (await answer.json()) as { data: unknown };
    },
  };
}

/** A release under another version, whose packages don't all match its lock file when `isTampered`. */
async function releaseOf(t: TestContext, version: string, isTampered = false): Promise<string> {
  const directory = scratchDirectory(t);
  await packRelease(directory);
  const edit = (name: string, change: (text: string) => string): void => {
    const file = join(directory, name);
    writeFileSync(file, change(readFileSync(file, "utf8")));
  };
  // Only the first match is replaced, and the greedy pattern runs to the last quote on its line,
  // so the version must stand on a line of its own.
  edit("pin.json", (text) => text.replace(/"version": ".*"/, `"version": "${version}"`));
  // Eight characters of the first hash are overwritten. Its length and form stay valid, so it is
  // the comparison with the package that fails, not the parsing of the lock file.
  if (isTampered) edit("package-lock.json", (text) => text.replace(/"sha512-.{8}/, '"sha512-AAAAAAAA'));
  return directory;
}

test("the runtime is installed, comes back after a kill, and keeps its connections and secrets", async (t) => {
  const shopify = await startShopify(t);
  const [shop] = shopify.shops;
  assert.ok(shop);
  const google = await startGoogle(t);
  const origins = [...shopify.origins, ...google.origins].join(",");
  const server = await startTestServer(t, {
    env: { REVEV_CONNECT_ORIGINS: origins, PLENVARO_SERVER_URL: "https://team.example" },
  });
  assert.deepEqual(await view(server), { status: "not_installed", external: false });
  assert.equal((await (await server.addPerson()).post(`${PATH}/install`)).status, 403);
  // Access can be had before anything is installed; it is the request that fails, with the refused
  // connection as the cause of the error.
  const absent = await accessOf(server);
  await assert.rejects(absent.ask("GET", "/api/connections"), ({ cause }: Error) => {
    return (cause as NodeJS.ErrnoException).code === "ECONNREFUSED";
  });

  // Two installs at once: one is taken and the other gets 409. Which of them wins is open, hence
  // the sorting.
  const started = await Promise.all([1, 2].map(() => server.owner.post<ConnectorRuntimeView>(`${PATH}/install`)));
  assert.deepEqual(
    started.map(({ status }) => status).toSorted((a, b) => a - b),
    [200, 409],
  );
  const { version = "" } = await inStatus(server, "ready");
  const { token, ask } = await accessOf(server);
  const form = {
    service: "shopify",
    connectionName: "default",
    authType: "api_key",
    fields: { apiKey: shop.token, shopDomain: shop.domain },
  };
  // One connection by API key here and one by OAuth below make the two that are counted later.
  await ask("POST", "/api/connections", form);

  // The person's browser is on another computer, and comes back to the server.
  await ask("PUT", "/api/oauth/configs/gmail", GOOGLE_CLIENT);
  const request = await ask("POST", "/api/connect-requests", { service: "gmail", connectionName: "default" });
  const { authorizationUrl } = request.data as { authorizationUrl: string };
  // The redirect is read and not followed, because its target is the public address from
  // PLENVARO_SERVER_URL, which doesn't exist here.
  const back = new URL((await fetch(authorizationUrl, { redirect: "manual" })).headers.get("location") ?? "");
  assert.equal(back.origin, "https://team.example");
  // Path and query are replayed against the server's real address, as the browser's return would
  // be.
  const page = await fetch(server.url + back.pathname + back.search);
  assert.match(await page.text(), /已连接/);
  const { data: connections } = await ask("GET", "/api/connections");
  assert.equal((connections as unknown[]).length, 2);

  const supervisorFile = join(server.dataDir, "runtime/revev-connector/supervisor.json");
  // Reads the file anew on each call. The pid may be absent, so callers have to expect undefined.
  const pidOf = () => (JSON.parse(readFileSync(supervisorFile, "utf8")) as { pid?: number }).pid;
  const pid = pidOf();
  // SIGKILL can't be caught, so the host gets no chance to save anything. assert.fail never
  // returns, which leaves a number as the argument.
  process.kill(pid ?? assert.fail("no host"), "SIGKILL");
  // Both conditions count: the pid can be missing between two hosts, and the old one can stay in
  // the file for a while after the kill.
  await until(() => pidOf() !== undefined && pidOf() !== pid);
  await inStatus(server, "ready");
  // The ask from before the kill is used again, so this also shows that the admin token is still
  // accepted.
  assert.deepEqual((await ask("GET", "/api/connections")).data, connections);

  // A removal leaves the connections, and so does a restart of the server.
  assert.deepEqual(await dataOf(server.owner.delete<ConnectorRuntimeView>(PATH)), {
    status: "not_installed",
    external: false,
  });
  await server.owner.post(`${PATH}/install`);
  await inStatus(server, "ready");
  await server.restart();
  // Whoever asks at once, as the mail timer does, waits for it.
  assert.deepEqual((await (await accessOf(server)).ask("GET", "/api/connections")).data, connections);
  assert.equal((await inStatus(server, "ready")).version, version);

  // The server is stopped first, so that the files no longer change while they are read.
  await server.stop();
  const files = globSync("**/*", { cwd: server.dataDir }).map((name) => join(server.dataDir, name));
  // latin1 turns each byte into one character, so binary files can be searched for plain secrets
  // as well.
  const texts = files.filter((file) => statSync(file).isFile()).map((file) => readFileSync(file, "latin1"));
  // Guards the loop below, which would pass without meaning if the search had found no files.
  assert.ok(texts.length > 10);
  for (const secret of [shop.token, token, ...google.secrets])
    assert.equal(texts.filter((text) => text.includes(secret)).length, 0);
  assert.deepEqual(server.reports, []);
});

test("a release that was tampered with changes nothing, and a sound one can be taken back", async (t) => {
  const server = await startTestServer(t, { env: { PLENVARO_CONNECT_RELEASE: await releaseOf(t, "1.0.0") } });
  // Before the first install there is no earlier version to go back to, and the route says so.
  assert.equal((await server.owner.post(`${PATH}/rollback`)).error?.message, "没有可以回退的上一版");
  await server.owner.post(`${PATH}/install`);
  await inStatus(server, "ready");
  assert.equal((await server.owner.post(`${PATH}/install`)).error?.message, "这一版已经装好了");

  // The release comes from the environment, so offering another one takes a restart.
  await server.restart({ PLENVARO_CONNECT_RELEASE: await releaseOf(t, "1.1.0", true) });
  await server.owner.post(`${PATH}/install`);
  const { job } = await until(async () => {
    const now = await view(server);
    return now.job?.phase === "failed" && now;
  });
  // The job keeps both a code of the server's own and the installer's error.
  assert.deepEqual([job?.code, job?.detail], ["integrity", "EINTEGRITY"]);
  // The failed step left 1.0.0 in place and running.
  assert.equal((await inStatus(server, "ready")).version, "1.0.0");

  await server.restart({ PLENVARO_CONNECT_RELEASE: await releaseOf(t, "1.2.0") });
  await server.owner.post(`${PATH}/install`);
  const versions = async () => {
    const { version, previous } = await inStatus(server, "ready");
    return [version, previous];
  };
  // The old version may still be ready while the new one installs, so waiting for "ready" alone
  // could return 1.0.0. The job's phase has to come first.
  await until(async () => (await view(server)).job?.phase === "installed");
  assert.deepEqual(await versions(), ["1.2.0", "1.0.0"]);
  await server.owner.post(`${PATH}/rollback`);
  // A rollback swaps the two: current 1.2.0 and previous 1.0.0 become current 1.0.0 and previous
  // 1.2.0, so it can be undone in the same way.
  assert.deepEqual(await versions(), ["1.0.0", "1.2.0"]);
});

test("a runtime that somebody else runs is used, and left alone", async (t) => {
  const runtime = await startRuntime(t);
  const env = { PLENVARO_CONNECT_URL: runtime.url, REVEV_CONNECT_ADMIN_TOKEN: runtime.adminToken };
  const server = await startTestServer(t, { env });
  assert.deepEqual(await view(server), { status: "ready", external: true });
  assert.deepEqual((await (await accessOf(server)).ask("GET", "/api/connections")).data, []);
  assert.equal((await server.owner.post(`${PATH}/install`)).status, 409);
  // A process started with this environment must not inherit the admin token.
  assert.equal(childEnv().REVEV_CONNECT_ADMIN_TOKEN, undefined);
  await runtime.kill();
  // A dead external runtime is shown as an error, not as missing, and the server doesn't bring it
  // back.
  assert.equal((await view(server)).status, "error");
});

test("where the desktop shell supervises, the server installs and starts nothing", async (t) => {
  // Server and supervisor get the same two secrets; otherwise the server couldn't speak to a
  // runtime that it didn't start.
  const secrets = { encryptionKey: "1".repeat(64), adminToken: "a-token-of-the-shell" };
  const env = {
    PLENVARO_LOCAL_CONNECT_RUNTIME: "1",
    REVEV_CONNECT_ENCRYPTION_KEY: secrets.encryptionKey,
    REVEV_CONNECT_ADMIN_TOKEN: secrets.adminToken,
  };
  const server = await startTestServer(t, { env });
  await server.owner.post(`${PATH}/install`);
  // It stays at "starting" until a supervisor turns up, which happens only with the next lines.
  await inStatus(server, "starting");
  // The layout is taken from the server's data directory, which is where the two sides meet.
  const shell = new RuntimeSupervisor({ layout: localRuntimeLayout(server.dataDir), port: async () => 0, ...secrets });
  shell.start();
  t.after(() => shell.stop());
  await inStatus(server, "ready");
});

test("the port that providers know is waited for while the last host leaves it", async (t) => {
  const leaving = createServer();
  // Port 0 lets the system pick a free port, which this listener then occupies.
  await once(leaving.listen(0, "127.0.0.1"), "listening");
  const { port } = leaving.address() as AddressInfo;
  const supervisorFile = join(scratchDirectory(t), "supervisor.json");
  writeFileSync(supervisorFile, JSON.stringify({ state: "running", port }));
  // The picker starts while the port is still taken, and isn't awaited yet, so that the release
  // can be timed. Only supervisorFile matters of the layout; the root path fills in the rest.
  const picked = portPicker({}, { ...localRuntimeLayout("/"), supervisorFile })();
  // After 300 ms the port is free. A picker that gave up at once and chose another would fail the
  // comparison.
  setTimeout(() => leaving.close(), 300);
  assert.equal(await picked, port);
});
