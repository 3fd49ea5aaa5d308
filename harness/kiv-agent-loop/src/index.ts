export { AgentLoop, AgentLoop as default } from "./agent-loop.ts";
export {
  CONFIGURED_AGENT_IDENTITIES_KEY,
  type ConfiguredAgent,
  type ConfiguredAgentIdentities,
  type ConfiguredAgentIdentity,
} from "./config.ts";
