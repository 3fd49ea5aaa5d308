import { addAssist } from "./assist.ts";
import { addContent } from "./content.ts";
import { addHosting, addStandby } from "./copies.ts";
import { addFeedback } from "./feedback.ts";
import { CloudFrame } from "./frame.ts";
import { addTeam } from "./team.ts";

export type CloudStandIn = ReturnType<typeof createCloudStandIn>;

/** The Plenvaro cloud, in memory. Each service adds its routes to the frame, and gives what a test may see and do. */
export function createCloudStandIn() {
  const frame = new CloudFrame();
  return {
    frame,
    content: addContent(frame),
    snapshots: addHosting(frame),
    standbyCopies: addStandby(frame),
    team: addTeam(frame),
    assistSessions: addAssist(frame),
    feedback: addFeedback(frame),
  };
}
