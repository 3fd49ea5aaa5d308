/*
 * Checks over HTTP which files of a configured directory are served, with which type, and which
 * paths get a 404 and not the start page. A second test covers the small document that tells the
 * app, before anybody has signed in, whose server this is.
 */
import assert from "node:assert/strict";
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { test } from "node:test";
import { resolveAsset } from "../../src/static/mount-static.ts";
import { scratchDirectory, startTestServer } from "../../src/testing/index.ts";

test("the workstation is served from its directory, and nothing else is", async (t) => {
  const root = scratchDirectory(t);
  const dir = join(root, "site");
  // The secret lands beside the served directory, so it exists and would be found if a path got
  // out. `bare` has no index.html, and v1x is a real file that must still not be served.
  const files = [
    "index.html",
    "a b.js",
    "100%.bin",
    "v1x",
    "openapi.json",
    "docs/index.html",
    "bare/x.css",
    "../secret",
  ];
  for (const file of files) {
    mkdirSync(dirname(join(dir, file)), { recursive: true });
    writeFileSync(join(dir, file), `content of ${file}`);
  }
  const { stranger } = await startTestServer(t, { env: { PLENVARO_STATIC_DIR: dir } });
  const page = { accept: "text/html,*/*" };
  // A case without a file expects a 404. An unknown path gets the start page only if the request
  // accepts HTML, which is why /matters/42 is there twice.
  const cases: [path: string, headers: Record<string, string>, file?: string, type?: string][] = [
    ["/", {}, "index.html", "text/html"],
    ["/a%20b.js", {}, "a b.js", "text/javascript"],
    ["/100%25.bin", {}, "100%.bin", "application/octet-stream"],
    ["/docs", {}, "docs/index.html", "text/html"],
    ["/matters/42", page, "index.html", "text/html"],
    ...["/matters/42", "/bare", "/..%2fsecret", "/%zz", "/%00", `/${"x".repeat(5_000)}`].map(
      (path): [string, Record<string, string>] => [path, {}],
    ),
    ["/v1x", page],
    ["/v1/nothing-here", page],
  ];
  for (const [path, headers, file, type] of cases) {
    const response = await stranger.fetch(path, { headers });
    assert.equal(response.status, file ? 200 : 404, path);
    if (!file) continue;
    assert.equal(await response.text(), `content of ${file}`);
    assert.equal(response.headers.get("content-type")?.split(";")[0], type);
  }
  // The quotes tell them apart: the file of that name holds only "content of openapi.json", so the
  // server's own document has won.
  assert.match(await (await stranger.fetch("/openapi.json")).text(), /"openapi"/);
  assert.equal((await stranger.post("/")).status, 404);
  // A URL parser folds such dot segments away before a request is sent, so they are given to the
  // function directly.
  for (const path of ["../secret", "/../secret", "%2e%2e/%2e%2e/secret"])
    assert.equal(resolveAsset(dir, path), undefined);
});

test("the bootstrap document follows the owner's address, and hides it in shared mode", async (t) => {
  const server = await startTestServer(t);
  const bootstrap = async (): Promise<unknown> => (await server.stranger.fetch("/app/bootstrap.json")).json();
  // Changed while the server runs, so an address remembered from the start would fail here.
  server.inside.identity.changePersonEmail(server.owner.person_id, "mia@example.com");
  const workspace = server.owner.workspace_id;
  assert.deepEqual(await bootstrap(), { owner_email: "mia@example.com", workspace, demo: false });
  await server.restart({ PLENVARO_LOGIN_MODE: "shared" });
  assert.deepEqual(await bootstrap(), { login: "shared", demo: false });
});
