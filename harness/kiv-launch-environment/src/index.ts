export { resolveAgentsHome, resolveKivHome } from "./home.ts";
export {
  createLaunchEnvironmentSnapshot,
  launchEnvironmentOf,
  type LaunchEnvironment,
  type LaunchEnvironmentLayer,
  type LaunchEnvironmentSource,
  type LaunchVariable,
} from "./launch-environment.ts";
