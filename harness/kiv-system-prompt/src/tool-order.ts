import { HarnessError } from "@quorvane-ai/kiv-error";

/** Stands in a tool order for all tools that the order doesn't list. */
export const TOOL_ORDER_REST = "<unlisted-tools>";

interface Named {
  readonly name: string;
}

/** The order itself, if it is one. */
export function validateToolOrder<Order extends readonly string[] | null | undefined>(order: Order): Order {
  if (order == null) return order;
  const repeated = order.find((name, place) => order.indexOf(name) < place);
  if (repeated !== undefined) throw invalidOrder(`toolOrder lists "${repeated}" more than once`);
  if (!order.includes(TOOL_ORDER_REST)) {
    throw invalidOrder(
      `toolOrder must contain the "${TOOL_ORDER_REST}" rest entry (where unlisted tools are inserted)`,
    );
  }
  return order;
}

/** The tools in the given order, else by name. `knownNames` are those that an order may list, present or not. */
export function orderTools<Tool extends Named>(
  tools: readonly Tool[],
  order: readonly string[] | null | undefined,
  knownNames: Iterable<string>,
): Tool[] {
  if (tools.some(({ name }) => name === TOOL_ORDER_REST)) {
    const reserved = `tool provider returned reserved tool name "${TOOL_ORDER_REST}"`;
    throw new HarnessError(`${reserved} (reserved for toolOrder's rest entry)`, "RESERVED_TOOL_NAME");
  }
  const sorted = tools.toSorted((a, b) => compareText(a.name, b.name));
  if (order == null) return sorted;
  assertKnown(order, new Set(knownNames));
  return order.flatMap((listed) =>
    sorted.filter(({ name }) => (listed === TOOL_ORDER_REST ? !order.includes(name) : name === listed)),
  );
}

/** By character code: the same on every machine, whatever its language. */
export function compareText(a: string, b: string): number {
  if (a === b) return 0;
  return a < b ? -1 : 1;
}

function assertKnown(order: readonly string[], known: ReadonlySet<string>): void {
  const unknown = order.filter((name) => name !== TOOL_ORDER_REST && !known.has(name)).map((name) => `"${name}"`);
  if (unknown.length === 0) return;
  const names = [...known].sort(compareText).join(", ") || "(none)";
  const noun = unknown.length === 1 ? "tool" : "tools";
  throw invalidOrder(`toolOrder lists unregistered ${noun} ${unknown.join(", ")}; known tools: ${names}`);
}

function invalidOrder(message: string): HarnessError {
  return new HarnessError(message, "INVALID_TOOL_ORDER");
}
