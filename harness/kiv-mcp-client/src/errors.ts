import { HarnessError } from "@quorvane-ai/kiv-error";

/** A failure that is the bridge's own finding, or one of a server with the credentials masked. */
export class McpLocalError extends HarnessError {
  constructor(message: string, code = "MCP_FAILED") {
    super(message, code);
  }
}

/** Stops waiting for the work, which itself goes on. The timer doesn't keep the process alive. */
export async function withDeadline<T>(work: Promise<T>, ms: number, message: string): Promise<T> {
  const expiry = Promise.withResolvers<never>();
  const timer = setTimeout(() => expiry.reject(new McpLocalError(message, "MCP_TIMEOUT")), Math.max(ms, 1)).unref();
  try {
    return await Promise.race([work, expiry.promise]);
  } finally {
    clearTimeout(timer);
  }
}

/** An error with all its causes, in one line. */
export function describeError(error: unknown): string {
  const chain = new Set([error]);
  for (const link of chain) if (link instanceof Error && link.cause !== undefined) chain.add(link.cause);
  const head = error instanceof McpLocalError ? error.message : String(error);
  return [head, ...[...chain].slice(1).map(describeCause)].join(", cause: ");
}

function describeCause(cause: unknown): string {
  if (!(cause instanceof Error)) return String(cause);
  const { name, message } = cause;
  // A refused connection can have only a code.
  if (message === "" || message === "Error")
    return "code" in cause && typeof cause.code === "string" ? cause.code : name;
  return name === "Error" ? message : `${name}: ${message}`;
}
