import type { SchemaNode } from "./node-types.ts";
import { ValidationError } from "./validation-error.ts";

type Path = readonly (string | number)[];

/**
 * A volatile field must be reachable by a fixed chain of object fields, or nobody could find its holder again when the
 * value changes. Fails for one below a list, a choice or another volatile field.
 */
export function checkVolatilePlaces(root: SchemaNode, rootPath: Path, rootBlocked = false): void {
  const seen = { free: new Set<SchemaNode>(), blocked: new Set<SchemaNode>() };

  function visit(node: SchemaNode | undefined, path: Path, blocked: boolean): void {
    const visited = blocked ? seen.blocked : seen.free;
    if (!node || visited.has(node)) return;
    visited.add(node);
    if (node.meta.volatile && blocked) {
      throw new ValidationError("volatile fields require a fixed object path without an enclosing volatile field", {
        path,
      });
    }
    const below = blocked || node.meta.volatile === true;
    for (const [name, field] of Object.entries(node.dict ?? {})) visit(field, [...path, name], below);
    visit(node.sKey, [...path, "<key>"], true);
    visit(node.inner, [...path, "*"], true);
    node.list?.forEach((member, index) => visit(member, [...path, index], true));
  }

  visit(root, rootPath, rootBlocked);
}
