export { type BackendStandIns, startBackendStandIns } from "./backend-stand-ins.ts";
