export { SandboxPwshExecutor as default } from "./pwsh-executor.ts";
