import type { Route } from "../gateway/route.ts";
import { eventRoutes } from "./events.ts";
import { haltRoutes } from "./halt.ts";
import { sessionRoutes } from "./session.ts";
import { signInRoutes } from "./sign-in.ts";

/** The server's own, other than those of its health. */
export function serverRoutes(): Route[] {
  return [...signInRoutes(), ...sessionRoutes(), ...haltRoutes(), ...eventRoutes()];
}
