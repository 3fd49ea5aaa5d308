import type { SandboxMode } from "./sandbox-mode.ts";

/** The line by which the model learns that the sandbox denied something. */
export function sandboxDenialMarker(mode: SandboxMode): string {
  return `[sandbox: file access denied under ${mode} mode]`;
}

/** Follows the denial marker where the model may ask for another mode. */
export function escalationHintMarker(kind: "command"): string {
  return `[sandbox: if the ${kind} needs this access, call again with sandbox_permissions set to the mode it needs and a one-sentence justification]`;
}

/** Whether a command that ended like this was denied something: it failed, and said so in one of the known ways. */
export function matchesSignature(exitCode: number | null, stderr: string, signatures: readonly string[]): boolean {
  if (exitCode === null || exitCode === 0) return false;
  const text = stderr.toLowerCase();
  return signatures.some((signature) => signature.trim() !== "" && text.includes(signature.toLowerCase()));
}
