/*
 * Checks what may leave the process and in what form: which values pass as JSON, which remote
 * error a failure stands for, and which schema a result shows. The tests share no state; each
 * builds its own awkward input, such as a cycle, an object of another realm or a getter that
 * counts.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { runInNewContext } from "node:vm";
import { assertJsonValue, RemoteError, remoteErrorOf, ResultValue, visitJsonValue } from "../src/index.ts";

test("only lossless JSON of this process's own types crosses the boundary", () => {
  const shared = { a: [1] };
  const cyclic: Record<string, unknown> = {};
  // The walk skips what it has already visited and would let a cycle pass, so `isJsonValue`, which
  // runs first, has to refuse it.
  cyclic["self"] = [cyclic];
  const deep = JSON.parse("[".repeat(100_000) + "]".repeat(100_000)) as unknown;
  for (const value of [null, { a: shared, b: shared }, Object.create(null), deep]) assert.ok(visitJsonValue(value));
  // These look like plain records and lists but have another realm's prototypes. The last hides
  // one inside a list of this realm, so members must be checked too.
  const foreign = [runInNewContext("({})"), runInNewContext("[[]]"), [runInNewContext("({ a: 1 })")]];
  for (const value of [undefined, -0, { a: undefined }, new Date(), cyclic, ...foreign]) {
    assert.equal(visitJsonValue(value), false);
    assert.throws(() => assertJsonValue(value), TypeError);
  }
  assert.equal(visitJsonValue([shared], new Set([shared])), false);
});

test("a remote error is recognised by its mark, also from another copy of the package and as a cause", () => {
  const details = { sessionId: "s" };
  const error = new RemoteError("gateway/bad-request", "no such path", details, { cause: new Error("private") });
  const foreign = Object.assign(new Error("elsewhere"), { isKIVRemoteError: true, code: "gateway/internal" });
  assert.deepEqual([error.name, error.code, error.details], ["RemoteError", "gateway/bad-request", details]);
  assert.equal(remoteErrorOf(error), error);
  assert.equal(remoteErrorOf(new Error("while opening", { cause: foreign })), foreign);

  const circular = new Error("a");
  // Each error causes the other, so the search ends only because it remembers those it has seen.
  circular.cause = new Error("b", { cause: circular });
  for (const failure of [circular, undefined, "text"]) assert.equal(remoteErrorOf(failure), undefined);
});

test("a result's schema is made once, under the result's own description", () => {
  let reads = 0;
  const result = new ResultValue({
    mode: "strict",
    typeSymbol: "@quorvane-ai/kiv-agent#Agent",
    description: "The new agent.",
    // A getter, so that the test can tell when the schema is read: not in the constructor, and
    // once for all later uses.
    get jsonSchema() {
      reads += 1;
      return { type: "object", description: "An agent." };
    },
  });
  assert.equal(reads, 0);
  assert.deepEqual(result.jsonSchema, { type: "object", description: "The new agent." });
  assert.equal(result.jsonSchema, result.jsonSchema);
  assert.equal(reads, 1);
  assert.equal(new ResultValue({ mode: "src-json", typeSymbol: "x#Y" }).jsonSchema, undefined);
});
