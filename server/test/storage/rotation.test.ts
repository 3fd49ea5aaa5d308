/*
 * Replaces the key that a server's stores and secrets are sealed with, and checks that everything
 * can still be read. The tests fill brands first, rotate over HTTP, and then run the check that
 * fill returned, in the running server, after restarts, or both. Some servers make their own key
 * and keep it in keys.json. Others get it from the environment, and then a restart after a
 * finished rotation must pass the new one. The last two tests break the rotation off, by an error
 * and by kills, and expect the old key to work.
 */
import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { Store } from "@plenvaro/core";
import {
  dataOf,
  sample,
  SAMPLE_MODULE,
  startChildServer,
  startTestServer,
  type Person,
  type TestServer,
} from "../../src/testing/index.ts";

/**
 * Two hex characters, 32 times over, make 64. The keys differ visibly, so keys.json can be
 * searched for the new one.
 */
const [OLD_KEY, NEW_KEY] = ["a1".repeat(32), "b2".repeat(32)];

/** A card in the shared store, and a matter in each brand's own. Gives the check that they can be read. */
async function fill(people: Person[]): Promise<() => Promise<void>> {
  // Each path is kept with the person who made it, because a matter is read in that person's own
  // brand.
  const paths: [Person, string][] = [];
  for (const person of people) {
    const card = await dataOf(person.post<{ id: string }>("/v1/sample/drafts"));
    const { matter } = await dataOf(person.post<{ matter: { id: string } }>("/v1/matters", { title: "A matter" }));
    paths.push([person, `/v1/approvals/${card.id}`], [person, `/v1/matters/${matter.id}`]);
  }
  return async () => {
    for (const [person, path] of paths) assert.equal((await person.get(path)).status, 200, path);
  };
}

/**
 * Gives the bare answer, so that a test can look at a refusal or a status as well as at the data.
 */
function rotate({ owner }: TestServer, new_key = NEW_KEY) {
  return owner.post<{ rotated: number }>("/v1/secrets/rotate", { new_key });
}

test("a rotation reseals a brand that isn't open, and replaces the key that the server made", async (t) => {
  const server = await startTestServer(t, { features: [sample] });
  const other = await server.addBrand();
  const assertReadable = await fill([server.owner, other]);
  server.inside.secrets.put("mailbox", { password: "p" });
  await server.restart();
  // Closes the brand, so that the rotation has to open its store by itself.
  await server.inside.brands.dispose(other.workspace_id);

  assert.equal((await rotate(server, "too short")).error?.code, "key_invalid");
  // Counts the one secret put above, not the stores of the two brands.
  assert.equal((await dataOf(rotate(server))).rotated, 1);
  // These are written after the rotation but before the restart, so they show which key the
  // running server goes on writing with.
  const assertLaterReadable = await fill([server.owner]);
  await server.restart();
  await assertReadable();
  await assertLaterReadable();
  assert.deepEqual(server.inside.secrets.get("mailbox"), { password: "p" });
  assert.deepEqual(server.reports, []);
  assert.match(readFileSync(join(server.dataDir, "keys.json"), "utf8"), new RegExp(NEW_KEY));
  assert.deepEqual((await server.waitForEvent("secrets.key_rotated")).payload, { rotated: 1 });
  // From now on the old key leads to nothing.
  assert.equal("bridge" in JSON.parse(readFileSync(join(server.dataDir, "key-rotation.json"), "utf8")), false);
});

test("the running server opens a brand under the new key", async (t) => {
  const server = await startTestServer(t, { features: [sample], env: { PLENVARO_SECRETS_KEY: OLD_KEY } });
  const other = await server.addBrand();
  const assertReadable = await fill([other]);
  // The brand is closed during the rotation. The next request for it makes the same process open
  // it again, which works only if that process has taken up the new key.
  await server.inside.brands.dispose(other.workspace_id);
  await dataOf(rotate(server));
  await assertReadable();
  await server.restart({ PLENVARO_SECRETS_KEY: NEW_KEY });
  await assertReadable();
  // A key that comes from the environment must not be written to disk.
  assert.doesNotMatch(readFileSync(join(server.dataDir, "keys.json"), "utf8"), new RegExp(NEW_KEY));
});

test("a rotation that fails leaves everything under the old key", async (t) => {
  const server = await startTestServer(t, { features: [sample], env: { PLENVARO_SECRETS_KEY: OLD_KEY } });
  const assertReadable = await fill([server.owner, await server.addBrand()]);
  server.inside.secrets.put("mailbox", { password: "p" });
  // Calls are counted from zero, so the seventh one fails. Six have gone through to the real
  // method by then, and their work has to be taken back.
  t.mock.method(Store.prototype, "rekey").mock.mockImplementationOnce(() => assert.fail("The disk is full."), 6);
  assert.equal((await rotate(server)).status, 500);
  await assertReadable();
  // No new key is passed, so the server starts with the old one.
  await server.restart();
  await assertReadable();
  assert.deepEqual(server.inside.secrets.get("mailbox"), { password: "p" });
});

test("after a kill at any step before the answer, the old key opens everything", async (t) => {
  const features = [SAMPLE_MODULE, import.meta.resolve("./fixtures/rotation-probe.ts")];
  const server = await startChildServer(t, { features, env: { PLENVARO_SECRETS_KEY: OLD_KEY } });
  const assertReadable = await fill([server.owner, await server.addBrand()]);
  await dataOf(server.stranger.post("/probe/secret"));
  const assertAllOpens = async (): Promise<void> => {
    await assertReadable();
    assert.deepEqual(await dataOf(server.stranger.get("/probe/secret")), { token: "t0" });
    assert.doesNotMatch(server.process.output(), /another key/);
  };

  // First the latest kill, just before the answer goes out. The caller never heard of a success,
  // so the old key must still count.
  await server.restart({ DIE_AT: "answer" });
  await assert.rejects(rotate(server));
  // The start that takes it back is killed too.
  await assert.rejects(server.restart({ DIE_AT: "3" }));
  await server.restart({ DIE_AT: "" });
  // Taking a rotation back reseals fewer stores than that had reached, so each of these starts survives.
  for (let step = 1; ; step += 1) {
    await server.restart({ DIE_AT: String(step) });
    await assertAllOpens();
    const answer = await rotate(server).catch(() => undefined);
    if (answer) break;
  }
  // That last rotation was answered, so from here on the new key is the right one.
  await server.restart({ DIE_AT: "", PLENVARO_SECRETS_KEY: NEW_KEY });
  await assertAllOpens();
});
