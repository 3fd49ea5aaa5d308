/*
 * Puts values and schemas into short text. `textOf` describes a single value and asks `typeNames`
 * for the class of an object, while `typeExpression` descends through a schema and joins the texts
 * of its children.
 */
import type { SchemaNode } from "./node-types.ts";

/** A value for a message: scalars as they are, of everything else only the kind. */
export function textOf(value: unknown): string {
  if (typeof value === "function") return "function";
  if (typeof value !== "object" || value === null) return String(value);
  if (Array.isArray(value)) return "array";
  // An object without a prototype has no names and falls back to "Object".
  const [name = "Object"] = typeNames(value);
  return name === "Object" ? "object" : name;
}

/** The names of a value's type and of the types it derives from, nearest first. */
export function typeNames(value: unknown): string[] {
  const names: string[] = [];
  // Starts above the value itself, so that a member called `constructor` in the data is not taken
  // for its type.
  for (let type: unknown = Object.getPrototypeOf(value); type != null; type = Object.getPrototypeOf(type)) {
    const constructor: unknown = Object.getOwnPropertyDescriptor(type, "constructor")?.value;
    if (typeof constructor === "function") names.push(constructor.name);
  }
  return names;
}

/** What a schema accepts, written like a type. */
export function typeExpression(node: SchemaNode, ancestors: readonly SchemaNode[] = []): string {
  // Only ancestors end the descent: a recursive node becomes "...", while one shared by two
  // siblings is written out twice.
  if (ancestors.includes(node)) return "...";
  const of = (child: SchemaNode | undefined): string => (child ? typeExpression(child, [...ancestors, node]) : "any");
  const members = (): string[] => (node.list ?? []).map(of);
  // Arrays and intersections bind tighter than a union: items of `string | number` become `(string
  // | number)[]`.
  const grouped = (text: string): string => (/ [|&] /.test(text) ? `(${text})` : text);
  switch (node.type) {
    case "const":
      return typeof node.value === "object" ? JSON.stringify(node.value) : quoted(node.value);
    case "is":
      return typeof node.constructor === "function" ? node.constructor.name : node.constructor;
    case "bitset":
      return `number | (${Object.keys(node.bits ?? {})
        .map(quoted)
        .join(" | ")})[]`;
    case "object": {
      const fields = Object.entries(node.dict ?? {});
      return `{ ${fields.map(([name, field]) => `${name}${field.meta.required ? "" : "?"}: ${of(field)}`).join(", ")} }`;
    }
    case "dict":
      return `{ [key: ${of(node.sKey)}]: ${of(node.inner)} }`;
    case "array":
      return `${grouped(of(node.inner))}[]`;
    case "tuple":
      return `[${members().join(", ")}]`;
    case "union":
      return members().join(" | ");
    case "intersect":
      return members().map(grouped).join(" & ");
    case "transform":
    case "lazy":
      // A transform is described by its input, and a lazy node that has no `inner` reads as "any".
      return of(node.inner);
    default:
      return node.type;
  }
}

function quoted(value: unknown): string {
  return typeof value === "string" ? JSON.stringify(value) : String(value);
}
