/*
 * Checks who may change the npm download source, and that the choice survives a restart and
 * reaches the environment handed to npm.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { downloadSource } from "../../src/setup/download-source/feature.ts";
import { startTestServer } from "../../src/testing/index.ts";

const PATH = "/v1/settings/npm-registry";

test("only the server's owner changes the download source, and a restart keeps it", async (t) => {
  const server = await startTestServer(t);
  const member = await server.addPerson();
  assert.equal((await member.put(PATH, { source: "npmmirror" })).status, 403);
  assert.equal((await server.owner.put(PATH, { source: "elsewhere" })).status, 400);
  // Both refused changes left the default in place, and a member may read it.
  assert.deepEqual((await member.get(PATH)).data, { source: "official", url: "https://registry.npmjs.org/" });
  assert.equal((await server.owner.put(PATH, { source: "npmmirror" })).status, 200);
  await server.restart();
  const url = "https://registry.npmmirror.com/";
  assert.deepEqual((await member.get(PATH)).data, { source: "npmmirror", url });
  // The setting has to arrive where npm reads it, and not only in the answer of the route.
  assert.equal((await server.inside.shared(downloadSource).npmEnv()).npm_config_registry, url);
});
