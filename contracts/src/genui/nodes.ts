import { recordOf } from "../text/lenient.ts";
import { recordsInView } from "../text/reply-blocks.ts";
import { QUESTION_TYPES } from "./questions.ts";
import type { GenuiNode, GenuiSpec } from "./spec.ts";
import type { RawNode } from "./values.ts";

/** Every node, depth first. */
export function genuiNodes(spec: GenuiSpec): GenuiNode[] {
  return typedRecordsIn(recordOf(spec).items, Infinity) as unknown[] as GenuiNode[];
}

/** The records with a `type` down to `deepest` records deep. */
export function typedRecordsIn(root: unknown, deepest: number): RawNode[] {
  return recordsInView(root, deepest).filter(({ type }) => typeof type === "string");
}

/** Takes the quick buttons out of a form, so that a click on one isn't mistaken for submitting it. */
export function splitGenuiQuickButtons(spec: GenuiSpec): { form: GenuiSpec; buttons: GenuiNode[] } | undefined {
  const nodes = genuiNodes(spec);
  const buttons = nodes.filter(({ type }) => type === "button");
  const isForm = nodes.some(({ type }) => type === "submit") && nodes.some(({ type }) => QUESTION_TYPES.has(type));
  return isForm && buttons.length > 0 ? { form: withoutGenuiButtons(spec), buttons } : undefined;
}

/** A filtered spec without its buttons, and without the untitled containers that held nothing else. */
export function withoutGenuiButtons(spec: GenuiSpec): GenuiSpec {
  return { ...spec, items: withoutButtons(spec.items) };
}

function withoutButtons(nodes: GenuiNode[]): GenuiNode[] {
  return nodes.flatMap((node): GenuiNode[] => {
    switch (node.type) {
      case "button":
        return [];
      case "card":
      case "row":
      case "grid": {
        const items = withoutButtons(node.items);
        return items.length > 0 || node.title !== undefined || node.body !== undefined ? [{ ...node, items }] : [];
      }
      case "tabs":
        return [{ ...node, tabs: node.tabs.map((tab) => ({ ...tab, items: withoutButtons(tab.items) })) }];
      case "table":
        return [node.details ? { ...node, details: node.details.map((row) => row && withoutButtons(row)) } : node];
      default:
        return [node];
    }
  });
}
