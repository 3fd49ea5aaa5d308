import { AnonymousEntries, NamedEntries } from "@quorvane-ai/kiv-scope";
import type { RegisterOptions, ToolDefinition } from "./tool-definition.ts";

/** Which names a scope lets in from outside. With both lists, a name has to pass both. */
export interface ToolFilter {
  readonly allow?: readonly string[];
  readonly deny?: readonly string[];
}

export interface ToolRegistration extends RegisterOptions {
  readonly definition: ToolDefinition;
  /** False: the arguments are described in a way that can't be checked here. The tool does it. */
  readonly checksArguments: boolean;
}

type Admits = (name: string) => boolean;

/** The tools of one scope, or of everybody. */
export class ToolLayer {
  readonly tools: NamedEntries<ToolRegistration>;
  private readonly restrictions = new AnonymousEntries<Admits>();

  constructor(isGlobal: boolean) {
    const hint = isGlobal
      ? " (for a per-agent variant, register through that agent's `agent.ctx` instead)"
      : " in this scope";
    this.tools = new NamedEntries((name) => new Error(`tool "${name}" is already registered${hint}`));
  }

  restrict({ allow, deny }: ToolFilter): () => void {
    const allowed = allow && new Set(allow);
    const denied = new Set(deny);
    return this.restrictions.append((name) => (allowed?.has(name) ?? true) && !denied.has(name));
  }

  /** Whether a tool from outside may be seen here. */
  admits(name: string): boolean {
    return this.restrictions.isEmpty() || this.restrictions.values().every((admits) => admits(name));
  }

  isEmpty(): boolean {
    return this.tools.isEmpty() && this.restrictions.isEmpty();
  }
}
