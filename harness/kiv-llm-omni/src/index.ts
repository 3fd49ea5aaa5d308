export { OmniAdapter } from "./adapter.ts";
export type { RequestDescription } from "./call/request-headers.ts";
export { supportedProtocols } from "./client.ts";
export { Config } from "./config.ts";
export { apply, inject, name } from "./plugin.ts";
export { profileReader } from "./routes/profiles.ts";
export { recordKeyFor } from "./setup/credential-store.ts";
