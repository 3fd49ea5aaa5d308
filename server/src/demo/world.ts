import type { Clock } from "@plenvaro/core";
import { type CloudStandIn, cloudFetchOf, createCloudStandIn } from "@plenvaro/stand-ins/cloud";
import { MockRevevConnector } from "@plenvaro/stand-ins/connector";
import { createScriptedModel } from "@plenvaro/stand-ins/runtime";
import type { StandIns } from "../assembly/stand-ins.ts";
import { demoExecution } from "./execution.ts";

const CANCEL_WINDOW_SEC = 5;

/** The outside world of one demo. */
export interface DemoWorld {
  cloud: CloudStandIn;
  /** Each brand has its own shop, customers and mailbox. */
  connectorOf(brand: { id: string; clock: Clock }): MockRevevConnector;
  standIns: StandIns;
}

export function createDemoWorld(): DemoWorld {
  const cloud = createCloudStandIn();
  cloud.services.autopilot = true;
  cloud.chat.script = createScriptedModel({ provider: "plenvaro-cloud", model: "scripted-v1" });

  const connectors = new Map<string, MockRevevConnector>();
  const connectorOf: DemoWorld["connectorOf"] = ({ id, clock }) =>
    connectors.getOrInsertComputed(
      id,
      () => new MockRevevConnector({ clock, random: Math.random, workspace_id: id, requireOAuthClient: false }),
    );
  return {
    cloud,
    connectorOf,
    standIns: {
      cloudFetch: cloudFetchOf(cloud),
      connectOf: connectorOf,
      execution: demoExecution((workspace_id) => connectors.get(workspace_id)),
      cancel_window_sec: CANCEL_WINDOW_SEC,
    },
  };
}
