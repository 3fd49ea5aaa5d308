/*
 * Tests the catalog with made-up formats v2 to v4, whose codecs pass rows on as events and whose
 * migrations leave a trace in the event type. The tests read headers of various versions, restore
 * an old log, and check when relationships are examined and when a catalog can't be built.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  createSessionFormatCatalog,
  defineSessionFormatMigration,
  type RestoredSessionArtifact,
  type SessionFormatCodec,
  type SessionFormatHeader,
  snapshotSessionFormatHeader,
  type StoredEvent,
} from "@quorvane-ai/kiv-session-format";

const header = (version: number) => ({ version, id: "s", createdAt: 5, isSeeded: false, delegationDepth: 0 });

function codec(version: number): SessionFormatCodec {
  return {
    version,
    decodeHeader: (value) => snapshotSessionFormatHeader(value),
    createDecoder: (value) => ({
      header: snapshotSessionFormatHeader(value),
      // A row already is an event here, so what a test reads back differs from its input only by
      // what the migrations did.
      decodeRow: (row, output) => output.emitEvent(row as StoredEvent),
      finish: () => 0,
    }),
  };
}

/** Each migration writes its name into the type of every event. */
const migration = (fromVersion: number) =>
  defineSessionFormatMigration({
    name: `v${fromVersion}`,
    fromVersion,
    toVersion: fromVersion + 1,
    createStage: () => ({
      // Starting from type "a", the migration from v2 gives "a>2" and the one from v3 gives
      // "a>2>3", so the type shows both which migrations ran and in what order.
      transformEvent: (event, output) => output.emitEvent({ ...event, type: `${event.type}>${fromVersion}` }),
      transformRun: (run, output) => output.emitRun(run),
      finish: () => 0,
    }),
  });

/**
 * The migrations are listed newest first on purpose of the test data: the restore below still has
 * to run v2 before v3.
 */
function catalog(assertRelationships: (artifact: RestoredSessionArtifact<SessionFormatHeader>) => void = () => {}) {
  return createSessionFormatCatalog({
    current: codec(4),
    historical: [codec(2), codec(3)],
    migrations: [migration(3), migration(2)],
    assertRelationships,
  });
}

test("headers are told apart by what can be done with their logs", () => {
  // Version 1 is older than the current 4 but has no codec, hence unsupported; 5 lies above the
  // current version, hence newer. A wrong id or a version given as a string makes even a v4 header
  // malformed.
  const cases: [unknown, string][] = [
    [header(4), "current"],
    [header(2), "migration-required"],
    [header(1), "unsupported"],
    [header(5), "newer"],
    [{ ...header(4), id: 7 }, "malformed"],
    [{ ...header(4), version: "4" }, "malformed"],
    ["not a header", "malformed"],
  ];
  for (const [value, status] of cases) assert.equal(catalog().readHeader(value).status, status, JSON.stringify(value));
  const old = catalog().readHeader(header(2));
  // The reading of an old header already shows the version that the log will have after migration.
  // The status is compared first because it narrows the type to the variant with this header.
  assert.equal(old.status === "migration-required" && old.header.version, 4);
});

test("an old log goes through every migration up to the current version", () => {
  const restore = catalog().createRestore(header(2));
  restore.decodeRow({ type: "a", seq: 0, time: 0, data: {} });
  const { header: restored, events } = restore.finish();
  assert.equal(restored.version, 4);
  assert.deepEqual(events, [{ type: "a>2>3", seq: 0, time: 0, data: {} }]);
});

test("the relationships of a current log are checked unless it is known to be sound, those of a migrated one always", () => {
  const strict = catalog(() => {
    throw new Error("they don't fit");
  });
  // Both settings must fail alike, as a migrated log is checked under either of them.
  for (const validation of ["full", "transformed"] as const) {
    // The relationships are checked after the last migration, so the failure is reported as a
    // refusal by v3, even though the log was stored as v2.
    assert.throws(() => strict.createRestore(header(2), { validation }).finish(), {
      name: "SessionFormatUnsupportedMigrationError",
      message: "v3 refuses this format v3 Session: they don't fit",
    });
  }
  // No migration took part, so the error comes through as it was thrown. Without options the check
  // runs; with "transformed", in the next line, it is skipped for a log in the current version.
  assert.throws(() => strict.createRestore(header(4)).finish(), /^Error: they don't fit$/);
  assert.equal(strict.createRestore(header(4), { validation: "transformed" }).finish().events.length, 0);
});

test("a catalog without a way from an old version to the current one isn't built", () => {
  // There are codecs for v2 and v4 and a step from 3 to 4, but none from 2 to 3. The catalog must
  // fail when it is built, not when the first v2 log turns up.
  const parts = {
    current: codec(4),
    historical: [codec(2)],
    migrations: [migration(3)],
    assertRelationships: () => {},
  };
  assert.throws(() => createSessionFormatCatalog(parts), /no migration leads from format v2 to v3/);
});
