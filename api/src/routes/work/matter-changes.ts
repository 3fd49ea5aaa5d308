/*
 * Exposes the changes a person can make to one matter as HTTP routes. A request passes through
 * `workRoute`, which resolves the actor, checks the body and finds the port. The handler then
 * forwards the path's id and the checked input, and the matter that the port returns becomes the
 * answer. None of these routes is a GET, so `workRoute` refuses a run's token on all of them.
 */
import type { Actor, RecordRef } from "@plenvaro/contracts";
import type { Matter } from "@plenvaro/work";
import { z } from "zod";
import type { Route } from "../../gateway/route.ts";
import { Id, Title, workRoute, type PortOf } from "./work-route.ts";

/** A matter that the actor may not see is not found. */
export interface MatterChangesPort {
  close(actor: Actor, id: string): Matter;
  reopen(actor: Actor, id: string): Matter;
  retitle(actor: Actor, id: string, title: string): Matter;
  pin(actor: Actor, id: string, ref: RecordRef): Matter;
  /** Without a model the matter follows the brand's default again. */
  setModel(actor: Actor, id: string, model: string | undefined, effort?: string): Promise<Matter>;
}

const TitleBody = z.object({ title: Title });
const PinBody = z.object({ type: Id, id: Id });
/**
 * `model` must be sent but may be null: `{ "model": null }` passes and `{}` is rejected, so a
 * forgotten key can't reset the choice. The handler turns null into undefined, which is what
 * `setModel` takes for the default.
 */
const ModelBody = z.object({ model: Id.nullable(), effort: z.string().max(40).optional() });

export function matterChangeRoutes(portOf: PortOf<MatterChangesPort>): Route[] {
  const route = workRoute("matter", portOf);
  // `onMatter("post", "close", ...)` yields `/v1/matters/:id/close`. A route that takes input
  // spreads this and adds `body`; without one, `workRoute` parses nothing and `input` is
  // undefined.
  const onMatter = (method: "post" | "put", verb: string, operationId: string, summary: string) =>
    ({ method, path: `/v1/matters/:id/${verb}`, operationId, summary, returns: "Matter" }) as const;
  return [
    route(onMatter("post", "close", "closeMatter", "结束一件事"), ({ port, actor, id }) => port.close(actor, id)),
    route(onMatter("post", "reopen", "reopenMatter", "重新打开已经结束的事"), ({ port, actor, id }) =>
      port.reopen(actor, id),
    ),
    route(
      { ...onMatter("put", "title", "retitleMatter", "给一件事改名；之后 AI 不再改它"), body: TitleBody },
      ({ port, actor, id, input }) => port.retitle(actor, id, input.title),
    ),
    route(
      { ...onMatter("post", "pins", "pinToMatter", "把一条记录钉在这件事上"), body: PinBody },
      ({ port, actor, id, input }) => port.pin(actor, id, input),
    ),
    route(
      { ...onMatter("put", "model", "setMatterModel", "这件事用哪个模型；null 是跟着品牌默认"), body: ModelBody },
      ({ port, actor, id, input }) => port.setModel(actor, id, input.model ?? undefined, input.effort),
    ),
  ];
}
