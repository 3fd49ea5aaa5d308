// For those who report a model's failures without loading the plugin framework.
export { errorChain } from "./error-chain.ts";
export { LlmError } from "./llm-error.ts";
