import type { Actor } from "@plenvaro/contracts";
import { ok } from "../../gateway/envelopes.ts";
import { requireBrandOwner } from "../../gateway/guards.ts";
import { body } from "../../gateway/request-body.ts";
import { param, resolveActor } from "../../gateway/request-context.ts";
import { route, type Route } from "../../gateway/route.ts";
import { SourceInput } from "./model-inputs.ts";
import type { ModelsPort } from "./models-port.ts";

export function modelRoutes(portOf: (actor: Actor) => Promise<ModelsPort>): Route[] {
  return [
    route({ method: "put", path: "/v1/models/providers/:id", operationId: "saveModelSource", summary: "保存一个模型来源", tag: "models", auth: "bearer", body: SourceInput, returns: "source" }, async (context, deps) => {
      requireBrandOwner(context, deps);
      const port = await portOf(resolveActor(context, deps));
      return ok(context, port.saveSource(param(context, "id"), await body(context, SourceInput)));
    }),
  ];
}
