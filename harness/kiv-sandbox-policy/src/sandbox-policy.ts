import { isAbsolute } from "node:path";
import type { SandboxMode } from "./sandbox-mode.ts";

/** What one sandboxed operation may change. */
export interface SandboxPolicy {
  readonly mode: SandboxMode;
  /** Absolute. What "workspace-write" lets an operation write to. */
  readonly workspaceRoot: string;
  /** Absolute, without repetitions. Absent when there are none. */
  readonly additionalWritableRoots?: readonly string[];
}

/** The directories that an operation may write to. Of no meaning without a sandbox. */
export function writableRootsOf({ mode, workspaceRoot, additionalWritableRoots = [] }: SandboxPolicy): string[] {
  return mode === "read-only" ? [] : [workspaceRoot, ...additionalWritableRoots];
}

/** The list as a policy holds it. One bad entry refuses all. */
export function resolveAdditionalWritableRoots(roots: readonly string[] | undefined): readonly string[] | undefined {
  if (roots === undefined || roots.length === 0) return undefined;
  if (roots.some((root) => !isAbsolute(root) || root.includes("\0"))) {
    throw new TypeError(
      "sandbox-policy: writable directories must be absolute execution-world paths without NUL bytes",
    );
  }
  return Object.freeze([...new Set(roots)]);
}

/** What the model is told of a policy. */
export function renderPolicyContext({ mode, workspaceRoot, additionalWritableRoots }: SandboxPolicy): string {
  const current = `Current KIV file policy: ${mode}.`;
  switch (mode) {
    case "read-only":
      return `${current} Any available operation enforced by the KIV file sandbox cannot modify files in the standing mode. Do not refuse a required modification from this policy alone: try an available tool normally and follow any denial and escalation guidance it returns.`;
    case "workspace-write": {
      const extra = additionalWritableRoots?.length
        ? ` Additional writable directories: ${JSON.stringify(additionalWritableRoots)}. On Windows, these additional grants apply to file tools only, not sandboxed processes.`
        : "";
      return `${current} Any available operation enforced by the KIV file sandbox may modify files under the session workspace: ${JSON.stringify(workspaceRoot)}.${extra} Some platform temporary areas may also be writable.`;
    }
    case "danger-full-access":
      return `${current} The KIV file sandbox does not restrict file modifications by available operations.`;
  }
}
