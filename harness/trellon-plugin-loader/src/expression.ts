import { homedir } from "node:os";
import type { Context } from "@quorvane-ai/trellon";
import { isPlainRecord } from "@quorvane-ai/trellon-volatile";

/** A value that a config file writes as code, with the YAML tag `!!js`. */
export interface JsExpr {
  __jsExpr: string;
}

export function isJsExpr(value: unknown): value is JsExpr {
  return isPlainRecord(value) && typeof value["__jsExpr"] === "string";
}

type Scope = [ctx: Context, env: NodeJS.ProcessEnv, home: string, cwd: string];
type Compile = new (...parametersAndBody: string[]) => (...scope: Scope) => Promise<unknown>;
const AsyncFunction = (async () => {}).constructor as Compile;

/** Runs the expression's code. It sees `ctx`, `env`, `home` (the person's home directory) and `cwd`, and may await. */
export async function evaluate(ctx: Context, expression: JsExpr): Promise<unknown> {
  const source = expression.__jsExpr;
  try {
    const run = new AsyncFunction("ctx", "env", "home", "cwd", `return (${source}\n)`);
    return await run(ctx, process.env, homedir(), process.cwd());
  } catch (error) {
    const reason = error instanceof Error ? error.message : String(error);
    throw new Error(`config expression "${source.trim()}" failed: ${reason}`, { cause: error });
  }
}

/** A copy of a config value in which every expression is replaced by its result. */
export async function interpolate(ctx: Context, value: unknown): Promise<unknown> {
  if (isJsExpr(value)) return evaluate(ctx, value);
  if (Array.isArray(value)) return Promise.all(value.map((item) => interpolate(ctx, item)));
  if (!isPlainRecord(value)) return value;
  const members = Object.entries(value).map(async ([key, member]) => [key, await interpolate(ctx, member)] as const);
  return Object.fromEntries(await Promise.all(members));
}
