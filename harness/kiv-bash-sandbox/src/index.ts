export { SandboxBashExecutor, SandboxBashExecutor as default } from "./bash-executor.ts";
export { classifyDenial } from "./confined-launch.ts";
export { SandboxPwshExecutor } from "./pwsh-executor.ts";
