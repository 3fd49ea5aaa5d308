import type { SchemaNode } from "@quorvane-ai/plaxen";

const BRAND = Symbol.for("plaxen");

/** Whether a plugin's `Config` was made with the harness's schema library, in whichever copy of it. */
export function isNativeConfigSchema(value: unknown): value is SchemaNode {
  if ((typeof value !== "object" && typeof value !== "function") || value === null) return false;
  const node = value as { [BRAND]?: unknown; type?: unknown; meta?: unknown };
  return node[BRAND] === true && typeof node.type === "string" && typeof node.meta === "object" && node.meta !== null;
}
