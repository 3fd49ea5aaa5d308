/*
 * Translates a tree of configuration nodes into JSON Schema. A node's rules are first translated
 * for values other than null, and null is then let in if the node's own parser takes it; questions
 * about missing values go to the parser as well. Lazy nodes become references, whose targets
 * collect in `definitions`, while rules that the schema can't express are noted in `limitations`.
 * Both belong to the instance, so read them after the translation.
 */
import type { SchemaNode } from "@quorvane-ai/plaxen";
import { annotated } from "./annotations.ts";
import { both } from "./conjunction.ts";
import { constant } from "./constant.ts";
import type { JsonSchema, JsonSchemaObject } from "./json-schema.ts";
import { nullable } from "./nullable.ts";
import type { PatternCheck } from "./pattern-check.ts";
import { instanceSchema, numberSchema, stringSchema } from "./scalar-schemas.ts";

/** The place of a node in the configuration. */
interface Site {
  readonly path: string;
  /** Within an intersection, members of a record whose names don't fit are passed over. */
  readonly isLenient: boolean;
}

/**
 * Also serves as a marker that is compared by identity, so return this very object where a node
 * sets no rules.
 */
const ANYTHING: JsonSchemaObject = { not: { type: "null" } };
/** Values that two of these resolve to can always be merged. */
const MERGEABLE = new Set(["any", "boolean", "const", "dict", "function", "is", "number", "object", "string"]);

/** Whether a configuration schema takes a value. */
export function accepts(node: SchemaNode, value: unknown): boolean {
  // Any exception counts as a refusal, whatever its cause.
  try {
    node.parse(value);
    return true;
  } catch {
    return false;
  }
}

/** Translates one configuration schema and all that it is made of. */
export class NodeProjection {
  readonly definitions: Record<string, JsonSchema> = {};
  readonly limitations = new Set<string>();
  private readonly name: string;
  private readonly isPortable: PatternCheck;
  private readonly references = new Map<string, JsonSchemaObject>();

  constructor(name: string, isPortable: PatternCheck) {
    this.name = name;
    this.isPortable = isPortable;
  }

  /** What may stand in the place of a node, null included. */
  schemaOf(node: SchemaNode, site: Site = { path: this.name, isLenient: false }): JsonSchema {
    // The definition behind the reference settles null itself, from the inner node.
    if (node.type === "lazy" && !node.meta.loose) return this.reference(node, site);
    const present = this.presentSchema(node, site);
    if (!accepts(node, null)) return annotated(present, node);
    // Anything plus null is everything, so the empty schema says it more simply than a choice of
    // the two.
    return annotated(present === ANYTHING ? {} : nullable(present, true), node);
  }

  /** The same for a value that isn't null. The schema refuses null. */
  private presentSchema(node: SchemaNode, site: Site): JsonSchema {
    const limit = (limitation: string): void => void this.limitations.add(`${site.path}: ${limitation}`);
    if (node.meta.loose) return ANYTHING;
    switch (node.type) {
      case "any":
        return ANYTHING;
      case "const":
        // A constant null leaves `false` here, which `schemaOf` turns into `{ type: "null" }` if
        // the node accepts null.
        return node.value != null && constant(node.value, () => limit("inherited names are not compared"));
      case "string":
        return stringSchema(node, this.isPortable, limit);
      case "number":
        return numberSchema(node, limit);
      case "boolean":
        return { type: "boolean" };
      case "function":
        return false;
      case "is":
        return instanceSchema(node, accepts);
      case "bitset":
        return { type: ["number", "array"], items: { type: "string" } };
      case "object":
        return this.objectSchema(node, site);
      case "dict":
        return this.dictSchema(node, site, limit);
      case "array":
        return this.arraySchema(node, site);
      case "tuple":
        return this.tupleSchema(node, site);
      case "union":
        return this.unionSchema(node, site);
      case "intersect":
        if (!isMergeable(node)) limit("that all members come to the same value is not checked");
        return this.intersectionSchema(node, site);
      case "transform":
        if (node.callback) limit("what the conversion refuses is not known");
        return node.inner ? this.presentSchema(node.inner, site) : ANYTHING;
      case "lazy":
        // Reached from a union or an intersection, for example. The definition may allow null, so
        // it is refused beside the reference.
        return { ...this.reference(node, site), ...ANYTHING };
      default:
        limit(`the type "${node.type}" is not known`);
        return ANYTHING;
    }
  }

