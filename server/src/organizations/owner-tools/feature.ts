/*
 * Offers the owner's agent two tools and connects them to the brand's current data. Positions and
 * active roles come from the organizations feature, connections from a slot that another feature
 * fills in. Both tools hand the whole call to the same executor, which tells them apart by name.
 */
import { OWNER_ROLE_ID } from "@plenvaro/roles";
import type { Brand } from "../../assembly/brand.ts";
import { defineFeature, type Feature } from "../../assembly/feature.ts";
import type { ToolOffer } from "../../runs/run-part.ts";
import { organizations } from "../feature.ts";
import type { ConnectionReaders, OwnerToolExecutor } from "./owner-tool-executor.ts";
import { OWNER_CONNECTIONS_TOOL, OWNER_POSITIONS_TOOL } from "./owner-tool-names.ts";

/** For the feature of connections to fill in its `start`. */
export interface OwnerToolSlots {
  connectionsOf?(brand: Brand): ConnectionReaders;
}

/** Two tools that only read, with which the owner's agent answers who does what and what is connected. */
export const ownerTools: Feature<OwnerToolExecutor, OwnerToolSlots> = defineFeature({
  name: "owner-tools",
  start: (): OwnerToolSlots => ({}),
  async install(brand): Promise<OwnerToolExecutor> {
    const { createOwnerToolExecutor } = await import("./owner-tool-executor.ts");
    const org = await brand.use(organizations);
    // Looked up at each call and not once at install, so a slot filled in later still counts.
    // While it is empty this gives undefined, and the executor answers that the directory isn't
    // ready.
    const connections = () => brand.server.shared(ownerTools).connectionsOf?.(brand);
    return createOwnerToolExecutor({
      positions: () => org.positionViews(),
      directory: () => connections()?.directory(),
      gaps: (role_ids) => connections()?.gaps(role_ids),
      // Several assignments can carry the same role. Views for roles a, b and a give [a, b], so no
      // role is asked about twice.
      activeRoleIds: () => [...new Set(org.assignmentViews().map(({ role_id }) => role_id))],
    });
  },
  tools: {
    [OWNER_POSITIONS_TOOL]: (execute, call) => execute(call),
    [OWNER_CONNECTIONS_TOOL]: (execute, call) => execute(call),
  },
  offers: {
    [OWNER_POSITIONS_TOOL]: forOwners("列出这个品牌的全部岗位：各有哪些职责、谁在做、管多大范围，哪些还没人。只读。"),
    [OWNER_CONNECTIONS_TOOL]: forOwners(
      "列出这个品牌已经连上的服务、哪些连接出了错，以及在用的职责还缺哪些连接。只读。",
    ),
  },
});

function forOwners(description: string): ToolOffer {
  return {
    definition: { description, input_schema: { type: "object", properties: {} } },
    // This decides only who is offered the tool. The executor checks the actor's role again for
    // itself.
    isFor: ({ id }) => id === OWNER_ROLE_ID,
  };
}
