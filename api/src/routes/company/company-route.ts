import type { Actor } from "@plenvaro/contracts";
import { refuseRuntimeToken } from "../../gateway/guards.ts";
import { route } from "../../gateway/route.ts";
import { orgRouteKinds } from "../org/org-requests.ts";

/** Routes whose port decides who may do what. They take a person's word, and never a run's token. */
export function personalRoutes<Port>(
  portOf: (actor: Actor) => Promise<Port>,
): ReturnType<typeof orgRouteKinds<Port>>["forMembers"] {
  const { forMembers } = orgRouteKinds(portOf);
  return (declaration, answer) => {
    const open = forMembers(declaration, answer);
    return route({ ...open.declaration, tag: "organization" }, (context, deps) => {
      refuseRuntimeToken(context);
      return open.handler(context, deps);
    });
  };
}
