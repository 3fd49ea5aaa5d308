/*
 * Builds the table of tools that a role may use in a brand, and derives from it what a run is
 * offered. Two generators yield names with their tools, first the server's own and then those of
 * features. Building the table is synchronous: skills, search and feature modules are awaited
 * inside execute, so they are asked for only when a tool is called.
 */
import type { RunTools, ToolCall, ToolDefinition, ToolResult } from "@plenvaro/contracts/runs";
import type { RoleDefinition } from "@plenvaro/roles";
import type { Brand } from "../../assembly/brand.ts";
import { models } from "../../models/feature.ts";
import { runPort } from "../run-parts.ts";
import { READ_SKILL_DEFINITION, readSkill } from "./read-skill.ts";
import { runWebSearch, WEB_SEARCH_DEFINITION } from "./web-search.ts";

export interface RoleTool {
  definition: ToolDefinition | undefined;
  execute(call: ToolCall): Promise<ToolResult>;
}

/** By name. Offering and executing read the same table, so a run is offered only what can be carried out. */
export function toolsOf(brand: Brand, role: RoleDefinition): Map<string, RoleTool> {
  // Should a feature yield the name of an own tool, the feature's entry replaces it, as a Map
  // keeps the last value for a key.
  return new Map([...ownTools(brand, role), ...featureTools(brand, role)]);
}

export function offeredTools(brand: Brand, role: RoleDefinition): RunTools {
  const tools = toolsOf(brand, role);
  // A tool without a definition drops out here, yet its name stays in allow: two tools of which
  // one has a definition give two names and one definition.
  const definitions = [...tools.values()].flatMap(({ definition }) => definition ?? []);
  return { allow: [...tools.keys()], side_effect_policy: "executor", definitions };
}

function* featureTools(brand: Brand, role: RoleDefinition): Generator<[string, RoleTool]> {
  for (const feature of brand.server.features) {
    for (const [name, tool] of Object.entries(feature.tools ?? {})) {
      const offer = feature.offers?.[name];
      // A missing isServed counts as served; only an explicit false withholds the tool. A tool
      // without an offer is skipped.
      if (!offer?.isFor(role) || offer.isServed?.(brand.server) === false) continue;
      const definition = offer.definition && { name, ...offer.definition };
      yield [name, { definition, execute: async (call) => tool(await brand.use(feature), call) }];
    }
  }
}

function* ownTools(brand: Brand, role: RoleDefinition): Generator<[string, RoleTool]> {
  const skills = runPort(brand, "skills");
  if (skills && role.skills.length > 0) {
    const execute = async (call: ToolCall) => readSkill(await skills(), call);
    yield [READ_SKILL_DEFINITION.name, { definition: READ_SKILL_DEFINITION, execute }];
  }
  const webSearch = runPort(brand, "webSearch");
  if (webSearch && role.web_tools.includes("web_search")) {
    const execute = async (call: ToolCall) =>
      runWebSearch({ search: await webSearch(), gateway: (await brand.use(models)).gateway() }, call);
    yield [WEB_SEARCH_DEFINITION.name, { definition: WEB_SEARCH_DEFINITION, execute }];
  }
}
