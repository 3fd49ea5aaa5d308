import { CloudFrame } from "./frame.ts";

export type CloudStandIn = ReturnType<typeof createCloudStandIn>;

/** The Plenvaro cloud, in memory. Each service adds its routes to the frame, and gives what a test may see and do. */
export function createCloudStandIn() {
  const frame = new CloudFrame();
  return {
    frame,
  };
}
