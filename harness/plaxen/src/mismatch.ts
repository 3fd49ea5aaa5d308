import type { SchemaNode } from "./node-types.ts";
import type { ResolveOptions } from "./resolution.ts";
import { HIDDEN, withoutSecrets } from "./secrets.ts";
import { textOf, typeExpression } from "./text.ts";
import { ValidationError } from "./validation-error.ts";

/** `node` is needed where a single value may be a secret that belongs inside: a token in place of a list of tokens. */
export function mismatch(
  expected: string,
  value: unknown,
  options: ResolveOptions,
  node?: SchemaNode,
): ValidationError {
  const shown = options.secret ? HIDDEN : textOf(withoutSecrets(value, node));
  return new ValidationError(`expected ${expected} but got ${shown}`, options);
}

/** For schemas of several members, where only the whole value tells why none of them fits. */
export function mismatchOfAll(value: unknown, node: SchemaNode, options: ResolveOptions): ValidationError {
  const shown = options.secret ? HIDDEN : (jsonOf(withoutSecrets(value, node)) ?? textOf(value));
  return new ValidationError(`expected ${typeExpression(node)} but got ${shown}`, options);
}

function jsonOf(value: unknown): string | undefined {
  try {
    return JSON.stringify(value);
  } catch {
    // A cycle or a big integer: the message makes do with the kind of value.
    return undefined;
  }
}
