export type ChildVariables = Record<string, string | undefined>;

const HARNESS_PREFIXES = ["KIV_", "QUORVANE_", "PLENVARO_"];

const withheld = new Set<string>();
const layers = new Set<() => Readonly<ChildVariables>>();

/**
 * Keeps a variable of the harness from every program started from now on. Whoever takes a secret from the environment
 * calls this with the variable's name.
 */
export function withholdFromChildren(name: string): void {
  withheld.add(name.toUpperCase());
}

/**
 * Lays variables over what every child inherits and under what its caller gives it. They are asked for at every start.
 * The function returned takes them away again.
 */
export function layChildVariables(variables: () => Readonly<ChildVariables>): () => void {
  // A fresh closure, so that the same one can be laid twice and taken away once.
  const layer = (): Readonly<ChildVariables> => variables();
  layers.add(layer);
  return () => void layers.delete(layer);
}

/** A copy of the harness's own environment without its settings and secrets. */
export function scrubbedParentEnv(): Record<string, string> {
  const env: Record<string, string> = {};
  for (const [name, value] of Object.entries(process.env)) {
    if (value !== undefined && !isPrivate(name.toUpperCase())) env[name] = value;
  }
  return env;
}

function isPrivate(upperName: string): boolean {
  return withheld.has(upperName) || HARNESS_PREFIXES.some((prefix) => upperName.startsWith(prefix));
}

/**
 * The environment of a child program: the scrubbed one, the laid variables, then `extra`. A variable whose value is
 * absent is missing in the program.
 */
export function childEnv(
  extra: Readonly<ChildVariables> = {},
  platform: NodeJS.Platform = process.platform,
): ChildVariables {
  const env: ChildVariables = scrubbedParentEnv();
  for (const layer of layers) overlay(env, layer(), platform);
  overlay(env, extra, platform);
  return env;
}

function overlay(env: ChildVariables, variables: Readonly<ChildVariables>, platform: NodeJS.Platform): void {
  if (platform !== "win32") {
    Object.assign(env, variables);
    return;
  }
  // Windows knows one variable under every spelling. The spelling given last stays.
  for (const [name, value] of Object.entries(variables)) {
    for (const known of Object.keys(env)) {
      if (known.toUpperCase() === name.toUpperCase()) delete env[known];
    }
    env[name] = value;
  }
}
