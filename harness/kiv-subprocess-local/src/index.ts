export { LocalSubprocessRuntime, LocalSubprocessRuntime as default } from "./runtime.ts";
