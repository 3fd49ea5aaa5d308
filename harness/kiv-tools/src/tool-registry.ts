import { type ScopeKey, ScopedLayers, scopeOf } from "@quorvane-ai/kiv-scope";
import type { ToolSet } from "@quorvane-ai/kiv-system-prompt";
import type { Context } from "@quorvane-ai/trellon";
import { assertSupportedJsonSchema } from "./json-schema.ts";
import type { RegisterOptions, ToolDefinition } from "./tool-definition.ts";
import { type ToolFilter, ToolLayer, type ToolRegistration } from "./tool-layer.ts";

declare module "@quorvane-ai/kiv-system-prompt" {
  interface ToolSet {
    readonly definitions?: ReadonlySet<ToolDefinition>;
  }
}

/** Which tools there are, and who sees them. */
export class ToolRegistry {
  private readonly layers = new ScopedLayers((scope) => new ToolLayer(scope === undefined));

  register(ctx: Context, definition: ToolDefinition, options: RegisterOptions): () => Promise<void> {
    assertRegistrable(definition);
    const registration = { ...options, definition, checksArguments: isSupported(definition.parameters) };
    return this.layers.effect(ctx, (layer) => layer.tools.insert(definition.name, registration), {
      label: "tools.register()",
    });
  }

  restrict(ctx: Context, filter: ToolFilter): () => Promise<void> {
    // Ignoring the call would leave tools available that the caller means to restrict.
    if (scopeOf(ctx) === undefined) throw new TypeError("tools can be restricted only through the context of a scope");
    if (!filter.allow && !filter.deny) throw new TypeError("a tool filter must declare allow and/or deny");
    return this.layers.effect(ctx, (layer) => layer.restrict(filter), { label: "tools.restrict()" });
  }

  /** What a name means in a scope: the nearest tool of that name, unless a scope on the way to it keeps it out. */
  find(name: string, scope: ScopeKey | undefined, toolSet?: ToolSet): ToolRegistration | undefined {
    for (const layer of this.layersOf(scope)) {
      const registration = layer.tools.get(name);
      if (registration) return isInSet(registration, toolSet) ? registration : undefined;
      if (!layer.admits(name)) return undefined;
    }
    return undefined;
  }

  /** All that a scope sees. */
  visible(scope: ScopeKey | undefined, toolSet?: ToolSet): ToolRegistration[] {
    return [...this.knownNames(scope)].flatMap((name) => this.find(name, scope, toolSet) ?? []);
  }

  /** Every name that means something in the scope or would without restrictions, the widest scope's first. */
  knownNames(scope: ScopeKey | undefined): Set<string> {
    const widestFirst = this.layersOf(scope).toReversed();
    return new Set(widestFirst.flatMap((layer) => layer.tools.values().map(({ name }) => name)));
  }

  private layersOf(scope: ScopeKey | undefined): ToolLayer[] {
    return [...this.layers.chainLayers(scope), this.layers.global];
  }
}

function isInSet({ definition }: ToolRegistration, toolSet: ToolSet | undefined): boolean {
  return toolSet?.definitions?.has(definition) ?? true;
}

function assertRegistrable({ name, output, timeoutMs }: ToolDefinition): void {
  // Plugins need not be written in TypeScript.
  const { render, presentationMeta } = (output as Partial<ToolDefinition["output"]> | undefined) ?? {};
  if (typeof render !== "function" || !["function", "undefined"].includes(typeof presentationMeta)) {
    throw new TypeError(`tool "${name}" must declare output { schema, render, presentationMeta? }`);
  }
  assertSupportedJsonSchema(output.schema);
  if (timeoutMs !== undefined && !(Number.isFinite(timeoutMs) && timeoutMs > 0)) {
    throw new TypeError(`tool "${name}" timeoutMs must be a positive finite number`);
  }
  if (name === "run_code") {
    throw new Error(
      'tool name "run_code" is reserved for the PTC mode presentation transport and cannot be registered or shadowed',
    );
  }
}

function isSupported(schema: unknown): boolean {
  try {
    assertSupportedJsonSchema(schema);
    return true;
  } catch {
    return false;
  }
}
