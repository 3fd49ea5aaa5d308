/** What stays the same for longest stands first, so that providers can reuse more of a prompt that they have seen. */
export const SECTION_ORDERS = {
  HARNESS_IDENTITY: 0,
  DEPLOYMENT_PERSONA_PREFIX: 100,
  HARNESS_DEVELOPMENT: 200,
  TOOL_PTY_PANEL: 500,
  MCP_SERVERS: 600,
  PLAN_MODE: 900,
  DEPLOYMENT_PERSONA_SUFFIX: 1000,
} as const;

export const CONTEXT_ORDERS = {
  SUBAGENT_DELEGATION: 0,
} as const;

export type SectionSlot = keyof typeof SECTION_ORDERS;
export type ContextSlot = keyof typeof CONTEXT_ORDERS;

/** What the deployment says about the agent, before and after everything else. */
export const PERSONA_PREFIX_SECTION = "deployment:persona-prefix";
export const PERSONA_SUFFIX_SECTION = "deployment:persona-suffix";
