/*
 * Walks a model's view depth first and builds new nodes through one rule for each type. A parent's
 * rule gets its children through a callback that filters them one level deeper with the same walk
 * record, so the node limit and the tool numbers run over the whole view. A node that its rule
 * accepts may then get an action and a span; the type of any other goes into the dropped list.
 */
import { isJsonObject } from "@quorvane-ai/kiv-util-values/guards";
import { cutText } from "../text/cut-text.ts";
import { recordOf, recordsOf } from "../text/lenient.ts";
import { nodeText } from "../text/reply-blocks.ts";
import { normalizeGenuiAction } from "./actions.ts";
import { chartOf, tableOf } from "./figures.ts";
import { mediaOf } from "./media.ts";
import { typedRecordsIn } from "./nodes.ts";
import { choiceOf, inputOf } from "./questions.ts";
import {
  type Acting,
  type ButtonNode,
  type ContainerNode,
  GENUI_LIMITS,
  type GenuiNode,
  type GenuiSpec,
  MEDIA_TYPES,
  type TabsNode,
  type TextNode,
} from "./spec.ts";
import { definedOf, integerIn, jsonSafe, oneOf, present, type RawNode, shownText, shownTitle } from "./values.ts";

export interface FilteredSpec {
  spec: GenuiSpec | undefined;
  /** The types of the nodes that were left out. */
  dropped: string[];
}

/**
 * Made anew for each filterGenuiSpec call, since counters carried over would shrink the next view.
 */
interface Walk {
  nodes: number;
  toolActions: number;
  readonly dropped: string[];
  readonly isForm: boolean;
}

type ChildrenOf = (items: unknown) => GenuiNode[];
type FieldRule = (raw: RawNode, childrenOf: ChildrenOf) => GenuiNode | undefined;

const SUBMIT_SEARCH_DEPTH = 8;

/** The allow-list: each type with the rule that rebuilds its fields. */
const FIELD_RULES: ReadonlyMap<string, FieldRule> = new Map(
  Object.entries({
    text: textNodeOf,
    card: (raw, childrenOf) => containerOf("card", raw, childrenOf),
    row: (raw, childrenOf) => containerOf("row", raw, childrenOf),
    grid: (raw, childrenOf) => containerOf("grid", raw, childrenOf),
    tabs: tabsOf,
    input: (raw) => inputOf("input", raw),
    textarea: (raw) => inputOf("textarea", raw),
    "ws-secret": (raw) => inputOf("ws-secret", raw),
    select: (raw) => choiceOf("select", raw),
    radio: (raw) => choiceOf("radio", raw),
    checkbox: (raw) => choiceOf("checkbox", raw),
    submit: (raw) => ({ type: "submit", label: shownTitle(raw.label) ?? "提交" }),
    button: buttonOf,
    image: (raw) => mediaOf("image", raw),
    audio: (raw) => mediaOf("audio", raw),
    video: (raw) => mediaOf("video", raw),
    "ws-media": (raw) => mediaOf(oneOf(MEDIA_TYPES, raw.media) ?? "image", raw),
    table: tableOf,
    chart: chartOf,
  } satisfies Record<GenuiNode["type"], FieldRule>),
);

/**
 * Rebuilds what a model wrote as a view from the allow-list, within `GENUI_LIMITS`. Stored answers are filtered again
 * when they are read, so filtering the result changes nothing.
 */
export function filterGenuiSpec(raw: unknown): FilteredSpec {
  // Read ahead of the walk, because a question may stand before the submit button that makes the
  // view a form.
  const isForm = typedRecordsIn(raw, SUBMIT_SEARCH_DEPTH).some(({ type }) => type === "submit");
  const walk: Walk = { nodes: 0, toolActions: 0, dropped: [], isForm };
  // A lone node or a bare array is wrapped as items. The node test comes first, so a single card's
  // title stays on the card and doesn't become the view's.
  const root = typeof recordOf(raw).type === "string" ? { items: [raw] } : Array.isArray(raw) ? { items: raw } : raw;
  const { title, items: written } = recordOf(root);
  const items = filterNodes(written, 1, walk);
  const spec = items.length > 0 ? { ...present({ title: shownTitle(title) }), items } : undefined;
  return { spec, dropped: walk.dropped };
}

