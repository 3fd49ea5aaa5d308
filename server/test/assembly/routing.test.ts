/*
 * Checks when a feature's routes are loaded and how they are matched. Features made by answering()
 * name the paths they serve, so their routes() can wait for the first request below one of these,
 * or for someone to ask for the whole API document. The tests then bring in what can go wrong: two
 * claims to a route, a route outside the named paths, a load that throws. The last one starts the
 * program in a process of its own and lists the modules it loads.
 */
import assert from "node:assert/strict";
import { execFile } from "node:child_process";
import { join } from "node:path";
import { test } from "node:test";
import { promisify } from "node:util";
import { ok, route } from "@plenvaro/api";
import { createServer, defineFeature, FEATURES, type Feature } from "../../src/index.ts";
import { dataOf, startTestServer } from "../../src/testing/index.ts";

/** Answers `path` with its name, and notes in `loads` when its routes are asked for. */
function answering(name: string, path: string, paths: string[] | undefined, loads: string[] = []): Feature {
  const declaration = { method: "get", path, operationId: name, summary: name, tag: name, returns: "a name" } as const;
  return defineFeature({
    name,
    ...(paths && { paths }),
    async routes() {
      loads.push(name);
      return [route({ ...declaration, auth: "bearer" }, (context) => ok(context, name))];
    },
  });
}

test("routes are loaded once, at the first request in their area, and stand in order with the others there", async (t) => {
  const loads: string[] = [];
  const features = [
    answering("any-shelf", "/v1/shelves/:id", undefined),
    answering("top-shelf", "/v1/shelves/top", ["/v1/shelves/top"], loads),
    answering("all-shelves", "/v1/shelves", ["get /v1/shelves"], loads),
    answering("drawers", "/v1/drawers", ["/v1/drawers"], loads),
  ];
  const { owner } = await startTestServer(t, { features });
  assert.deepEqual(loads, []);
  // %73 is an s, so the first path is /v1/shelves/top in another spelling and has to load the same
  // area.
  const paths = ["/v1/%73helves/top", "/v1/shelves/7", "/v1/shelves"];
  // Sent together, so that the requests can meet while the routes are still loading; each name
  // must still appear in loads once.
  const answers = await Promise.all(paths.map((path) => dataOf(owner.get(path))));
  const near = ["top-shelf", "all-shelves"];
  // top-shelf answers its path although any-shelf, whose :id would match too, comes first in the
  // list. any-shelf was given no loads to write to, so it is missing there.
  assert.deepEqual([answers, loads], [["top-shelf", "any-shelf", "all-shelves"], near]);
  assert.equal((await owner.get("/openapi.json")).status, 200);
  assert.deepEqual(loads, [...near, "drawers"]);
});

test("a route that is claimed twice ends the start, whichever paths its features name", async () => {
  const first = answering("first", "/v1/shelves/top", ["/v1/shelves"]);
  for (const paths of [undefined, ["/v1/shelves"], ["/v1/shelves/top"], ["get /v1/shelves/top"]]) {
    const features = [...FEATURES, first, answering("second", "/v1/shelves/top", paths)];
    await assert.rejects(createServer({ features }), /claimed twice/);
  }
});

test("a route outside its feature's paths is reported, and only its area fails", async (t) => {
  const server = await startTestServer(t, { features: [answering("stray", "/v1/drawers", ["/v1/shelves"])] });
  // Sent without a credential: the area fails before a route could answer 401.
  assert.equal((await fetch(`${server.url}/v1/shelves`)).status, 500);
  assert.equal((await server.owner.get("/v1/me")).status, 200);
  assert.match(String(server.reports.splice(0)[0]?.error), /\/v1\/drawers lies below none of the paths/);
});

test("routes that couldn't be loaded are loaded by the next request", async (t) => {
  const shelves = answering("shelves", "/v1/shelves", ["/v1/shelves"]);
  let tries = 0;
  const flaky: Feature = {
    ...shelves,
    async routes(...given) {
      tries += 1;
      // Fails once and then hands on to the real routes, so the second request succeeds only if
      // the failed load wasn't kept.
      if (tries === 1) throw new Error("EMFILE");
      return shelves.routes?.(...given) ?? [];
    },
  };
  const server = await startTestServer(t, { features: [flaky] });
  assert.equal((await server.owner.get("/v1/shelves")).status, 500);
  assert.match(String(server.reports.splice(0)[0]?.error), /EMFILE/);
  assert.equal(await dataOf(server.owner.get("/v1/shelves")), "shelves");
});

test("the start loads no library but those it answers with, and no large collection for one function's sake", async () => {
  // The hook notes the URL of each module as it is loaded. With --eval, process.argv[1] is the
  // first argument after the script, here the path of serve.ts.
  const listing = `
    const loaded = [];
    require("node:module").registerHooks({ load: (url, context, next) => (loaded.push(url), next(url, context)) });
    import(process.argv[1]).then(() => console.log(loaded.join("\\n")));`;
  const program = join(import.meta.dirname, "../../src/program/serve.ts");
  const { stdout } = await promisify(execFile)(process.execPath, ["--eval", listing, program]);
  const libraries = new Set(stdout.match(/(?<=\/node_modules\/)(?:@[^/]+\/)?[^/]+/g));
  assert.deepEqual(libraries, new Set(["@hono/node-server", "hono"]));
  assert.deepEqual(stdout.match(/\/(?:server\/src\/[^/]+|contracts\/src\/text)\/index\.ts$/gm) ?? [], []);
});
