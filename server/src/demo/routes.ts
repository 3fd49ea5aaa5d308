import { ApiError, body, holdsOwnerRole, ok, principalOf, route, type Route, type RouteContext } from "@plenvaro/api";
import { asEmail } from "@plenvaro/stand-ins/connector";
import { z } from "zod";
import type { Server } from "../assembly/server.ts";
import { mail } from "../mail/feature.ts";
import type { DemoWorld } from "./world.ts";

const DEMO = { tag: "demo", auth: "bearer", assignment: true } as const;

/** For the newcomer: lets a customer write, and shows what would have left the house. */
export function demoRoutes(server: Server, world: DemoWorld): Route[] {
  const brandOf = (context: RouteContext) => {
    const principal = principalOf(context);
    if (!holdsOwnerRole(server, principal)) throw new ApiError("forbidden", "演示的幕后只有所有者能看");
    return server.brands.forWorkspace(principal.workspace_id);
  };
  return [
    route(
      {
        ...DEMO,
        method: "post",
        path: "/v1/demo/mail",
        operationId: "receiveDemoMail",
        summary: "让一位客户写来一封信：from、body，可以带 subject",
        returns: "{ messageId, threadId }",
      },
      async (context) => {
        const brand = brandOf(context);
        const stored = world.connectorOf(brand).receiveMail(asEmail(await body(context, z.unknown())));
        await (await brand.use(mail)).beat();
        return ok(context, stored);
      },
    ),
    route(
      {
        ...DEMO,
        method: "get",
        path: "/v1/demo/observations",
        operationId: "getDemoObservations",
        summary: "如果不是演示，会有哪些东西离开这台服务器",
        returns: "{ writes, orders, sent }",
      },
      (context) => {
        const { observations, state } = world.connectorOf(brandOf(context));
        const sent = state.messages.filter(({ direction }) => direction === "outbound");
        return ok(context, { writes: observations.writes(), orders: state.orders, sent });
      },
    ),
  ];
}