function filterNodes(items: unknown, depth: number, walk: Walk): GenuiNode[] {
  return definedOf(recordsOf(items).map((raw) => filterNode(raw, depth, walk)));
}

function filterNode(raw: RawNode, depth: number, walk: Walk): GenuiNode | undefined {
  const type = typeof raw.type === "string" ? raw.type : "?";
  // An unknown type, a node too deep and one past the node limit all end without a rule and are
  // reported alike.
  const rule = depth <= GENUI_LIMITS.depth && walk.nodes < GENUI_LIMITS.nodes ? FIELD_RULES.get(type) : undefined;
  // Counted before the rule runs, so a parent comes ahead of its children, and a node that its
  // rule rejects stays counted.
  if (rule) walk.nodes += 1;
  const node = rule?.(raw, (items) => filterNodes(items, depth + 1, walk));
  if (!node) {
    walk.dropped.push(cutText(type, GENUI_LIMITS.title));
    return undefined;
  }
  // Only now that the node stays may it take a number: a gap would be closed by the next filtering.
  const acting = mayAct(node, walk) && actingOf(raw, walk);
  // The acting part is spread after the node, so a button's numbered tool action replaces the
  // plain one from its rule. When it is false, it adds nothing.
  return { ...node, ...acting, ...present({ span: integerIn(raw.span, 1, GENUI_LIMITS.gridColumns) }) };
}

/** The questions of a form wait for its submit button. A secret field never acts: that would carry its value off. */
function mayAct(node: GenuiNode, { isForm }: Walk): boolean {
  if (node.type === "button" || node.type === "submit") return true;
  return "id" in node && node.type !== "ws-secret" && !isForm;
}

function actingOf(raw: RawNode, walk: Walk): Acting {
  const action = normalizeGenuiAction(raw.action);
  if (!action?.startsWith("tool:")) return present({ action });
  // Numbers follow the walk: "tool:send#7" on the second node with a tool action becomes
  // "tool:send#2".
  walk.toolActions += 1;
  const args = jsonSafe(raw.args);
  // Arguments that are no JSON object, or too long, are left out, but the action stays.
  const fits = isJsonObject(args) && JSON.stringify(args).length <= GENUI_LIMITS.toolArgs;
  return { action: `${action}#${walk.toolActions}`, ...(fits && { args }) };
}

/** A button that names no action says its label. One whose action is refused would only pretend to do something. */
function buttonOf(raw: RawNode): ButtonNode | undefined {
  const label = shownTitle(raw.label);
  // Only a missing or null action falls back to "say"; "open:../x" is refused, and the button goes
  // with it.
  const action = normalizeGenuiAction(raw.action ?? "say");
  return label !== undefined && action !== undefined ? { type: "button", label, action } : undefined;
}

function textNodeOf(raw: RawNode): TextNode | undefined {
  const body = shownText(nodeText(raw));
  return body === undefined ? undefined : { type: "text", ...present({ title: shownTitle(raw.title) }), body };
}

function containerOf(type: ContainerNode["type"], raw: RawNode, childrenOf: ChildrenOf): ContainerNode | undefined {
  const texts = present({ title: shownTitle(raw.title), body: shownText(nodeText(raw)) });
  const items = childrenOf(raw.items);
  // Tested after the children are filtered, so a card that loses them all survives only by its own
  // title or body.
  if (items.length === 0 && texts.title === undefined && texts.body === undefined) return undefined;
  const columns = type === "grid" ? integerIn(raw.columns, 1, GENUI_LIMITS.gridColumns) : undefined;
  return { type, ...texts, ...present({ columns }), items };
}

function tabsOf(raw: RawNode, childrenOf: ChildrenOf): TabsNode | undefined {
  // Tabs are numbered before empty ones go: if the second of three unnamed tabs is empty, "1" and
  // "3" remain.
  const tabs = recordsOf(raw.tabs)
    .slice(0, GENUI_LIMITS.tabs)
    .map((tab, index) => ({
      label: shownTitle(tab.label ?? tab.title) ?? `${index + 1}`,
      items: childrenOf(tab.items),
    }))
    .filter(({ items }) => items.length > 0);
  return tabs.length > 0 ? { type: "tabs", tabs } : undefined;
}
