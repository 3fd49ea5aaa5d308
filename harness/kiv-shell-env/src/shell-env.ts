import type { Agent } from "@quorvane-ai/kiv-agent";
import { type Context, Service } from "@quorvane-ai/trellon";
import { ShellEnvError } from "./shell-env-error.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    shellEnv: ShellEnv;
  }
}

/** Begins the names of all variables by which the harness tells commands of itself. */
export const MANAGED_PREFIX = "KIV_";

const MANAGED_NAME = new RegExp(`^${MANAGED_PREFIX}[A-Z0-9_]+$`);

export type ShellVariables = Readonly<Record<string, string>>;

/** Asked before each command. `agent` is absent when nobody's agent runs it. */
export type ShellEnvContributor = (agent: Agent | undefined) => ShellVariables | Promise<ShellVariables>;

interface Entry {
  readonly name: string;
  readonly contributor: ShellEnvContributor;
}

/** What commands can learn of the harness from their environment. */
export class ShellEnv extends Service {
  private readonly entries = new Set<Entry>();

  constructor(ctx: Context) {
    super(ctx, "shellEnv");
    this.contribute("harness", (agent) => ({ KIV_SHELL: "1", ...(agent && { KIV_SESSION_ID: agent.id }) }));
  }

  /** Adds variables to every command for as long as the calling plugin lives. `name` stands for it in error messages. */
  contribute(name: string, contributor: ShellEnvContributor): () => Promise<void> {
    const entry = { name, contributor };
    return this.ctx.effect(() => {
      this.entries.add(entry);
      return () => this.entries.delete(entry);
    }, `shellEnv.contribute(${name})`);
  }

  /** The variables for one command. Fails when a contribution can't be used. */
  async variablesFor(agent?: Agent): Promise<Record<string, string>> {
    const variables: Record<string, string> = {};
    for (const { name, contributor } of this.entries) {
      for (const [key, value] of Object.entries(await contributor(agent))) {
        assertUsable(name, key, value);
        if (Object.hasOwn(variables, key)) {
          throw new ShellEnvError(`shell-env: "${name}" sets ${key}, which is already set`, "SHELL_ENV_DUPLICATE_KEY");
        }
        variables[key] = value;
      }
    }
    return variables;
  }
}

function assertUsable(name: string, key: string, value: unknown): void {
  if (!MANAGED_NAME.test(key)) {
    const rule = `names are ${MANAGED_PREFIX} and then capital letters, digits and underscores`;
    throw new ShellEnvError(`shell-env: "${name}" sets ${JSON.stringify(key)}; ${rule}`, "SHELL_ENV_INVALID_KEY");
  }
  if (typeof value !== "string" || value.includes("\0")) {
    const rule = "to something else than a text without NUL characters";
    throw new ShellEnvError(`shell-env: "${name}" sets ${key} ${rule}`, "SHELL_ENV_INVALID_VALUE");
  }
}
