export { HarnessError, messageOf } from "./harness-error.ts";
