/*
 * Models one installation as a record whose phase moves from "preparing" to "installed" or
 * "failed", and sorts the many error codes that can end it into a few for whoever shows the
 * failure.
 */
import { HarnessError } from "@quorvane-ai/kiv-error";

/** A request that can't be carried out now. */
export class LocalRuntimeError extends HarnessError {
  declare readonly code: "conflict" | "not_installed" | "busy";
}

export type InstallPhase = "preparing" | "installing" | "verifying" | "installed" | "failed";

export interface InstallJob {
  phase: InstallPhase;
  version: string;
  started_at: string;
  /** Packages so far, of `total`. */
  fetched: number;
  total: number;
  /** Of a failed one. */
  code?: InstallFailureCode;
  detail?: string;
}

export type InstallFailureCode =
  | "cancelled"
  | "integrity"
  | "network"
  | "permission"
  | "disk_full"
  | "unsupported_node"
  | "verify_failed"
  | "failed";

/**
 * Whatever isn't one of the two final phases counts as running, a phase added later as well.
 */
export function isRunning({ phase }: InstallJob): boolean {
  return phase !== "installed" && phase !== "failed";
}

const BY_CODE: ReadonlyMap<string, InstallFailureCode> = new Map([
  ["CANCELLED", "cancelled"],
  ["EINTEGRITY", "integrity"],
  ["bad_archive", "integrity"],
  ["network", "network"],
  ["ENOTFOUND", "network"],
  ["ETIMEDOUT", "network"],
  ["ECONNRESET", "network"],
  ["ECONNREFUSED", "network"],
  ["EACCES", "permission"],
  ["EPERM", "permission"],
  ["EROFS", "permission"],
  ["disk", "permission"],
  ["ENOSPC", "disk_full"],
  ["UNSUPPORTED_NODE", "unsupported_node"],
  ["VERIFY_FAILED", "verify_failed"],
]);

/**
 * An exact match, so "ENOSPC" gives "disk_full"; an unlisted code or none gives "failed".
 */
export function installFailureCode(code: string | undefined): InstallFailureCode {
  return BY_CODE.get(code ?? "") ?? "failed";
}
