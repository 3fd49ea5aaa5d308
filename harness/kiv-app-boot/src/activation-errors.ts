import type { InactiveEntry } from "@quorvane-ai/trellon-plugin-loader";

/** An error with everything that it was caused by, a text each. Errors that refer to each other are listed once. */
export function formatActivationError(error: unknown, stacks = true): string {
  const seen = new Set<Error>();
  const parts: string[] = [];
  const visit = (value: unknown): void => {
    if (!(value instanceof Error)) {
      parts.push(String(value));
      return;
    }
    if (seen.has(value)) return;
    seen.add(value);
    parts.push(stacks ? (value.stack ?? value.message) : String(value));
    if (value.cause !== undefined) visit(value.cause);
    if (value instanceof AggregateError) value.errors.forEach(visit);
  };
  visit(error);
  return parts.join("\n");
}

/** One entry that didn't start, for a list of them. */
export function inactiveDiagnostic({ entry, outcome }: InactiveEntry, stacks = true): string {
  const detail =
    outcome.kind === "failed"
      ? formatActivationError(outcome.error, stacks)
      : `pending (waiting for ${outcome.missing.length === 1 ? "service" : "services"}: ${namesOf(outcome.missing)})`;
  return `${entry.options.id} (${entry.options.name}): ${detail}`;
}

export function namesOf(services: readonly string[]): string {
  return services.join(", ") || "unknown";
}
