/*
 * Applies random entry lists in quick succession and checks that the plugins of the last list, and
 * no others, run once the loader has settled. Each round keeps the expected configs next to the
 * list, and the plugins keep a record of what is running. The numbers come from a seeded
 * generator, and a failure names its seed.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate as turn } from "node:timers/promises";
import { Context } from "@quorvane-ai/trellon";
import { Group } from "@quorvane-ai/trellon-plugin-group";
import { type EntryRow, Loader } from "@quorvane-ai/trellon-plugin-loader";

type Random = (below: number) => number;

/** Four rows in nested groups, one of which provides the service, and the configs of those that are to run. */
function randomList(random: Random): { rows: EntryRow[]; wanted: string[] } {
  // The top level, then the members of g, h and i. The group rows hold these very arrays, so rows
  // pushed later still land in their groups.
  const lists: EntryRow[][] = [[], [], [], []];
  const [rows = [], first, second, inner] = lists;
  rows.push({ id: "g", name: "trellon:group", config: first }, { id: "h", name: "trellon:group", config: second });
  // One of the first three lists, never the fourth, which would put i inside itself.
  lists[random(3)]?.push({ id: "i", name: "trellon:group", config: inner });
  const provider = random(4);
  const wanted = ["a", "b", "c", "d"].flatMap((id, position) => {
    const config = `${id}${random(2)}`;
    // The chosen provider is never disabled, and the others that carry the provider plugin are, so
    // each list has exactly one active provider.
    const disabled = position !== provider && random(3) === 0;
    const name = position === provider || disabled ? "trellon:provider" : "trellon:probe";
    // Two times in three a row goes to its own list, such as c to h. Otherwise any of the four may
    // get it, so ids move between groups from round to round.
    lists[random(3) === 0 ? random(4) : position]?.push({ id, name, config, disabled });
    return disabled ? [] : [config];
  });
  return { rows, wanted };
}

async function play(random: Random, label: string): Promise<void> {
  const root = new Context();
  // A list that is replaced half-way may have two providers for a moment.
  root.logger = { ...root.logger, error: () => {} };
  await root.plugin(Loader);
  const { loader } = root;
  const running: string[] = [];
  const probe = async (_ctx: Context, config: string): Promise<() => unknown> => {
    // About half of the starts take an extra turn, so a newer list can arrive while plugins are
    // still starting.
    if (random(2) === 0) await turn();
    running.push(config);
    return () => running.splice(running.indexOf(config), 1);
  };
  loader.builtins.set("group", Group).set("probe", probe);
  loader.builtins.set("provider", (ctx: Context, config: string) => {
    ctx.provide("fuel", config);
    return probe(ctx, config);
  });
  root.inject(["fuel"], () => () => turn());

  let expected: string[] = [];
  for (let count = 0; count < 4; count += 1) {
    const { rows, wanted } = randomList(random);
    const applied = loader.tree.root.update(rows);
    expected = wanted;
    const patience = random(3);
    // 0 goes on at once, 1 waits for this update only, 2 waits until the whole loader has settled.
    if (patience > 0) await (patience === 1 ? applied : loader.await());
  }
  await loader.await();
  assert.deepEqual(running.toSorted(), expected, label);
  await root.fiber.dispose();
  assert.deepEqual(running, [], label);
}

test("however fast lists follow each other, the plugins of the last one run in the end", async () => {
  for (let seed = 1; seed <= 150; seed += 1) {
    let state = seed * 7919;
    const random: Random = (below) => {
      // Math.imul and >>> 0 keep the state a whole number below 2 ** 32, so the result lies from 0
      // to below - 1. A state of 2 ** 31 with below 3 gives floor(1.5), which is 1.
      state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
      return Math.floor((state / 2 ** 32) * below);
    };
    await play(random, `seed ${seed}`);
  }
});
