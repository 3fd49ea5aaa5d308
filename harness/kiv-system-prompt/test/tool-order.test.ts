/*
 * Checks `orderTools` and `validateToolOrder` on plain objects that have only a name, without the
 * service around them. One table pairs orders with the names expected, the other pairs failing
 * calls with their exact messages.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { orderTools, TOOL_ORDER_REST, validateToolOrder } from "../src/index.ts";

const tools = ["bash", "edit", "grep", "read"].map((name) => ({ name }));
const known = ["bash", "edit", "grep", "read", "hidden"];

test("tools stand in the configured order, the unlisted ones by name where the rest entry is", () => {
  // In `["read", rest, "bash"]` the rest entry stands for `edit` and `grep`, the tools listed
  // nowhere in the order, even though `bash` is listed only after it. `hidden` is known but
  // absent, so it leaves no gap.
  const cases: [order: string[] | undefined, expected: string[]][] = [
    [undefined, ["bash", "edit", "grep", "read"]],
    [[TOOL_ORDER_REST], ["bash", "edit", "grep", "read"]],
    [
      ["read", TOOL_ORDER_REST, "bash"],
      ["read", "edit", "grep", "bash"],
    ],
    [
      ["hidden", "grep", TOOL_ORDER_REST],
      ["grep", "bash", "edit", "read"],
    ],
  ];
  for (const [order, expected] of cases) {
    // The input is reversed, so a sorted result can't come from the order in which the tools were
    // passed.
    const ordered = orderTools(tools.toReversed(), order, known);
    assert.deepEqual(
      ordered.map(({ name }) => name),
      expected,
    );
  }
});

test("an order that can't be followed says what is wrong with it", () => {
  const order = (...names: string[]) => [...names, TOOL_ORDER_REST];
  // For b, a, a, b the message names `a`: the search stops at the first entry that has occurred
  // before, which is the second `a`, not the later second `b`.
  const cases: [action: () => unknown, message: string][] = [
    [() => validateToolOrder(order("b", "a", "a", "b")), 'toolOrder lists "a" more than once'],
    [() => validateToolOrder([...order(), TOOL_ORDER_REST]), 'toolOrder lists "<unlisted-tools>" more than once'],
    [
      () => validateToolOrder(["a"]),
      'toolOrder must contain the "<unlisted-tools>" rest entry (where unlisted tools are inserted)',
    ],
    [() => orderTools([], order("x"), ["b", "a"]), 'toolOrder lists unregistered tool "x"; known tools: a, b'],
    [() => orderTools([], order("x", "y"), []), 'toolOrder lists unregistered tools "x", "y"; known tools: (none)'],
    [
      () => orderTools([{ name: TOOL_ORDER_REST }], undefined, []),
      `tool provider returned reserved tool name "<unlisted-tools>" (reserved for toolOrder's rest entry)`,
    ],
  ];
  for (const [action, message] of cases) assert.throws(action, { message });
});
