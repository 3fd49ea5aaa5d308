export interface HostEnvInput {
  port: number;
  dataDir: string;
  encryptionKey: string;
  adminToken: string;
  /** Names, separated by commas, that may resolve to reserved addresses. */
  trustedHosts?: string | undefined;
}

/** What the host process is told. */
export function hostEnv({
  port,
  dataDir,
  encryptionKey,
  adminToken,
  trustedHosts,
}: HostEnvInput): Record<string, string> {
  const trusted = trustedHosts?.trim();
  return {
    PLENVARO_OC_PORT: String(port),
    REVEV_CONNECT_DATA_DIR: dataDir,
    REVEV_CONNECT_ENCRYPTION_KEY: encryptionKey,
    REVEV_CONNECT_ADMIN_TOKEN: adminToken,
    REVEV_CONNECT_BLOCKED_PROXIES: "*",
    // Windows has no signal to ask with: closing its input asks the host to finish.
    PLENVARO_STOP_ON_STDIN_END: "1",
    ...(trusted && { REVEV_CONNECT_EGRESS_TRUSTED_HOSTS: trusted }),
  };
}
