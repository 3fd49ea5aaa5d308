/*
 * Tests the tables in which plugins leave contributions and the layers that keep those apart by
 * scope. `Tools` stands for a service that uses both: `add` inserts into the layer of the calling
 * context's scope, and the undo takes the entry back and drops a scope's layer once it is empty.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { Context, Service } from "@quorvane-ai/trellon";
import { AnonymousEntries, createScope, NamedEntries, ScopedLayers } from "../src/index.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    toolbox: Tools;
  }
}

class Tools extends Service {
  /**
   * `taken` is declared further down. The initializer runs when a `Tools` is made, and by then the
   * module has been evaluated.
   */
  readonly layers = new ScopedLayers(() => new NamedEntries<string>(taken));

  constructor(ctx: Context) {
    super(ctx, "toolbox");
  }

  add(value: string): () => Promise<void> {
    return this.layers.effect(this.ctx, (layer) => layer.insert("tool", value), { label: "toolbox.add()" });
  }
}

const taken = (name: string): Error => new Error(`"${name}" is taken`);

test("an undo takes back its own entry, once, whatever else is equal", () => {
  const entries = new AnonymousEntries<string>();
  const undo = entries.append("same");
  entries.append("other");
  entries.append("same");
  undo();
  undo();
  assert.deepEqual(entries.values(), ["other", "same"]);

  const named = new NamedEntries<number>(taken);
  const undoFirst = named.insert("tool", 1);
  assert.throws(() => named.insert("tool", 2), { message: '"tool" is taken' });
  undoFirst();
  named.insert("tool", 3);
  // The name now belongs to the entry with 3, and the used undo must leave it alone.
  undoFirst();
  assert.equal(named.get("tool"), 3);
});

test("contributions belong to the scope of the plugin that makes them, and leave no layer behind", async () => {
  const root = new Context();
  await root.plugin(Tools);
  const { layers } = root.toolbox;
  const [preset, agent] = [{}, {}];
  const scopes = { preset: createScope(root, preset), agent: createScope(root, agent, { parent: preset }) };
  // `chainLayers` leaves out the global layer, so "everybody's" is missing from what is visible
  // here.
  const visible = (): string[] => layers.chainLayers(agent).flatMap((layer) => layer.get("tool") ?? []);

  root.toolbox.add("everybody's");
  scopes.preset.ctx.get("toolbox")?.add("the preset's");
  const remove = scopes.agent.ctx.get("toolbox")?.add("the agent's");
  assert.deepEqual(visible(), ["the agent's", "the preset's"]);
  assert.equal(layers.global.get("tool"), "everybody's");
  assert.throws(() => scopes.preset.ctx.get("toolbox")?.add("a second one"), { message: '"tool" is taken' });

  await remove?.();
  assert.equal(layers.peek(agent), undefined);
  await scopes.preset.dispose();
  assert.deepEqual(visible(), []);
});

test("a contribution that fails leaves no layer behind", () => {
  const root = new Context();
  const layers = new ScopedLayers(() => new AnonymousEntries<string>());
  const agent = {};
  const fail = (): never => {
    throw new Error("no");
  };
  // The layer is made before `fail` runs, so the error path has to drop it again.
  assert.throws(() => layers.effect(createScope(root, agent).ctx, fail, { label: "fail" }), { message: "no" });
  assert.equal(layers.peek(agent), undefined);
});
