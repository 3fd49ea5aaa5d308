import { type Context, fiberStateName } from "@quorvane-ai/trellon";
import { inactiveDiagnostic } from "./activation-errors.ts";
import { bootstrapIncludeOf } from "./root-include.ts";
import { startupDiagnostic, StartupError } from "./startup-error.ts";

/** The front ends: without the one that its profile has, a harness has nobody to talk to. */
const REQUIRED_ENTRY_IDS = new Set(["headless"]);

/** Fails when a plugin didn't start that has to. Of others it only warns. Asked once all entries are at rest. */
export function auditStartupEntries(
  ctx: Context,
  warn: (text: string) => void = (text) => process.stderr.write(text),
): void {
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
    throw new StartupError(startupDiagnostic(inactive, required), entries);
  }
  if (inactive.length === 0) return;
  const plugins = inactive.length === 1 ? "1 plugin" : `${inactive.length} plugins`;
  const lines = inactive.map((entry) => `  ${inactiveDiagnostic(entry)}\n`);
  warn(`kiv: warning: ${plugins} did not start:\n${lines.join("")}`);
}
