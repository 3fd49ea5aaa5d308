import { type Context, fiberStateName } from "@quorvane-ai/trellon";
import { inactiveDiagnostic } from "./activation-errors.ts";
import { BootError } from "./boot-error.ts";
import { bootstrapIncludeOf } from "./root-include.ts";
import { startupDiagnostic, StartupError } from "./startup-error.ts";

/** The front ends: without the one that its profile has, a harness has nobody to talk to. */
const REQUIRED_ENTRY_IDS = new Set(["headless"]);

/** Where the harness's packages are. */
const INSTALLATION = new URL("../..", import.meta.url).href;

/** Fails when a plugin didn't start that has to. Of others it only warns. */
export async function auditStartupEntries(
  ctx: Context,
  binName: string,
  warn: (text: string) => void = (text) => process.stderr.write(text),
): Promise<void> {
  await ctx.loader.await();
  const inactive = ctx.loader.inactive();
  const required = new Set(
    inactive
      .map(({ entry }) => entry)
      .filter((entry) => entry === bootstrapIncludeOf(ctx) || REQUIRED_ENTRY_IDS.has(entry.options.id)),
  );
  if (required.size > 0) {
    const entries = inactive.map(({ entry, outcome }) => ({
      id: entry.id,
      module: entry.options.name,
      required: required.has(entry),
      fiberState: entry.fiber && fiberStateName(entry.fiber.state),
      outcome,
    }));
    throw new StartupError(startupDiagnostic(binName, inactive, required), entries);
  }
  assertFrontEndIsOn(ctx, binName);
  if (inactive.length === 0) return;
  const plugins = inactive.length === 1 ? "1 plugin" : `${inactive.length} plugins`;
  const lines = inactive.map((entry) => `  ${withoutOwnFrames(inactiveDiagnostic(entry))}\n`);
  warn(`${binName}: warning: ${plugins} did not start:\n${lines.join("")}`);
}

/** A row that is switched off doesn't count as inactive, and the other plugins could keep the process alive for ever. */
function assertFrontEndIsOn(ctx: Context, binName: string): void {
  const off = ctx.loader.entries().find(({ disabled, options }) => disabled && REQUIRED_ENTRY_IDS.has(options.id));
  if (!off) return;
  const message = `startup failed: the front end's row "${off.options.id}" is disabled; switch it on again`;
  throw new BootError(binName, message, "INVALID_PROFILE");
}

/** A warning comes at every start, and keeps only the places of a trace that lie in plugins from outside. */
function withoutOwnFrames(text: string): string {
  const isOwn = (line: string): boolean =>
    /^ +at /.test(line) && (!/:\d+\)?$/.test(line) || line.includes("node:") || line.includes(INSTALLATION));
  return text
    .split("\n")
    .filter((line) => !isOwn(line))
    .join("\n");
}
