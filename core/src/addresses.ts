export { clearDohCache, DOH_ENDPOINTS, dohAnswerAddresses, dohLookup } from "./doh.ts";
export { ipv6Hextets } from "./ip-address.ts";
export { allFakeIp, isFakeIpAddress, isPrivateAddress } from "./private-address.ts";
export { createPublicConnector, HostRefusedError } from "./public-connector.ts";
export {
  checkPublicHost,
  FAKE_IP_BLOCKED_NOTE,
  fakeIpVerdict,
  isLocalOrInternalHostname,
  PRIVATE_HOST_NOTE,
} from "./public-host.ts";
