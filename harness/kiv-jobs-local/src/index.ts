export { LocalJobRegistry, LocalJobRegistry as default } from "./local-job-registry.ts";