  private objectSchema({ dict = {} }: SchemaNode, { path, isLenient }: Site): JsonSchema {
    const fields = Object.entries(dict);
    // A field is required if its parser fails on undefined. One that can do without a value stays
    // optional.
    const required = fields.filter(([, field]) => !accepts(field, undefined)).map(([name]) => name);
    const properties = fields.map(
      ([name, field]) => [name, this.schemaOf(field, { path: `${path}.${name}`, isLenient })] as const,
    );
    return { type: "object", properties: Object.fromEntries(properties), ...(required.length > 0 && { required }) };
  }

  private dictSchema({ inner, sKey }: SchemaNode, site: Site, limit: (limitation: string) => void): JsonSchema {
    const names = sKey && this.presentSchema(sKey, site);
    const isFree = names === undefined || JSON.stringify(names) === '{"type":"string"}';
    // An intersection passes over misfit names instead of failing. `propertyNames` would refuse
    // the whole record, and checking all values would refuse those that are passed over.
    if (!isFree && site.isLenient) {
      limit("values are not checked, because those with names that don't fit are passed over");
      return { type: "object" };
    }
    const additionalProperties = inner && this.schemaOf(inner, { ...site, path: `${site.path}.*` });
    return {
      type: "object",
      ...(additionalProperties !== undefined && { additionalProperties }),
      ...(!isFree && { propertyNames: names }),
    };
  }

  private arraySchema({ inner, meta: { min, max } }: SchemaNode, site: Site): JsonSchema {
    const items = inner && this.schemaOf(inner, { ...site, path: `${site.path}[]` });
    // Lengths are whole numbers, so bounds are rounded inwards: a minimum of 1.5 gives 2, a
    // maximum of 3.7 gives 3. An infinite maximum is left out.
    return {
      type: "array",
      ...(items !== undefined && { items }),
      ...(min !== undefined && min > 0 && { minItems: Math.ceil(min) }),
      ...(Number.isFinite(max) && { maxItems: Math.floor(max ?? 0) }),
    };
  }

  /** Positions that a list doesn't reach have no value. */
  private tupleSchema({ list = [] }: SchemaNode, { path, isLenient }: Site): JsonSchema {
    // The list must reach the last position that can't go without a value. If only positions 0 and
    // 2 of four need one, that is 2 + 1 = 3; if none does, -1 + 1 = 0 sets no minimum.
    const minItems = list.findLastIndex((member) => !accepts(member, undefined)) + 1;
    const prefixItems = list.map((member, index) => this.schemaOf(member, { path: `${path}[${index}]`, isLenient }));
    return { type: "array", ...(list.length > 0 && { prefixItems }), ...(minItems > 0 && { minItems }) };
  }

  private unionSchema({ list = [] }: SchemaNode, site: Site): JsonSchema {
    // Without choices nothing fits, hence `false`. The choices leave null out, because the caller
    // settles it for the union as a whole.
    return list.length > 0 && { anyOf: list.map((member) => annotated(this.presentSchema(member, site), member)) };
  }

  private intersectionSchema({ list = [] }: SchemaNode, { path }: Site): JsonSchema {
    const members = list.map((member) => this.presentSchema(member, { path, isLenient: true }));
    // Closed off, because its rules hold for null as well, and null may have to be let in.
    return members.length > 0 ? { anyOf: [members.reduce(both)] } : ANYTHING;
  }

  /** What a lazy node stands for may contain the node itself, so it gets a name. */
  private reference(node: SchemaNode, site: Site): JsonSchemaObject {
    // Leniency changes how records are translated, so a node used both inside and outside an
    // intersection gets two definitions.
    const key = `${node.uid} ${site.isLenient}`;
    const known = this.references.get(key);
    if (known !== undefined) return known;
    // Characters such as a slash would break the reference's path. For the name "a/b" the first
    // definition is "a-b-1".
    const name = `${this.name.replace(/[^\w.-]/g, "-")}-${this.references.size + 1}`;
    const reference = { $ref: `#/$defs/${name}` };
    // Must come before the inner node is translated: a node that contains itself then finds this
    // entry, where it would otherwise recurse without end.
    this.references.set(key, reference);
    // Resolving anything builds the schema.
    accepts(node, null);
    this.definitions[name] = node.inner ? this.schemaOf(node.inner, site) : {};
    return reference;
  }
}

function isMergeable({ type, list = [], meta }: SchemaNode): boolean {
  if (meta.loose) return false;
  // A single choice that can't surely be merged, such as an array, spoils the whole union. Types
  // outside the set, lazy nodes and conversions among them, count as not mergeable.
  return type === "union" || type === "intersect" ? list.every(isMergeable) : MERGEABLE.has(type);
}
