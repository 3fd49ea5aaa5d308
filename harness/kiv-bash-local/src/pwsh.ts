export { PwshLocalExecutor as default } from "./pwsh-executor.ts";
