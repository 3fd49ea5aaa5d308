/*
 * Reduces the install job, the server's files, the supervisor's report and the health answer to
 * one status; the first check that applies wins.
 */
import type { Hardening } from "./health.ts";
import { isRunning, type InstallJob } from "./install-job.ts";
import type { ControlFile, CurrentFile, SupervisorFile } from "./runtime-files.ts";

export type RuntimeStatus = "downloading" | "not_installed" | "stopped" | "starting" | "ready" | "error";

export interface RuntimeState {
  job?: InstallJob | undefined;
  current?: CurrentFile | undefined;
  desired?: ControlFile["desired"] | undefined;
  supervisor?: SupervisorFile | undefined;
}

/** After so many starts in vain, waiting alone won't help. */
const HOPELESS_ATTEMPTS = 3;

export function localStatus(
  { job, current, desired, supervisor }: RuntimeState,
  hardened: Hardening | undefined,
): RuntimeStatus {
  if (job && isRunning(job)) return "downloading";
  // A failed installation shows only while no version is live.
  if (!current) return job?.phase === "failed" ? "error" : "not_installed";
  if (desired === "stop") return "stopped";
  // A health answer outweighs whatever the supervisor reports; one that is "unhardened" counts as
  // an error.
  if (hardened) return hardened === "ready" ? "ready" : "error";
  if (!supervisor) return "starting";
  if (supervisor.state === "failed") return "error";
  // Two starts in vain in "backoff" still give "starting", the third "error".
  if (supervisor.state === "backoff" && supervisor.attempts >= HOPELESS_ATTEMPTS) return "error";
  return supervisor.state === "stopped" ? "stopped" : "starting";
}
