export { extractDoorbellTokenFromAddress } from "./addresses.ts";
export {
  type BridgeOptions,
  createCloudDoorbellBridge,
  DOORBELL_FILE_FORM,
  type DoorbellEvent,
} from "./cloud-bridge.ts";
export { createDoorbellMailboxStandIn } from "./stand-in.ts";
