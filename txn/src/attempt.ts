import type { ExecutionResult } from "@plenvaro/contracts";

export async function attempt(run: () => Promise<ExecutionResult>): Promise<ExecutionResult> {
  try {
    return await run();
  } catch (error) {
    // Nobody can tell whether it failed before the target was reached, or after.
    return { status: "unknown", error: { message: messageOf(error) } };
  }
}

export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
