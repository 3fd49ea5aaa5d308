const RUNTIME_UNHARDENED_REASON = "连接器没有加密它保存的凭据，先不能连接。请重新安装连接器。";
const DOCKER_OPTIONAL_REASON = "连接器没有在运行，现在连不了。到「连接」页看看它的状态。";

export interface ConnectCardInput {
  /** Of the catalogue. One whose `upstream` is "local" keeps its credentials in the server's own store. */
  entry: { planned?: string | undefined; upstream: string };
  secretsAvailable: boolean;
  /** Why the server's store can't be used. */
  vaultReason?: string | undefined;
  runtime: "ready" | "stand_in" | "absent" | "unhardened" | "starting" | "stopped" | "error";
  /** The runtime can be installed here. */
  downloadable: boolean;
}

export interface ConnectCardGate {
  available: boolean;
  requires_runtime: boolean;
  reason?: string;
  /** The runtime is to be installed first. */
  needs_download?: true;
}

/** Whether a person may be offered to connect a service. */
export function connectCardGating({
  entry,
  secretsAvailable,
  vaultReason,
  runtime,
  downloadable,
}: ConnectCardInput): ConnectCardGate {
  const requires_runtime = entry.upstream !== "local";
  const refused = (reason = ""): ConnectCardGate => ({ available: false, requires_runtime, ...(reason && { reason }) });
  if (entry.planned !== undefined) return refused(entry.planned);
  if (!requires_runtime) return secretsAvailable ? { available: true, requires_runtime } : refused(vaultReason);
  if (runtime === "ready" || runtime === "stand_in") return { available: true, requires_runtime };
  if (runtime === "absent" && downloadable) return { available: true, requires_runtime, needs_download: true };
  return refused(runtime === "unhardened" ? RUNTIME_UNHARDENED_REASON : DOCKER_OPTIONAL_REASON);
}
