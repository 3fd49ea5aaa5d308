import { isDeepStrictEqual } from "node:util";
import { entryListSchema, isJsExpr } from "@quorvane-ai/trellon-plugin-loader";
import { type Document, isMap, isScalar, isSeq, type Node, parseDocument, visit, type YAMLMap } from "yaml";

/**
 * The text with the list `after` in place of `before`, which is what it holds now. What stays the same keeps its
 * comments and layout. Nothing when the text repeats values by anchors: an edit would show in all their places.
 */
export function editYaml(text: string, before: unknown, after: unknown): string | undefined {
  const document: Document = parseDocument(text, entryListSchema);
  if (hasAlias(document)) return undefined;
  document.contents = editNode(document, document.contents, before, after);
  return document.toString({ lineWidth: 0 });
}

function hasAlias(document: Document): boolean {
  let found = false;
  visit(document, {
    Alias() {
      found = true;
      return visit.BREAK;
    },
  });
  return found;
}

function editNode(document: Document, node: unknown, before: unknown, after: unknown): Node {
  if (isSeq(node) && Array.isArray(before) && Array.isArray(after)) {
    const { items } = node;
    const origins = originsOf(after, before);
    node.items = after.map((value, position) => {
      const origin = origins[position] ?? -1;
      return isDeepStrictEqual(before[origin], value)
        ? items[origin]
        : editNode(document, items[origin], before[origin], value);
    });
    return node;
  }
  if (isMap(node) && isOrdinaryRecord(before) && isOrdinaryRecord(after)) {
    for (const name of Object.keys(before)) if (!Object.hasOwn(after, name)) node.delete(keyOf(node, name));
    for (const [name, value] of Object.entries(after)) {
      if (isDeepStrictEqual(before[name], value)) continue;
      const key = keyOf(node, name);
      node.set(key, editNode(document, node.get(key, true), before[name], value));
    }
    return node;
  }
  if (isScalar(node) && !node.tag && (typeof after !== "object" || after === null)) {
    node.value = after;
    return node;
  }
  return document.createNode(after);
}

/** A record's member "80" is the number 80 in the document, unless it was written in quotes. */
function keyOf(map: YAMLMap, name: string): unknown {
  return (
    map.items.find(({ key }) => isScalar<string | number | boolean | null>(key) && String(key.value ?? "") === name)
      ?.key ?? name
  );
}

/** For each new item the position of the old one that it continues. Patch lists may hold an id several times. */
function originsOf(after: unknown[], before: unknown[]): (number | undefined)[] {
  const free = new Set(before.keys());
  const origins: (number | undefined)[] = after.map(() => undefined);
  for (const isSame of [isDeepStrictEqual, hasSameId]) {
    for (const [position, value] of after.entries()) {
      const origin = origins[position] ?? free.values().find((candidate) => isSame(before[candidate], value));
      if (origin === undefined) continue;
      origins[position] = origin;
      free.delete(origin);
    }
  }
  return origins;
}

function hasSameId(a: unknown, b: unknown): boolean {
  return isOrdinaryRecord(a) && isOrdinaryRecord(b) && a["id"] !== undefined && a["id"] === b["id"];
}

function isOrdinaryRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === "object" && value !== null && !Array.isArray(value) && !isJsExpr(value);
}
