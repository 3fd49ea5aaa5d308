import type { InactiveEntry } from "@quorvane-ai/trellon-plugin-loader";

/** Where the harness's packages are. */
const INSTALLATION = new URL("../..", import.meta.url).href;

/** An error with everything that it was caused by, a text each. Errors that refer to each other are told once. */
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
    parts.push(stacks ? outsideTrace(value) : String(value));
    if (value.cause !== undefined) visit(value.cause);
    if (value instanceof AggregateError) value.errors.forEach(visit);
  };
  visit(error);
  return parts.join("\n");
}

/** An error with the places in plugins from outside. Those in the harness and the runtime tell their authors nothing. */
function outsideTrace({ stack, message }: Error): string {
  const isInside = (line: string): boolean =>
    /^ +at /.test(line) && (!/:\d+\)?$/.test(line) || line.includes("node:") || line.includes(INSTALLATION));
  const lines = stack?.split("\n").filter((line) => !isInside(line));
  return lines?.join("\n") ?? message;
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
