/*
 * Checks that the static type inferred for a schema matches what the schema resolves to. The
 * compiler settles nearly all of it, since the sameType calls do nothing when they run, so the
 * file has to be type-checked and not merely executed. At run time only the building of the
 * schemas and the last assertion do any work.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { type Resolved, Schema } from "../src/index.ts";

/** Fails to compile unless both types are the same. */
function sameType<A, B>(
  _proof: (<T>() => T extends A ? 1 : 2) extends <T>() => T extends B ? 1 : 2 ? true : false,
): void {}

test("a config schema gives the type of what it resolves to", () => {
  const Config = Schema.object({
    name: Schema.string().default("x"),
    port: Schema.natural().required(),
    note: Schema.string(),
    mode: Schema.union(["on", "off", Schema.number()]).default("on"),
    tags: Schema.array(Schema.string().required()).default([]),
    limits: Schema.dict(Schema.number().default(1)).default({}),
    flags: Schema.bitset({ read: 1, write: 2 }).default(["read"]),
    size: Schema.number().default(3).volatile(),
    both: Schema.intersect([
      Schema.object({ a: Schema.string().required() }),
      Schema.object({ b: Schema.boolean().default(true) }),
    ]).required(),
    pair: Schema.tuple([Schema.string().required(), Schema.number().required()]).required(),
    url: Schema.transform(Schema.string(), (text) => new URL(text)).required(),
  }).default({});
  type Config = Resolved<typeof Config>;
  sameType<Config["name"], string>(true);
  sameType<Config["port"], number>(true);
  // With neither a default nor required(), the value may stay absent, so null and undefined remain
  // in the type.
  sameType<Config["note"], string | null | undefined>(true);
  sameType<Config["mode"], "on" | "off" | number>(true);
  sameType<Config["tags"], string[]>(true);
  sameType<Config["limits"], Record<string, number>>(true);
  sameType<Config["flags"], number>(true);
  sameType<ReturnType<Config["size"]["get"]>, number>(true);
  sameType<Config["both"]["b"], boolean>(true);
  sameType<Config["pair"], [string, number]>(true);
  sameType<Config["url"], URL>(true);
  type Written = NonNullable<(typeof Config)["~standard"]["types"]>["input"];
  sameType<Written["port"], number | null | undefined>(true);
  // What may be written is wider than what comes out: flags take a number or a list of names, yet
  // resolve to a number.
  sameType<Written["flags"], number | ("read" | "write")[] | null | undefined>(true);
  const annotated: Schema<{ name: string; deep?: { a: number } }> = Schema.object({
    name: Schema.string().default("x"),
    deep: Schema.object({ a: Schema.number().default(1) }).default({}),
  });
  // The absent deep takes its default {}, which is resolved in turn, so its a becomes 1.
  assert.deepEqual(annotated({}), { name: "x", deep: { a: 1 } });
});
