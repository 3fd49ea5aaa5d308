import type { InactiveEntry, InactiveOutcome } from "@quorvane-ai/trellon-plugin-loader";
import { formatActivationError, namesOf } from "./activation-errors.ts";
import type { StartupComposition } from "./startup-composition.ts";

/** An entry that should run and doesn't. */
export interface StartupEntry {
  readonly id: string;
  readonly module: string;
  readonly required: boolean;
  readonly fiberState: string | undefined;
  readonly outcome: InactiveOutcome;
}

/** A plugin without which the harness is of no use didn't start. The message is the diagnosis for the terminal. */
export class StartupError extends Error {
  override readonly name = "StartupError";
  declare readonly entries: readonly StartupEntry[];
  /** What was mounted, noted while it still was. */
  declare composition: StartupComposition | undefined;
  /** What the harness was told to run, and what it logged. */
  declare startup: unknown;

  constructor(message: string, entries: readonly StartupEntry[]) {
    const failures = entries.flatMap(({ outcome }) => (outcome.kind === "failed" ? [outcome.error] : []));
    super(message, failures.length === 0 ? {} : { cause: new AggregateError(failures, "Plugin activation failures") });
    // Listings of the error stay short; the full report shows hidden members as well.
    for (const [name, value] of Object.entries({ entries, composition: undefined, startup: undefined })) {
      Object.defineProperty(this, name, { value, writable: true, enumerable: false });
    }
  }
}

export function startupDiagnostic(
  binName: string,
  failures: readonly InactiveEntry[],
  required: ReadonlySet<unknown>,
): string {
  const requiredCount = failures.filter(({ entry }) => required.has(entry)).length;
  const plugins = requiredCount === 1 ? "plugin" : "plugins";
  const labelled = failures.map(({ entry, outcome }) => ({
    outcome,
    module: entry.options.name,
    isRequired: required.has(entry),
    label: required.has(entry) ? `${entry.options.id} (required)` : entry.options.id,
  }));
  const lines = [`${binName}: startup failed: ${requiredCount} required ${plugins} did not activate`];

  const failed = labelled.flatMap(({ outcome, ...row }) => (outcome.kind === "failed" ? [{ ...row, outcome }] : []));
  if (failed.length > 0) lines.push("", `Failed plugins (${failed.length}):`);
  for (const { label, module, outcome } of failed) {
    const detail = formatActivationError(outcome.error).split("\n");
    lines.push(`  ${label}`, `    Package: ${module}`, ...detail.map((line) => `    ${line}`));
  }

  const pending = labelled.flatMap(({ outcome, ...row }) => (outcome.kind === "pending" ? [{ ...row, outcome }] : []));
  if (pending.length > 0) {
    const width = Math.max("Plugin".length, ...pending.map(({ label }) => label.length)) + 2;
    lines.push("", `Plugins waiting for services (${pending.length}):`, `  ${"Plugin".padEnd(width)}Missing services`);
    for (const { label, outcome } of pending.toSorted((a, b) => Number(b.isRequired) - Number(a.isRequired))) {
      lines.push(`  ${label.padEnd(width)}${namesOf(outcome.missing)}`);
    }
  }
  return lines.join("\n");
}
