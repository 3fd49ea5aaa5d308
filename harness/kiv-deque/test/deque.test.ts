import assert from "node:assert/strict";
import { test } from "node:test";
import { Deque } from "../src/index.ts";

test("values leave in the order they came while the ring wraps, grows and shrinks", () => {
  const queue = new Deque<number>();
  const model: number[] = [];
  let next = 0;
  // Each step pushes and then pops; the sizes reach 205 and fall to zero, with the front at shifting slots.
  for (const [pushed, popped] of [
    [10, 7],
    [17, 3],
    [200, 12],
    [0, 190],
    [5, 20],
    [17, 17],
    [0, 1],
  ] as const) {
    for (let i = 0; i < pushed; i++) {
      queue.pushBack(next);
      model.push(next++);
    }
    for (let i = 0; i < popped; i++) assert.equal(queue.popFront(), model.shift());
    assert.equal(queue.size, model.length);
  }
  assert.equal(queue.size, 0);
});
