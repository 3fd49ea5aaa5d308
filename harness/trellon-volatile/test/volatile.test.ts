/*
 * Checks copying, the holder built on it and the search for holders, mostly with inputs at the
 * edge of what counts as plain data.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { snapshot, volatileEntries, VolatileRef } from "../src/index.ts";

test("a snapshot is a frozen copy all the way down", () => {
  const shared = ["a"];
  const source = { first: shared, second: shared, nothing: null };
  const copy = snapshot(source);
  // Changes the source after the copy was made; the copy must still read ["a"].
  shared.push("b");
  assert.deepEqual(copy.first, ["a"]);
  assert.throws(() => copy.second.push("c"), TypeError);

  // `JSON.parse` makes "__proto__" an own key, which a copy by plain assignment would lose.
  const text = '{"__proto__":{"admin":true}}';
  assert.equal(JSON.stringify(snapshot(JSON.parse(text))), text);
});

test("a snapshot refuses what isn't plain data", () => {
  const cycle: Record<string, unknown> = {};
  // The way back leads through a list, so arrays must count as ancestors too.
  cycle["self"] = [cycle];
  const cases: [unknown, string][] = [
    [{ run: () => 1 }, "volatile config cannot contain functions"],
    [cycle, "volatile config cannot contain cycles"],
    [{ at: new Date() }, "volatile config objects must be plain objects or arrays"],
    [[new VolatileRef(1)], "volatile config objects must be plain objects or arrays"],
  ];
  for (const [value, message] of cases) assert.throws(() => snapshot(value), new TypeError(message));
});

test("a holder keeps its value when the new one is refused", () => {
  const limit = new VolatileRef<unknown>({ bytes: 1 });
  limit.set({ bytes: 2 });
  // The copy throws before anything is assigned, so { bytes: 2 } stays.
  assert.throws(() => limit.set(new Map()), TypeError);
  assert.deepEqual(limit.get(), { bytes: 2 });
});

test("holders are found with their paths, in key order, and never inside another holder or a class instance", () => {
  const [theme, port] = [new VolatileRef("dark"), new VolatileRef(80)];
  const config: Record<string, unknown> = {
    theme,
    servers: [{ port }, null],
    other: new Map([["x", new VolatileRef(1)]]),
    instance: new (class {
      hidden = new VolatileRef(2);
    })(),
  };
  // Unlike a snapshot, the search passes over a cycle silently, so this key adds no entry and no
  // error.
  config["self"] = config;
  assert.deepEqual(volatileEntries(config), [
    { path: ["theme"], ref: theme },
    { path: ["servers", "0", "port"], ref: port },
  ]);
  // A config that is itself a holder has no keys above it, hence the empty path.
  assert.deepEqual(volatileEntries(theme), [{ path: [], ref: theme }]);
});
