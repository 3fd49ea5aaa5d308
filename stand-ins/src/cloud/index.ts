export type { ChannelEnd } from "./channel-end.ts";
export { type ServedCloud, serveCloud } from "./serve-cloud.ts";
