/*
 * Tests how an event aimed at a scope key finds its listeners, and how keys are put below each
 * other. A carrier made by `scopeTarget` goes first into `emit`, and its filter walks from the key
 * up through the parents to admit a listener.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { type Context, Context as Tree } from "@quorvane-ai/trellon";
import { bindScopeParent, carrierKeyOf, createScope, scopeChainOf, scopeTarget } from "../src/index.ts";

declare module "@quorvane-ai/trellon" {
  interface Events {
    "test/ping"(): void;
  }
}

test("an event aimed at an agent reaches its scope, the scopes above and everybody's listeners, but no sibling's", () => {
  const root = new Tree();
  const [preset, agent, sibling] = [{}, {}, {}];
  const heard: string[] = [];
  const listen = (name: string, ctx: Context, global = false): void => {
    ctx.on("test/ping", () => void heard.push(name), { global });
  };
  const ping = (key: object): string[] => {
    root.emit(scopeTarget(root, key), "test/ping");
    return heard.splice(0);
  };
  listen("unscoped", root);
  listen("preset", createScope(root, preset).ctx);
  listen("agent", createScope(root, agent, { parent: preset }).ctx);
  const siblingScope = createScope(root, sibling, { parent: preset }).ctx;
  listen("sibling", siblingScope);
  // Belongs to the sibling's scope too, but `global` exempts it from the carrier's filter.
  listen("global", siblingScope, true);

  assert.deepEqual(ping(agent), ["unscoped", "preset", "agent", "global"]);
  // Events go up and not down: the agent's scope isn't in the chain of its parent.
  assert.deepEqual(ping(preset), ["unscoped", "preset", "global"]);
});

test("a carrier keeps the filter of what it is based on, and its listeners find the key", () => {
  const root = new Tree();
  const agent = {};
  const ofAgent = createScope(root, agent).ctx;
  const refusesAgent = { [Tree.filter]: (listener: Context) => listener !== ofAgent };
  const keys: unknown[] = [];
  // A plain function, because an arrow function wouldn't get the carrier as its `this`.
  const note = function (this: unknown): void {
    keys.push(carrierKeyOf(this));
  };
  root.on("test/ping", note);
  ofAgent.on("test/ping", note);

  root.emit(scopeTarget(refusesAgent, agent), "test/ping");
  assert.deepEqual(keys, [agent]);
  assert.equal(carrierKeyOf(refusesAgent), undefined);
});

test("an agent moves to another preset with all that is below it, and never below itself", () => {
  const [first, second, agent, child] = [{}, {}, {}, {}];
  const binding = bindScopeParent(agent, first);
  bindScopeParent(child, agent);
  // The child's chain follows without a new binding, since parents are looked up at each walk.
  binding.rebind(second);
  const chain = scopeChainOf(child);
  assert.equal(chain.length, 3);
  // Compared by identity, since deep equality would hold for any of these empty objects.
  assert.ok([child, agent, second].every((key, place) => chain[place] === key));
  assert.throws(() => binding.rebind(child), { code: "SCOPE_CYCLE" });
  assert.deepEqual(scopeChainOf(undefined), []);
});
