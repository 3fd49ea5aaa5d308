/*
 * Holds the texts by which the output of each rung is read. confine() hands them out with the
 * command line; for a configured runner it takes over the denial texts but replaces the failure
 * rules with the configured signatures.
 */
import type { RunnerFailureRule } from "@quorvane-ai/kiv-sandbox-policy";
import type { Rung } from "./rung.ts";

interface RunnerTraits {
  /** How the system words a denial on this rung, as commands repeat it. */
  readonly denialSignatures: readonly string[];
  readonly failureRules: readonly RunnerFailureRule[];
}

/**
 * The landlock rule has to match landlock-launcher.ts, which begins its message with
 * "kiv-landlock: " and exits with 125.
 */
export const RUNNER_TRAITS: Record<Rung, RunnerTraits> = {
  bwrap: {
    denialSignatures: ["Read-only file system"],
    failureRules: [{ fatalSignatures: ["bwrap: "], allowedExitCodes: [1] }],
  },
  landlock: {
    denialSignatures: ["Permission denied"],
    failureRules: [{ fatalSignatures: ["kiv-landlock: "], allowedExitCodes: [125] }],
  },
  seatbelt: {
    denialSignatures: ["Operation not permitted"],
    failureRules: [{ fatalSignatures: ["sandbox-exec: "] }],
  },
  "windows-acl": {
    denialSignatures: ["Access is denied", "Access to the path", "PermissionDenied"],
    failureRules: [{ fatalSignatures: ["kiv-sandbox-windows-acl: "] }],
  },
};
