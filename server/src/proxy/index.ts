// The way out of this machine, for the features that download or start programs.
export { openDownload } from "./download.ts";
export { pickProxyEnv } from "./proxy-address.ts";
export { createSystemProxyReader } from "./system-proxy.ts";
export { wayOut } from "./way-out.ts";
