/*
 * Follows marks from `Remote` and `RemoteScope` through `markRemote` to the list that
 * `remoteMethodsOf` reads back from a service's class. Marks accumulate on a class, so each test
 * that records some declares its own subclass, and `Notes` itself must stay unmarked. The last
 * test only makes attempts that throw before anything is recorded.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { markRemote, Remote, RemoteScope, remoteMethodsOf } from "../src/index.ts";

class Notes {
  /**
   * The bodies can be empty: marking only requires that the prototype has a function of that name.
   */
  read(): void {}
  follow(): void {}
  rename(): void {}
}

const direct = { kind: "direct" };

test("marks are recorded in order, and a subclass adds to those of its base", () => {
  const owner = (): string[] => [];
  class Base extends Notes {
    static {
      // "read" is also the method's own name, so the recorded entry has no `exportName`.
      markRemote(Base, { read: Remote("read"), follow: Remote({ mode: "stream", resources: { note: owner } }) });
    }
  }
  class Derived extends Base {
    static {
      // `Derived` finds the descriptor of `Base` by inheritance and gets a new one of its own,
      // with the two earlier entries and this one.
      markRemote(Derived, { rename: RemoteScope("agent", "setTitle") });
    }
  }
  const inherited = [
    { method: "read", invocation: direct },
    { method: "follow", mode: "stream", resources: { note: owner }, invocation: direct },
  ];
  // Compared after `Derived` was marked, which shows that the list of `Base` still has two
  // entries.
  assert.deepEqual(remoteMethodsOf(new Base()), inherited);
  assert.deepEqual(remoteMethodsOf(new Derived()), [
    ...inherited,
    { method: "rename", exportName: "setTitle", invocation: { kind: "context", context: "agent" } },
  ]);
  assert.deepEqual(remoteMethodsOf(new Notes()), []);
});

test("a method has one mark: the same again is harmless, another one is refused", () => {
  class Marked extends Notes {}
  // Readers are compared by identity, so both marks need this one function; an equal-looking
  // second one would be a conflict.
  const reader = (): string[] => [];
  markRemote(Marked, { read: Remote({ name: "get", resources: { note: reader } }) });
  markRemote(Marked, { read: Remote({ name: "get", resources: { note: reader } }) });
  assert.equal(remoteMethodsOf(new Marked()).length, 1);

  const conflict = { message: 'rendix-protocol: Remote method "read" has conflicting invocation markers' };
  // Each differs from the recorded mark in one respect: the first has no readers, the second is a
  // stream, and `scoped` below runs in a context.
  const others = [Remote("get"), Remote({ name: "get", mode: "stream", resources: { note: reader } })];
  const scoped = RemoteScope("agent", { name: "get", resources: { note: reader } });
  for (const read of [...others, scoped]) assert.throws(() => markRemote(Marked, { read }), conflict);
});

test("marks that can't work are refused where they are written", () => {
  const remoteOptions = 'rendix-protocol: Remote options require name, mode: "stream", or resources';
  const scopeOptions = "rendix-protocol: RemoteScope options require name or resources";
  const noMethod = "rendix-protocol: Remote decorators require a public instance method with a string name";
  // Every attempt is wrapped in a function, because the error is thrown as soon as the mark is
  // made or applied. The casts get past the type checker to reach the checks at run time.
  const cases: [message: string | RegExp, mark: () => unknown][] = [
    [remoteOptions, () => Remote({})],
    [remoteOptions, () => Remote({ mode: "unary" as "stream" })],
    [remoteOptions, () => Remote({ name: "a", other: 1 } as object)],
    [scopeOptions, () => RemoteScope("agent", { mode: "stream" } as object)],
    ["rendix-protocol: Remote resources require at least one reader", () => Remote({ resources: {} })],
    [
      'rendix-protocol: Remote resource reader "note" must be a function',
      () => Remote({ resources: { note: "id" as never } }),
    ],
    [/Remote export name "a\/b"/, () => Remote("a/b")],
    [/Remote export name ""/, () => Remote({ name: "" })],
    [/Scope key ""/, () => RemoteScope("")],
    ["rendix-protocol: Remote decorator context is missing", () => Remote(5 as never)],
    [noMethod, () => markRemote(Notes, { missing: Remote() } as object)],
    [noMethod, () => markRemote(Notes, { [Symbol.iterator]: Remote() } as object)],
  ];
  for (const [message, mark] of cases) assert.throws(mark, { name: "TypeError", message });
});
