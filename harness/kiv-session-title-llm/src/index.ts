export { resolveSessionTitleLlmConfig, type SessionTitleLlmConfig } from "./config.ts";
export { generateTitle } from "./title-call.ts";
