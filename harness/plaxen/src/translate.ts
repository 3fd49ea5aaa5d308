import { isPlainRecord } from "@quorvane-ai/trellon-volatile";
import { lazyTarget } from "./lazy.ts";
import type { Annotations, SchemaNode } from "./node-types.ts";
import { memberOf } from "./plain-values.ts";

/**
 * Translations for one node and what lies below it, by locale. Those of one locale are a text for the node alone, or a
 * record: `$description` (or `$desc`) is for the node, `$key` for the keys of a dict, `$inner` for its children, and
 * every other member for the field of that name.
 */
type Messages = Record<string, unknown>;

/** A copy of the schema whose descriptions carry the translations. */
export function translate(root: SchemaNode, rootMessages: Messages): SchemaNode {
  // A recursive schema comes back to the same node with the same messages.
  const copies = new Map<string, SchemaNode>();
  // It may also refer to its own translation, which needs no second one.
  const translated = new Set<SchemaNode>();

  function visit(node: SchemaNode, messages: Messages): SchemaNode {
    if (translated.has(node)) return node;
    const key = `${node.uid} ${JSON.stringify(messages)}`;
    const known = copies.get(key);
    if (known) return known;
    const copy = node.annotate(describe(node, messages));
    copies.set(key, copy);
    translated.add(copy);

    const { type, dict, inner, sKey, list } = node;
    const child = (schema: SchemaNode, select: (message: unknown) => unknown): SchemaNode =>
      visit(schema, Object.fromEntries(Object.entries(messages).map(([locale, message]) => [locale, select(message)])));
    if (dict) {
      const fields = Object.entries(dict).map(([name, field]) => [
        name,
        child(field, (message) => ofField(message, name)),
      ]);
      copy.dict = Object.fromEntries(fields);
    }
    if (list) copy.list = list.map((member, index) => child(member, (message) => ofMember(message, index)));
    if (sKey) copy.sKey = child(sKey, (message) => part(message, "$key"));
    if (type === "lazy") {
      // What it refers to may not be defined yet.
      delete copy.inner;
      copy.builder = () => child(lazyTarget(node), ofInner);
    } else if (inner) {
      copy.inner = child(inner, ofInner);
    }
    return copy;
  }

  return visit(root, rootMessages);
}

function describe({ meta: { description } }: SchemaNode, messages: Messages): Annotations {
  const texts: Record<string, string> = typeof description === "string" ? { "": description } : { ...description };
  for (const [locale, message] of Object.entries(messages)) {
    const text = typeof message === "string" ? message : (part(message, "$description") ?? part(message, "$desc"));
    if (typeof text === "string") texts[locale] = text;
  }
  return Object.keys(texts).length === 0 ? {} : { description: texts };
}

function part(message: unknown, name: string): unknown {
  return isPlainRecord(message) ? memberOf(message, name) : undefined;
}

function ofField(message: unknown, name: string): unknown {
  return part(part(message, "$inner"), name) ?? part(message, name);
}

function ofMember(message: unknown, index: number): unknown {
  const byIndex = [part(message, "$inner"), message].find(Array.isArray);
  return byIndex?.[index] ?? withoutOwnTexts(message);
}

function ofInner(message: unknown): unknown {
  return part(message, "$inner") ?? withoutOwnTexts(message);
}

/** What of a node's messages is meant for the fields below it. */
function withoutOwnTexts(message: unknown): unknown {
  if (!isPlainRecord(message)) return undefined;
  return Object.fromEntries(Object.entries(message).filter(([name]) => !name.startsWith("$")));
}
