/*
 * Decides whether a payload can be shown by a component. The component's name leads to a shape,
 * and the shape to the fields that must be present; either step can end in a DeckError.
 */
import { DeckError } from "../deck-error.ts";

export type PayloadShape = "scalar" | "table" | "series" | "list";

/** The components that can show a block, each with the shape of payload that it takes. */
export const SHAPE_OF = {
  stat: "scalar",
  table: "table",
  funnel: "table",
  line_chart: "series",
  timeline: "list",
} as const satisfies Record<string, PayloadShape>;

export type Component = keyof typeof SHAPE_OF;

const FIELDS_OF: Record<PayloadShape, readonly string[]> = {
  scalar: ["value", "previous", "spark"],
  table: ["columns", "rows"],
  series: ["x", "series"],
  list: ["rows"],
};

function isComponent(name: string): name is Component {
  // Own keys only, or an inherited name such as "toString" would pass for a component.
  return Object.hasOwn(SHAPE_OF, name);
}

export function validatePayload(component: string, payload: unknown): void {
  if (!isComponent(component)) {
    throw new DeckError("UNKNOWN_COMPONENT", `组件不在注册表里：${component}`, { component });
  }
  const shape = SHAPE_OF[component];
  // Only the presence of the fields is checked, not their values: `{ rows: null }` passes as a
  // list.
  if (typeof payload === "object" && payload !== null && FIELDS_OF[shape].every((field) => field in payload)) return;
  throw new DeckError("PAYLOAD_INVALID", `payload 不满足 ${component} 的 payload_schema`, { component, shape });
}
