/*
 * Tests who owns a connection and how a requested one is found. The first test writes state files
 * for several brands into a temporary directory, lets the migration settle the claims that
 * overlap, and opens the result again to see that it stays. The second looks up connections in a
 * fixed list, with and without a brand.
 */
import assert from "node:assert/strict";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { openJsonFile } from "@plenvaro/core";
import { pickConnection, type RuntimeConnection } from "../src/adapter/pick-connection.ts";
import { OWNERS_FORM } from "../src/ownership/connection-owners.ts";
import { openConnectOwners } from "../src/ownership/migrate-owners.ts";

test("connections from before brands were kept apart are shared out once", (t) => {
  const dbDir = mkdtempSync(join(tmpdir(), "owners-"));
  t.after(() => rmSync(dbDir, { recursive: true }));
  const record = (brand: string, connections: object[]) => {
    // The startup brand keeps its state at the top of the directory, the others under `brands`.
    const directory = brand === "ws_first" ? dbDir : join(dbDir, "brands", brand);
    mkdirSync(directory, { recursive: true });
    writeFileSync(join(directory, "connect-state.json"), JSON.stringify({ connections }));
  };
  record("ws_first", [{ connection_id: "shared" }]);
  // `given` names its workspace, so it goes to `ws_d` although the file belongs to `ws_b`.
  record("ws_b", [
    { connection_id: "shared" },
    { connection_id: "lamps" },
    { connection_id: "given", workspace_id: "ws_d" },
  ]);
  // The number 7 isn't a usable id and must be passed over without stopping the migration, like
  // the stray file and the damaged JSON below.
  record("ws_c", [{ connection_id: "shared" }, { connection_id: "lamps" }, { connection_id: 7 }]);
  writeFileSync(join(dbDir, "brands", "notes.txt"), "");
  mkdirSync(join(dbDir, "brands", "ws_damaged"));
  writeFileSync(join(dbDir, "brands", "ws_damaged", "connect-state.json"), "{");

  const path = join(dbDir, "connect-owners.json");
  const open = (now: string) => {
    const file = openJsonFile(path, OWNERS_FORM, { report: assert.fail });
    const owners = openConnectOwners(file, { dbDir, startup: "ws_first", now });
    return { state: file.read(), owners };
  };
  const { state, owners } = open("2026-01-01T00:00:00.000Z");
  assert.deepEqual(
    ["shared", "lamps", "given"].map((id) => owners.ownerOf(id)),
    ["ws_first", "ws_b", "ws_d"],
  );
  // The first pair is about `lamps`, the other two about `shared`: a conflict is noted for each
  // brand that loses its claim.
  assert.deepEqual(
    state.conflicts.map(({ kept_by, moved_from }) => [kept_by, moved_from]),
    [
      ["ws_b", "ws_c"],
      ["ws_first", "ws_b"],
      ["ws_first", "ws_c"],
    ],
  );
  // A later time changes nothing, because the owners are read back from the file instead of being
  // shared out again.
  assert.deepEqual(open("2027-01-01T00:00:00.000Z").state, state);
});

test("a connection is found by its id, its name or its alias", () => {
  const connection = (id: string, service: string, connectionName: string, more = {}): RuntimeConnection => ({
    id,
    service,
    connectionName,
    ...more,
  });
  const list = [
    connection("1", "shop", "default--ws_x"),
    connection("2", "shop", "old"),
    connection("3", "mail", "old"),
  ];
  const pick = (requested?: string, branded = true) =>
    pickConnection(list, "shop", requested, branded, ({ id }) => (id === "2" ? "second" : undefined))?.id;
  // `old` gives 2 and not 3, as a name counts within the service, while the id `3` is found across
  // services. Without a request, the brand's own default is taken.
  assert.deepEqual([pick("default"), pick("old"), pick("second"), pick("3"), pick()], ["1", "2", "2", "3", "1"]);
  // Without a brand, `default--ws_x` doesn't answer to `default`.
  assert.deepEqual([pick("default", false), pick(undefined, false)], [undefined, undefined]);
});
