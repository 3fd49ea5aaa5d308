export {
  MANAGED_PREFIX,
  ShellEnv,
  ShellEnv as default,
  type ShellEnvContributor,
  type ShellVariables,
} from "./shell-env.ts";
export { ShellEnvError } from "./shell-env-error.ts";
