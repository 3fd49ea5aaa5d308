export { HarnessError } from "./harness-error.ts";
