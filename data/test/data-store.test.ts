/*
 * Runs the same tests over SqlDataStore twice, on an in-memory SQLite database and on a PostgreSQL
 * server started for the run. Four records are stored once per database, and the tests that follow
 * share them and depend on their order: the table of read cases expects exact lists, so it stands
 * before the tests that update, add or erase records. Actors are put together from grants, and
 * what each of them gets back is compared with what those grants cover. The last test goes past
 * the store and searches PostgreSQL's own files for the bytes of a destroyed key.
 */
import assert from "node:assert/strict";
import { globSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { after, before, describe, test } from "node:test";
import { systemClock, type SqlDriver } from "@plenvaro/core";
import { openDriver } from "@plenvaro/core/sql";
import { startTestPostgres, type TestPostgres } from "@plenvaro/core/test-postgres";
import {
  ERASED,
  SqlDataStore,
  subjectOf,
  type Actor,
  type CollectionDefinition,
  type Grant,
  type RangeRef,
} from "../src/index.ts";

/**
 * One field per level, so that a budget in a result shows that a restricted grant applied, while
 * its absence shows that only lower ones did. Only the email is personal, and the erasure test
 * depends on that.
 */
const CONTACTS: CollectionDefinition = {
  name: "contacts",
  domain: "crm",
  fields: {
    company: { sensitivity: "public" },
    email: { sensitivity: "internal", personal: true },
    budget: { sensitivity: "restricted" },
  },
};

const DE: RangeRef = { kind: "market", id: "de" };
const FR: RangeRef = { kind: "market", id: "fr" };

function grant(
  range: Grant["range"],
  max_sensitivity: Grant["max_sensitivity"],
  ops = ["read"],
  domain = "crm",
): Grant {
  return { domain, ops, range, max_sensitivity };
}

/**
 * Unless told otherwise the actor is anna in w1, who owns the record "annas". An "own" grant
 * without a person therefore reaches that record and not "bens".
 */
function actor(grants: Grant[], ranges: RangeRef[] = [], person_id = "anna", workspace_id = "w1"): Actor {
  return { assignment_id: `as_${person_id}`, person_id, workspace_id, ranges, grants };
}

const everything = actor([grant("workspace", "restricted", ["read", "write"])]);

let server: TestPostgres;
before(async () => (server = await startTestPostgres()));
after(() => server.stop());

// The URLs are functions because this loop runs while the tests are being declared, before the
// hook has assigned `server`. Reading `server.url` here directly would fail.
for (const [name, urlOf] of [
  ["SQLite", () => ":memory:"],
  ["PostgreSQL", () => server.url],
] as const) {
  describe(`on ${name}`, () => {
    let driver: SqlDriver;
    let store: SqlDataStore;

    before(async () => {
      driver = await openDriver({ url: urlOf() });
      store = await SqlDataStore.open({ driver, clock: systemClock, env: {}, collections: [CONTACTS] });
      const fields = { company: "Hofer", budget: 900 };
      await store.create("contacts", { id: "annas", owners: ["anna"], scope: [DE], ...fields }, everything);
      await store.create("contacts", { id: "bens", owners: ["ben", "carl"], scope: [FR, DE], ...fields }, everything);
      // With a sensitivity of its own, this record is hidden as a whole from grants below
      // confidential, whereas the level of a field hides just that field.
      const secret = { owners: ["ben"], scope: [FR], sensitivity: "confidential" } as const;
      await store.create("contacts", { id: "secret", ...secret, ...fields }, everything);
      // The same grants in another workspace. No reader below may see this record, however wide
      // the grants are.
      await store.create("contacts", { id: "elsewhere", ...fields }, { ...everything, workspace_id: "w2" });
    });
    after(() => driver.close());

    // `sees` lists the records a reader gets, `budgets` those that arrive with their restricted
    // field. Left out, `budgets` means that no budget may show. For anna with workspace/internal
    // and own/restricted, "annas" comes with its 900, "bens" comes without it, and "secret" stays
    // away, being confidential and not hers. The brand case works because the range's id equals
    // the workspace's id.
    const cases: { name: string; reader: Actor; sees: string[]; budgets?: string[] }[] = [
      {
        name: "everything of the workspace",
        reader: everything,
        sees: ["annas", "bens", "secret"],
        budgets: ["annas", "bens", "secret"],
      },
      {
        name: "what isn't above the grant's level",
        reader: actor([grant("workspace", "internal")]),
        sees: ["annas", "bens"],
      },
      { name: "one's own", reader: actor([grant("own", "restricted")], [], "carl"), sees: ["bens"], budgets: ["bens"] },
      {
        name: "fields as far as the grants that cover the record go",
        reader: actor([grant("workspace", "internal"), grant("own", "restricted")]),
        sees: ["annas", "bens"],
        budgets: ["annas"],
      },
      { name: "nothing assigned without ranges", reader: actor([grant("assigned", "restricted")]), sees: [] },
      {
        name: "the assigned range",
        reader: actor([grant("assigned", "confidential")], [FR]),
        sees: ["bens", "secret"],
      },
      {
        name: "no other range of the kind",
        reader: actor([grant("assigned", "internal")], [{ kind: "market", id: "it" }]),
        sees: [],
      },
      {
        name: "every range with the brand",
        reader: actor([grant("assigned", "internal")], [{ kind: "brand", id: "w1" }]),
        sees: ["annas", "bens"],
      },
      {
        name: "nothing with the right to write alone",
        reader: actor([grant("workspace", "restricted", ["write"])]),
        sees: [],
      },
      {
        name: "nothing of another domain",
        reader: actor([grant("workspace", "restricted", ["read"], "ads")]),
        sees: [],
      },
    ];
    for (const { name: what, reader, sees, budgets = [] } of cases) {
      test(`an actor sees ${what}`, async () => {
        const listed = await store.list("contacts", reader);
        assert.deepEqual(
          listed.map(({ id }) => id),
          sees,
        );
        assert.deepEqual(
          listed.filter(({ budget }) => budget === 900).map(({ id }) => id),
          budgets,
        );
        // Reading by id must agree with the list, field by field. A record that is hidden, in
        // another workspace or nonexistent gives undefined alike, so the answer doesn't reveal
        // which ids exist.
        for (const id of ["annas", "bens", "secret", "elsewhere", "nowhere"]) {
          assert.deepEqual(
            await store.get("contacts", id, reader),
            listed.find((record) => record.id === id),
          );
        }
      });
    }

    test("a record comes back as it was stored, the envelope first", async () => {
      const source = { ref: "mail:1" };
      const { version, created_at } = await store.create(
        "contacts",
        { id: "whole", scope: [{ ...DE, name: "x" }], source, email: "a@b.c" },
        everything,
      );
      const record = await store.get("contacts", "whole", everything);
      // What the store fills in or trims: the owner defaults to the creating actor, the
      // sensitivity to internal, and the extra `name` of the range is dropped.
      const envelope = {
        id: "whole",
        schema_version: 1,
        workspace_id: "w1",
        owners: ["anna"],
        scope: [DE],
        sensitivity: "internal",
      };
      // Compared as text because deepEqual ignores the order of keys, and that order is part of
      // what is tested.
      assert.equal(
        JSON.stringify(record),
        JSON.stringify({ ...envelope, source, created_at, updated_at: created_at, version, email: "a@b.c" }),
      );
      assert.deepEqual(
        (await store.list("contacts", everything, { after: "secret", limit: 1 })).map(({ id }) => id),
        ["whole"],
      );
      // Reading rights don't suffice to delete. The refusal is a plain false, not an error, and
      // the record is still there for the next line to delete.
      assert.equal(await store.delete("contacts", "whole", actor([grant("workspace", "restricted")])), false);
      assert.equal(await store.delete("contacts", "whole", everything), true);
      assert.equal(await store.get("contacts", "whole", everything), undefined);
    });

    test("a writer changes what the grants reach, and can't reach further by it", async () => {
      const writer = actor([
        grant("workspace", "internal", ["read", "write"]),
        grant("own", "restricted", ["read", "write"]),
      ]);
      const { version } = await store.update("contacts", "bens", { company: "Spar" }, writer);
      assert.equal((await store.get("contacts", "bens", everything))?.company, "Spar");
      // The writer can't see the budget of "bens", so the update has to keep the stored value
      // rather than write back the partial record that the writer gets.
      assert.equal((await store.get("contacts", "bens", everything))?.budget, 900);
      // Anna doesn't own "bens", so only her internal grant covers it. Naming herself owner would
      // bring the restricted grant into play and open the budget, hence "forbidden", even when
      // both changes come in one call. Records she can't see answer "not_found", not "forbidden".
      // "constructor" is there because every plain object inherits that name: a lookup that
      // doesn't check for own fields would take it for a declared one.
      const refusals: [id: string, changes: Record<string, unknown>, code: string][] = [
        ["bens", { budget: 1 }, "forbidden"],
        ["bens", { owners: ["anna"] }, "forbidden"],
        ["bens", { scope: null }, "forbidden"],
        ["bens", { owners: ["anna"], budget: 1 }, "forbidden"],
        ["secret", { company: "x" }, "not_found"],
        ["elsewhere", { company: "x" }, "not_found"],
        ["bens", { company: "x", version: "an older one" }, "conflict"],
        ["bens", { phone: "x" }, "invalid_input"],
        ["bens", { constructor: "x" }, "invalid_input"],
        ["bens", { company: { __enc: "forged" } }, "invalid_input"],
        ["annas", { sensitivity: "top secret" }, "invalid_input"],
      ];
      for (const [id, changes, code] of refusals) {
        await assert.rejects(store.update("contacts", id, changes, writer), { code }, JSON.stringify(changes));
      }
      // The version from the successful update still stands, so none of the refused changes was
      // written even in part.
      assert.equal((await store.get("contacts", "bens", everything))?.version, version);
      // On her own record the restricted grant allows both changes. A version that is present but
      // undefined counts as not given and causes no conflict.
      await store.update("contacts", "annas", { budget: 901, sensitivity: "confidential", version: undefined }, writer);
      // The id is taken in w2, which this actor can't see. Ids are unique across workspaces, so
      // creating it in w1 fails too.
      await assert.rejects(store.create("contacts", { id: "elsewhere" }, everything), { code: "conflict" });
      await assert.rejects(
        store.create("contacts", { owners: ["ben"] }, actor([grant("own", "internal", ["write"])])),
        { code: "forbidden" },
      );
    });

    test("a subject's data is erased with its key, also in a restored backup", async () => {
      await store.create("contacts", { id: "eve", company: "Spar", email: "eve@spar.example" }, everything);
      const { body } = (await driver.prepare("SELECT body FROM contacts WHERE id = 'eve'").get()) ?? {};
      // Looks at the stored row itself, since a read through the store would return the email
      // decrypted.
      assert.doesNotMatch(String(body), /eve@spar/);
      const subject = subjectOf("contacts", "eve");
      const letter = await store.keyring.seal(subject, Buffer.from("Dear Eve"));
      assert.equal((await store.keyring.open(subject, letter))?.toString(), "Dear Eve");
      assert.equal(await store.keyring.open(subjectOf("contacts", "bens"), letter), undefined);

      // Destroying the key leaves the row in place: the company is still readable and the email
      // reads as ERASED. A second destroy returns undefined, and a new email is refused instead of
      // being sealed under a fresh key.
      const shredded_at = await store.keyring.destroy(subject);
      const record = await store.get("contacts", "eve", everything);
      assert.deepEqual([record?.company, record?.email], ["Spar", ERASED]);
      assert.equal(await store.keyring.open(subject, letter), undefined);
      assert.equal(await store.keyring.destroy(subject), undefined);
      await assert.rejects(store.update("contacts", "eve", { email: "again" }, everything), { code: "conflict" });

      const tombstones = await store.listTombstones();
      assert.deepEqual(
        tombstones.map(({ payload }) => payload),
        [{ key_id: subject, destroyed_at: shredded_at }],
      );
      // The key is already gone here, so replaying changes nothing and counts as skipped.
      assert.deepEqual(await store.replayTombstones(tombstones), { applied: 0, skipped: 1 });
      const restored = await SqlDataStore.open({
        driver: await openDriver({ url: ":memory:" }),
        clock: systemClock,
        env: {},
      });
      // Stands for a backup taken before the erasure, in which the subject still has a key.
      // Replaying removes that key and keeps the original time of destruction, so both stores end
      // with equal tombstones.
      await restored.keyring.findOrCreate(subject);
      assert.deepEqual(await restored.replayTombstones(tombstones), { applied: 1, skipped: 0 });
      assert.equal(await restored.keyring.find(subject), undefined);
      assert.deepEqual(await restored.listTombstones(), tombstones);
    });
  });
}

test("nothing is left of a destroyed key in PostgreSQL's tables", async () => {
  const driver = await openDriver({ url: server.url, schema: "traces" });
  const { keyring } = await SqlDataStore.open({ driver, clock: systemClock, env: {} });
  const key = await keyring.findOrCreate("contacts:1");
  const tablesWithKey = async (): Promise<string[]> => {
    // PostgreSQL keeps changed pages in memory for a while. The checkpoint writes them to the data
    // files, without which the search could read outdated contents.
    await driver.exec("CHECKPOINT");
    const files = globSync("base/*/*", { cwd: server.directory });
    return files.filter((file) => readFileSync(join(server.directory, file)).includes(key));
  };
  // Shows that the search finds a key that exists. Otherwise the empty result after the destroy
  // would prove nothing.
  assert.notDeepEqual(await tablesWithKey(), []);
  await keyring.destroy("contacts:1");
  assert.deepEqual(await tablesWithKey(), []);
  await driver.close();
});
