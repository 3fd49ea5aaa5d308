// For the program, whose start runs them around the building of a hosted server.
export { ensureCloudModelDefault } from "./cloud-model-default.ts";
export { hostedModeOf, restoreHostedSnapshot, startHostedSnapshotLoop } from "./hosted-instance.ts";
