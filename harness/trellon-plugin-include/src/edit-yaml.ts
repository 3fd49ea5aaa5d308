import { isDeepStrictEqual } from "node:util";
import { entryListSchema, isJsExpr } from "@quorvane-ai/trellon-plugin-loader";
import { type Document, isMap, isScalar, isSeq, type Node, parseDocument, visit } from "yaml";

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
    const items = node.items;
    node.items = after.map((value) => {
      const index = before.findIndex((candidate) => isSameItem(candidate, value));
      return isDeepStrictEqual(before[index], value)
        ? items[index]
        : editNode(document, items[index], before[index], value);
    });
    return node;
  }
  if (isMap(node) && isOrdinaryRecord(before) && isOrdinaryRecord(after)) {
    for (const key of Object.keys(before)) if (!Object.hasOwn(after, key)) node.delete(key);
    for (const [key, value] of Object.entries(after)) {
      if (!isDeepStrictEqual(before[key], value))
        node.set(key, editNode(document, node.get(key, true), before[key], value));
    }
    return node;
  }
  if (isScalar(node) && !node.tag && (typeof after !== "object" || after === null)) {
    node.value = after;
    return node;
  }
  return document.createNode(after);
}

function isSameItem(a: unknown, b: unknown): boolean {
  if (isOrdinaryRecord(a) && isOrdinaryRecord(b) && a["id"] !== undefined) return a["id"] === b["id"];
  return isDeepStrictEqual(a, b);
}

function isOrdinaryRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === "object" && value !== null && !Array.isArray(value) && !isJsExpr(value);
}
