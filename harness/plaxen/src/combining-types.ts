import { isPlainRecord } from "@quorvane-ai/trellon-volatile";
import { lazyTarget } from "./lazy.ts";
import { mismatchOfAll } from "./mismatch.ts";
import { copyPlain, memberOf, sameContent } from "./plain-values.ts";
import type { Resolver } from "./resolution.ts";
import { checkVolatilePlaces } from "./volatile-places.ts";

export const union: Resolver = (value, node, options, strict, descend) => {
  for (const member of node.list ?? []) {
    // A member that fails half-way has already rewritten its input, so each gets a copy.
    const input = copyPlain(value);
    try {
      const [resolved, adapted = input] = descend.resolve(input, member, options, strict);
      return sameContent(adapted, value, true) ? [resolved] : [resolved, adapted];
    } catch {
      // The next member may fit; when none does, the message below names them all.
    }
  }
  throw mismatchOfAll(value, node, options);
};

export const intersect: Resolver = (value, node, options, strict, descend) => {
  const members = node.list ?? [];
  if (members.length === 0) return [value];
  let result: unknown;
  for (const member of members) {
    const [resolved] = descend.resolve(value, member, options, true);
    if (resolved == null) continue;
    if (result === undefined) result = resolved;
    else if (isPlainRecord(result) && isPlainRecord(resolved)) result = mergeResolved(result, resolved, value);
    else if (!sameContent(result, resolved)) throw mismatchOfAll(value, node, options);
  }
  return [!strict && isPlainRecord(value) && isPlainRecord(result) ? { ...result, ...value, ...result } : result];
};

/** Of two results for one place the first holds, unless it is only what was written: that schema may not know the place. */
function mergeResolved(first: unknown, second: unknown, written: unknown): unknown {
  if (!isPlainRecord(first) || !isPlainRecord(second)) {
    return first == null || sameContent(first, written, true) ? (second ?? first) : first;
  }
  const writtenAt = (key: string): unknown => (isPlainRecord(written) ? memberOf(written, key) : undefined);
  const keys = Object.keys({ ...first, ...second });
  return Object.fromEntries(
    keys.map((key) => [key, mergeResolved(memberOf(first, key), memberOf(second, key), writtenAt(key))]),
  );
}

export const transform: Resolver = (value, node, options, strict, descend) => {
  const input = node.preserve ? copyPlain(value) : value;
  const [resolved, adapted] = descend.resolve(input, node.inner, options, strict);
  // A schema that went through JSON has lost its callback and still checks.
  const mapped = node.callback ? node.callback(resolved as never, options) : resolved;
  // The input keeps the form that the callback starts from: resolving it again must give the same.
  return node.preserve ? [mapped] : [mapped, adapted];
};

export const lazy: Resolver = (value, node, options, strict, descend) => {
  // The check of the whole schema can't see what isn't built yet.
  if (!node.inner) checkVolatilePlaces(lazyTarget(node), [...(options.path ?? []), "*"], true);
  return descend.resolve(value, lazyTarget(node), options, strict);
};
