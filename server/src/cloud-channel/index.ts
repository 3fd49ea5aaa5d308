// What the team tunnel and remote assist share: a socket to the cloud, through which visitors reach this server.
export { Channel, type ChannelOptions } from "./channel.ts";
export { type Admission, headersNamed, refusal, type Visit } from "./exchanges.ts";
export { socketCloudBase } from "./socket-cloud-base.ts";
export { isApiPath, isEvasivePath, routedPathOf } from "./visited-path.ts";
