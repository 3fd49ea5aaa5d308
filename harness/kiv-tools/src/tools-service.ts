import type { Agent } from "@quorvane-ai/kiv-agent";
import type { ToolDeclaration } from "@quorvane-ai/kiv-llm";
import { type ScopeKey, scopeChainOf, scopeOf } from "@quorvane-ai/kiv-scope";
import type { ToolSet } from "@quorvane-ai/kiv-system-prompt";
import { type Resolved, Schema } from "@quorvane-ai/plaxen";
import { type Context, Service } from "@quorvane-ai/trellon";
import type { ToolBatch, ToolBatchOutcome } from "./batch.ts";
import { ToolExecutionPipeline } from "./pipeline.ts";
import type { RegisterOptions, ToolDefinition } from "./tool-definition.ts";
import { ToolActivationError, ToolExecutorUnavailableError } from "./tool-errors.ts";
import type { ToolExecution } from "./tool-execution.ts";
import { nativeToolExecutor, projectToolSchema, type ToolExecutor } from "./tool-executor.ts";
import type { ToolFilter, ToolRegistration } from "./tool-layer.ts";
import { ToolRegistry } from "./tool-registry.ts";
import type { ToolRunner } from "./tool-runner.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    tools: ToolsService;
  }
}

/** Stays when its executor goes: until there is a new one, the scope has none, and doesn't fall back to a wider scope's. */
interface ExecutorRecord {
  executor?: ToolExecutor | undefined;
}

/**
 * The tools that models can call. What is registered through an agent's or a preset's context is for that scope alone and
 * takes the place of wider tools with the same name.
 */
export class ToolsService extends Service implements ToolRunner {
  static readonly inject = ["systemPrompt"];
  static readonly Config = Schema.object({
    mode: Schema.union(["native", "external"])
      .default("native")
      .description('How models get their tools: "native" declares each one, "external" leaves it to another plugin.'),
  }).default({});

  private readonly registry = new ToolRegistry();
  private readonly pipeline: ToolExecutionPipeline;
  private readonly scopedExecutors = new WeakMap<ScopeKey, ExecutorRecord>();
  private readonly globalExecutor: ExecutorRecord = {};

  constructor(ctx: Context, { mode }: Resolved<typeof ToolsService.Config>) {
    super(ctx, "tools");
    this.pipeline = new ToolExecutionPipeline(ctx, this.registry);
    ctx.systemPrompt.tools(({ scope, toolSet }) => {
      const description = this.selectExecutor(scope).describe(this.definitions(scope, toolSet));
      return { ...description, knownNames: description.knownNames ?? this.view(scope).knownNames };
    });
    if (mode === "native") this.setExecutor(nativeToolExecutor);
  }

  /** Adds a tool for as long as the calling plugin lives. */
  register<Args, Value>(definition: ToolDefinition<Args, Value>, options: RegisterOptions = {}): () => Promise<void> {
    // Arguments and values are checked against the schemas that these types were taken from.
    return this.registry.register(this.ctx, definition as unknown as ToolDefinition, options);
  }

  /** Keeps tools of wider scopes out of the calling context's scope. The scope's own tools stay. */
  restrict(filter: ToolFilter): () => Promise<void> {
    return this.registry.restrict(this.ctx, filter);
  }

  /** Sets how the calling context's scope presents its tools, or all scopes that don't say it themselves. */
  setExecutor(executor: ToolExecutor): () => Promise<void> {
    const { ctx } = this;
    const record = this.executorRecordOf(scopeOf(ctx));
    const sections = (): (() => Promise<void>)[] => this.addSections(ctx, executor);
    return ctx.effect(function* () {
      if (record.executor) throw new Error("Only one tool executor may be registered in each scope");
      yield* sections();
      record.executor = executor;
      yield () => {
        record.executor = undefined;
      };
    }, "tools.setExecutor()");
  }

  selectExecutor(scope?: ScopeKey): ToolExecutor {
    const nearest = scopeChainOf(scope).find((key) => this.scopedExecutors.has(key));
    const { executor } = (nearest && this.scopedExecutors.get(nearest)) ?? this.globalExecutor;
    if (!executor) throw new ToolExecutorUnavailableError();
    return executor;
  }

  definitions(scope?: ScopeKey, toolSet?: ToolSet): ToolDefinition[] {
    return this.registry.visible(scope, toolSet).map(({ definition }) => definition);
  }

  /** The names that mean something in the scope, whether or not it may use them. */
  view(scope?: ScopeKey): { readonly knownNames: ReadonlySet<string> } {
    return { knownNames: this.registry.knownNames(scope) };
  }

  schemas(scope?: ScopeKey): ToolDeclaration[] {
    return this.definitions(scope).map((definition) => projectToolSchema(definition, true));
  }

  /** The tool that an agent reaches under a name. */
  get(name: string, agent?: Agent): ToolDefinition | undefined {
    return this.registry.find(name, agent)?.definition;
  }

  async toolSetOf(agent: Agent): Promise<ToolSet> {
    const registrations = this.registry.visible(agent);
    const present = await Promise.all(registrations.map((registration) => isPresent(registration, agent)));
    return {
      definitions: new Set(registrations.filter((_, place) => present[place]).map(({ definition }) => definition)),
    };
  }

  async execute(batch: ToolBatch): Promise<ToolBatchOutcome> {
    const { agent, toolSet = agent && (await this.toolSetOf(agent)) } = batch;
    return this.pipeline.executeToolBatch({ ...batch, ...(toolSet && { toolSet }) });
  }

  /** For a tool whose result leaves nothing to say: the agent's turn ends with the step. */
  concludeTurn(execution: ToolExecution): void {
    this.pipeline.concludeTurn(execution);
  }

  private executorRecordOf(scope: ScopeKey | undefined): ExecutorRecord {
    if (scope === undefined) return this.globalExecutor;
    const record = this.scopedExecutors.get(scope) ?? {};
    this.scopedExecutors.set(scope, record);
    return record;
  }

  private addSections(ctx: Context, executor: ToolExecutor): (() => Promise<void>)[] {
    return (executor.sections ?? []).map(({ text, ...section }) =>
      ctx.systemPrompt.section({
        ...section,
        text: ({ scope, toolSet }) => {
          if (this.selectExecutor(scope) !== executor) return "";
          return typeof text === "string" ? text : text(this.definitions(scope, toolSet));
        },
      }),
    );
  }
}

async function isPresent({ definition, when }: ToolRegistration, agent: Agent): Promise<boolean> {
  try {
    return (await when?.(agent)) ?? true;
  } catch (error) {
    throw new ToolActivationError(definition.name, error);
  }
}
