import { isDeepStrictEqual } from "node:util";
import { isPlainRecord } from "@quorvane-ai/trellon-volatile";

/** What the comparison reads of a plugin's `Config` schema. */
export interface ConfigSchema {
  type?: string;
  meta?: { volatile?: boolean; default?: unknown };
  dict?: Record<string, ConfigSchema>;
}

/** Whether a running plugin can't tell the two raw configs apart, save through its volatile fields. */
export function equal(a: unknown, b: unknown, schema?: ConfigSchema, above: ConfigSchema[] = []): boolean {
  if (schema?.meta?.volatile) return true;
  if (schema?.type !== "object" || !schema.dict || above.includes(schema)) return isDeepStrictEqual(a, b);
  const left = a ?? schema.meta?.default;
  const right = b ?? schema.meta?.default;
  if (!isPlainRecord(left) || !isPlainRecord(right)) return isDeepStrictEqual(left, right);
  const fields = new Map(Object.entries(schema.dict));
  const path = [...above, schema];
  const keys = new Set([...Object.keys(left), ...Object.keys(right)]);
  return [...keys].every((key) => equal(own(left, key), own(right, key), fields.get(key), path));
}

function own(record: Record<string, unknown>, key: string): unknown {
  return Object.hasOwn(record, key) ? record[key] : undefined;
}
