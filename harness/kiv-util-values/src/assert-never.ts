/** Ends a switch over a closed set of variants; `label` names the set. Only a value that lied about its type gets here. */
export function assertNever(value: never, label: string): never {
  const record = Object(value) as { type?: unknown; kind?: unknown };
  const variant: unknown = record.type ?? record.kind ?? value;
  throw new TypeError(`unexpected ${label}: ${String(variant)}`);
}
