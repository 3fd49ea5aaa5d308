import { HarnessError } from "@quorvane-ai/kiv-error";
import type { ToolDeclaration } from "@quorvane-ai/kiv-llm";
import { type AnonymousEntries, ScopedLayers } from "@quorvane-ai/kiv-scope";
import { type Resolved, Schema } from "@quorvane-ai/plaxen";
import { type Context, Service } from "@quorvane-ai/trellon";
import { interpolate, VARIABLE_NAME } from "./interpolate.ts";
import {
  CONTEXT_ORDERS,
  type ContextSlot,
  PERSONA_PREFIX_SECTION,
  PERSONA_SUFFIX_SECTION,
  SECTION_ORDERS,
  type SectionSlot,
} from "./part-orders.ts";
import { PromptLayer } from "./prompt-layer.ts";
import type { PromptPart, PromptVariable, PromptView } from "./prompt-part.ts";
import { compareText, orderTools, TOOL_ORDER_REST, validateToolOrder } from "./tool-order.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    systemPrompt: SystemPrompt;
  }
}

export interface ToolsDescription {
  readonly tools: readonly ToolDeclaration[];
  /** Every tool name that the scope may ever have. By default those of `tools`. */
  readonly knownNames?: Iterable<string> | undefined;
}

export type ToolProvider = (view: PromptView) => ToolsDescription;

/** What a model is told before the conversation. */
export interface AssembledPrompt {
  /** The sections, with a blank line between them. */
  readonly system: string;
  /** The entries of the runtime context. It changes more often, so it belongs into a message of its own. */
  readonly runtimeContext: string;
  readonly tools: readonly ToolDeclaration[];
}

/**
 * What plugins contribute to the system prompt. A contribution lives as long as its plugin. In the plugin's scope, or for
 * everybody when it has none, it takes the place of wider and earlier ones with the same name.
 */
export class SystemPrompt extends Service {
  static readonly Config = Schema.object({
    toolOrder: Schema.array(Schema.string().required()).description(
      `Names of tools in the order in which models see them; "${TOOL_ORDER_REST}" stands for all others.`,
    ),
    includeHarnessIdentity: Schema.boolean().default(true).description("Tells models what they are run by."),
    personaPrefix: Schema.string().default("").description("Who the agent is, before all other instructions."),
    personaSuffix: Schema.string().default("").description("Who the agent is, after all other instructions."),
    includeRuntimeContext: Schema.boolean().default(true).description("Tells models of their present circumstances."),
  }).default({});

  private readonly layers = new ScopedLayers(() => new PromptLayer());
  private readonly toolOrder: readonly string[] | null | undefined;
  private toolProvider: ToolProvider | undefined;
  private runtimeContextSuppressions = 0;

  constructor(ctx: Context, config: Resolved<typeof SystemPrompt.Config>) {
    super(ctx, "systemPrompt");
    this.toolOrder = validateToolOrder(config.toolOrder);
    const add = (name: string, slot: SectionSlot, text: string): void => {
      this.section({ name, order: this.getSectionOrder(slot), text });
    };
    if (config.includeHarnessIdentity) {
      add("harness:identity", "HARNESS_IDENTITY", "You are an AI agent powered by Quorvane Harness.");
    }
    add(PERSONA_PREFIX_SECTION, "DEPLOYMENT_PERSONA_PREFIX", config.personaPrefix);
    add(PERSONA_SUFFIX_SECTION, "DEPLOYMENT_PERSONA_SUFFIX", config.personaSuffix);
    if (!config.includeRuntimeContext) this.suppressRuntimeContext();
  }

  /** Adds a section of the system prompt. */
  section(section: PromptPart): () => Promise<void> {
    return this.contribute((layer) => layer.sections.append(section), `systemPrompt.section(${section.name})`);
  }

  /** Adds an entry of the runtime context. */
  context(entry: PromptPart): () => Promise<void> {
    return this.contribute((layer) => layer.context.append(entry), `systemPrompt.context(${entry.name})`);
  }

  /** Adds a variable that sections and entries can refer to. */
  variable(variable: PromptVariable): () => Promise<void> {
    const { name } = variable;
    if (!VARIABLE_NAME.test(name)) {
      throw new HarnessError(`prompt variable "${name}" must match ${VARIABLE_NAME.source}`, "INVALID_PROMPT_VARIABLE");
    }
    return this.contribute((layer) => layer.variables.append(variable), `systemPrompt.variable(${name})`);
  }

  /** Sets where the tools come from. */
  tools(provider: ToolProvider): () => Promise<void> {
    return this.ctx.effect(() => {
      if (this.toolProvider) throw new HarnessError("a tool provider is already registered", "TOOL_PROVIDER_TAKEN");
      this.toolProvider = provider;
      return () => {
        this.toolProvider = undefined;
      };
    }, "systemPrompt.tools()");
  }

  /** Leaves the runtime context out for everybody, for as long as the calling plugin lives. */
  suppressRuntimeContext(): () => Promise<void> {
    return this.ctx.effect(() => {
      this.runtimeContextSuppressions += 1;
      return () => {
        this.runtimeContextSuppressions -= 1;
      };
    }, "systemPrompt.suppressRuntimeContext()");
  }

  getSectionOrder(slot: SectionSlot): number {
    return SECTION_ORDERS[slot];
  }

  getContextOrder(slot: ContextSlot): number {
    return CONTEXT_ORDERS[slot];
  }

  /** Puts together what the model is told for one request. Fails when a part or the tool order names something unknown. */
  assemble(view: PromptView): AssembledPrompt {
    const variables = new Map(
      this.visible(view, (layer) => layer.variables).map(({ name, value }) => [name, value(view)]),
    );
    const join = (parts: readonly PromptPart[], kind: string): string =>
      parts
        .toSorted((a, b) => a.order - b.order || compareText(a.name, b.name))
        .map((part) => textOf(part, view, variables, kind))
        .filter((text) => text !== "")
        .join("\n\n");
    const context = this.runtimeContextSuppressions > 0 ? [] : this.visible(view, (layer) => layer.context);
    const { tools, knownNames } = this.toolProvider?.(view) ?? { tools: [] };
    return {
      system: join(
        this.visible(view, (layer) => layer.sections),
        "section",
      ),
      runtimeContext: join(context, "context entry"),
      tools: orderTools(tools, this.toolOrder, knownNames ?? tools.map(({ name }) => name)),
    };
  }

  private contribute(install: (layer: PromptLayer) => () => void, label: string): () => Promise<void> {
    return this.layers.effect(this.ctx, install, { label });
  }

  /** One entry for each name: the nearest scope's, and there the latest. */
  private visible<Entry extends { readonly name: string }>(
    { scope }: PromptView,
    entriesOf: (layer: PromptLayer) => AnonymousEntries<Entry>,
  ): Entry[] {
    const widestFirst = [this.layers.global, ...this.layers.chainLayers(scope).toReversed()];
    const entries = widestFirst.flatMap((layer) => entriesOf(layer).values());
    return [...new Map(entries.map((entry) => [entry.name, entry])).values()];
  }
}

function textOf(
  { name, text, interpolate: isTemplate = true }: PromptPart,
  view: PromptView,
  variables: ReadonlyMap<string, string | undefined>,
  kind: string,
): string {
  const written = typeof text === "string" ? text : text(view);
  return isTemplate ? interpolate({ name, text: written }, variables, kind) : written;
}
