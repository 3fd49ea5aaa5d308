export { connectCardGating, type ConnectCardGate, type ConnectCardInput } from "./connect-card.ts";
export { assertRuntimeHardened, type Hardening, readHealthEncryption } from "./health.ts";
export { hostEnv, type HostEnvInput } from "./host-env.ts";
export {
  type InstallFailureCode,
  type InstallJob,
  type InstallPhase,
  installFailureCode,
  isRunning,
  LocalRuntimeError,
} from "./install-job.ts";
export { createRevevConnectorInstaller, type InstallerOptions, type RevevConnectorInstaller } from "./installer.ts";
export { isVersionDir, localRuntimeLayout, type RuntimeLayout } from "./layout.ts";
export { nodeVersionSatisfies } from "./node-version.ts";
export { type ConnectorRelease, lockedPackageCount, readRelease } from "./release.ts";
export {
  type ControlFile,
  type CurrentFile,
  parseControlFile,
  parseCurrentFile,
  parseSupervisorFile,
  readRuntimeFile,
  type SupervisorFile,
  type SupervisorState,
} from "./runtime-files.ts";
export { localStatus, type RuntimeState, type RuntimeStatus } from "./status.ts";
export { RuntimeSupervisor, type SupervisorOptions } from "./supervisor.ts";
export { defaultVerify, type Verify } from "./verify.ts";
