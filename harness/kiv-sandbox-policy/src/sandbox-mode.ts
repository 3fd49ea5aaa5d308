/** How much sandboxed operations may change, from least to most. */
export const SANDBOX_MODES = ["read-only", "workspace-write", "danger-full-access"] as const;

export type SandboxMode = (typeof SANDBOX_MODES)[number];

export function isSandboxMode(value: unknown): value is SandboxMode {
  return (SANDBOX_MODES as readonly unknown[]).includes(value);
}

/** The modes that allow more than the given one: what a call that was denied may ask for. */
export function widerSandboxModes(mode: SandboxMode): readonly SandboxMode[] {
  return SANDBOX_MODES.slice(SANDBOX_MODES.indexOf(mode) + 1);
}
