import { type Agent, emitContained } from "@quorvane-ai/kiv-agent";
import { NamedEntries, ScopedLayers, type ScopeKey } from "@quorvane-ai/kiv-scope";
import { type Context, Service } from "@quorvane-ai/trellon";
import { resolveCommand } from "./command-names.ts";
import type {
  CommandDefinition,
  CommandDescriptor,
  CommandExecution,
  CommandOptions,
  FileReceiptResolver,
} from "./command.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    commands: CommandRuntime;
  }
  interface Events {
    /** A command has come or gone. */
    "commands/change"(): unknown;
  }
}

/** The commands of one scope. */
type CommandLayer = NamedEntries<CommandDefinition>;

/** The slash commands that a person can type in place of a prompt. */
export class CommandRuntime extends Service {
  private readonly layers = new ScopedLayers(createLayer);
  private resolveReceipt: FileReceiptResolver | undefined;
  /** Where the service itself stands, whoever calls it. */
  private readonly home: Context;

  constructor(ctx: Context) {
    super(ctx, "commands");
    this.home = ctx;
  }

  /** Offers a command to the calling plugin's scope, for as long as that plugin lives. */
  register(definition: CommandDefinition): () => Promise<void> {
    const install = (layer: CommandLayer) => {
      const remove = layer.insert(definition.name, definition);
      this.notifyChange();
      return () => {
        remove();
        this.notifyChange();
      };
    };
    return this.layers.effect(this.ctx, install, { label: `commands.register(${definition.name})` });
  }

  registerFileReceiptResolver(resolver: FileReceiptResolver): () => Promise<void> {
    return this.ctx.effect(() => {
      if (this.resolveReceipt) throw new Error("commands: a file receipt resolver is already registered");
      this.resolveReceipt = resolver;
      return () => {
        if (this.resolveReceipt === resolver) this.resolveReceipt = undefined;
      };
    }, "commands.registerFileReceiptResolver()");
  }

  /** The commands of an agent's session, by name. */
  list(agent: Agent): CommandDescriptor[] {
    return this.definitionsFor(agent)
      .map(({ definitionId, name, description, input }) => ({
        definitionId,
        name,
        description,
        ...(input && { input }),
      }))
      .sort((a, b) => (a.name < b.name ? -1 : 1));
  }

  /**
   * Runs the command with which a text begins, and records it in the session's log. Nothing when the text begins with
   * none. Fails, after recording that, when the handler fails, an attachment is refused or the signal fires.
   */
  async execute(agent: Agent, text: string, options: CommandOptions = {}): Promise<CommandExecution | undefined> {
    const [, name = "", rawInput = ""] = /^\/(\S+)(.*)$/s.exec(text.trimStart()) ?? [];
    const definition = resolveCommand(name, this.definitionsFor(agent));
    if (!definition) return undefined;
    const { runCommand } = await import("./run-command.ts");
    return runCommand(this.home, definition, { ...options, agent, rawInput, resolveReceipt: this.resolveReceipt });
  }

  /** Of commands with one name, that of the nearest scope counts. */
  private definitionsFor(agent: Agent): CommandDefinition[] {
    const widestFirst = [this.layers.global, ...this.layers.chainLayers(agent).reverse()];
    const entries = widestFirst.flatMap((layer) => layer.values());
    return [...new Map(entries.map(({ name, value }) => [name, value])).values()];
  }

  private notifyChange(): void {
    emitContained(this.home, ["commands/change"], "commands/change");
  }
}

function createLayer(scope: ScopeKey | undefined): CommandLayer {
  const where =
    scope === undefined
      ? "(for a per-agent variant, mount a command-injected plugin under that agent's `agent.ctx`)"
      : "in this scope";
  return new NamedEntries((name) => new Error(`command "${name}" is already registered ${where}`));
}
