import { NOT_LINKED } from "../../assembly/cloud-link.ts";
import type { CloudPort } from "../cloud-port.ts";

/** Of the levels from which data can come, the one that is bought here. */
const CLOUD_LEVEL = "plenvaro";
const ALL_OFF = "这项数据的来源都关掉了。去连接页「数据从哪里来」打开「Plenvaro官方数据接口」。";

export type DataLevel = { level: typeof CLOUD_LEVEL } | { level?: undefined; reason: string };

export function dataLevelOf(cloud: Pick<CloudPort, "dataRouteOf" | "linked">, capability: string): DataLevel {
  const { order, disabled } = cloud.dataRouteOf(capability);
  if (!order.includes(CLOUD_LEVEL) || disabled.includes(CLOUD_LEVEL)) return { reason: ALL_OFF };
  return cloud.linked() ? { level: CLOUD_LEVEL } : { reason: NOT_LINKED };
}
