import {
  escalationHintMarker,
  sandboxDenialMarker,
  type SandboxMode,
  widerSandboxModes,
} from "@quorvane-ai/kiv-sandbox-policy";
import type { SandboxRecord } from "@quorvane-ai/kiv-shell";

/** The modes that a command may ask for after this one has denied it something. */
export function escalationModes(sandbox: Pick<SandboxRecord, "mode"> | undefined): readonly SandboxMode[] {
  return sandbox ? widerSandboxModes(sandbox.mode) : [];
}

export function denialNotes(
  sandbox: Pick<SandboxRecord, "mode" | "denied"> | undefined,
  modes: readonly SandboxMode[],
): string[] {
  if (!sandbox?.denied) return [];
  return [sandboxDenialMarker(sandbox.mode), ...(modes.length > 0 ? [escalationHintMarker("command")] : [])];
}

/** For jobs. A call in the foreground fails when the sandbox does. */
export function jobSandboxNotes(sandbox: SandboxRecord | undefined, modes: readonly SandboxMode[]): string[] {
  if (!sandbox?.runnerFailed) return denialNotes(sandbox, modes);
  return [
    `[sandbox: the sandbox runner itself failed under ${sandbox.mode} mode — the command did not run; this is a sandbox problem, not a command failure]`,
  ];
}
