export type { ChannelEnd } from "./channel-end.ts";
export { cloudFetchOf } from "./cloud-fetch.ts";
export { type CloudStandIn, createCloudStandIn } from "./cloud.ts";
export { enterSampleUsage } from "./money/sample-usage.ts";
export { type ServedCloud, serveCloud } from "./serve-cloud.ts";
