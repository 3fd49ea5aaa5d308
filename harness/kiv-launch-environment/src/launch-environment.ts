import type { Context } from "@quorvane-ai/trellon";

declare module "@quorvane-ai/trellon" {
  interface Context {
    launchEnvironment: LaunchEnvironment;
  }
}

/** "process" is what the harness was started with; the other two are `.env` files that fill its gaps. */
export type LaunchEnvironmentSource = "process" | "project-env" | "user-env";

export interface LaunchEnvironmentLayer {
  readonly source: LaunchEnvironmentSource;
  /** The `.env` file that the values came from. */
  readonly path?: string;
  readonly values: Readonly<Record<string, string | undefined>>;
}

export interface LaunchVariable {
  readonly value: string;
  readonly source: LaunchEnvironmentSource;
  readonly path?: string;
}

export interface LaunchEnvironment {
  /** The strongest layer first. */
  readonly layers: readonly LaunchEnvironmentLayer[];
  get(name: string): LaunchVariable | undefined;
}

/** Copies the layers, so that later changes of `process.env` don't show. Earlier layers win. */
export function createLaunchEnvironmentSnapshot(layers: readonly LaunchEnvironmentLayer[]): LaunchEnvironment {
  const copies = layers.map((layer) => Object.freeze({ ...layer, values: Object.freeze({ ...layer.values }) }));
  const variables = new Map<string, LaunchVariable>();
  for (const { values, ...origin } of copies) {
    for (const [name, value] of Object.entries(values)) {
      if (value === undefined || variables.has(name)) continue;
      variables.set(name, Object.freeze({ value, ...origin }));
    }
  }
  return Object.freeze({ layers: Object.freeze(copies), get: (name: string) => variables.get(name) });
}

const EMPTY = createLaunchEnvironmentSnapshot([]);

/** What the host was launched with. Empty when the host tells nothing, so that callers need no second path. */
export function launchEnvironmentOf(ctx: Pick<Context, "get">): LaunchEnvironment {
  return ctx.get("launchEnvironment") ?? EMPTY;
}
