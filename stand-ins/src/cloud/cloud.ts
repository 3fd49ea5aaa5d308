/*
 * Assembles the cloud: one frame is created, and each add function hangs its routes on it and
 * hands back its own state or controls. Each call builds a new frame and wallet, so two clouds
 * share neither.
 */
import { addSignIn } from "./accounts/sign-in.ts";
import { addAssist } from "./assist.ts";
import { addChat } from "./chat.ts";
import { addContent } from "./content.ts";
import { addHosting, addStandby } from "./copies.ts";
import { addCreators, addData } from "./data/routes.ts";
import { addSearch } from "./data/search.ts";
import { addFeedback } from "./feedback.ts";
import { CloudFrame } from "./frame.ts";
import { addWallet } from "./money/wallet.ts";
import { addServices } from "./services/routes.ts";
import { addTeam } from "./team.ts";

/**
 * Follows the returned object, so a service added there appears in the type by itself.
 */
export type CloudStandIn = ReturnType<typeof createCloudStandIn>;

/** The Plenvaro cloud, in memory. Each service adds its routes to the frame, and gives what a test may see and do. */
export function createCloudStandIn() {
  const frame = new CloudFrame();
  // Comes before the services that charge: they all get this one wallet, so credits spent in one
  // are missing in the others.
  const wallet = addWallet(frame);
  addSearch(frame, wallet);
  return {
    frame,
    content: addContent(frame),
    snapshots: addHosting(frame),
    standbyCopies: addStandby(frame),
    team: addTeam(frame),
    assistSessions: addAssist(frame),
    feedback: addFeedback(frame),
    signIn: addSignIn(frame),
    wallet,
    chat: addChat(frame, wallet),
    data: addData(frame, wallet),
    creators: addCreators(frame, wallet),
    services: addServices(frame, wallet),
  };
}
