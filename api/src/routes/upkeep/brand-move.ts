/*
 * Gives the server's owner the routes to size, export, inspect and import a brand, and to follow
 * or cancel the job. The routes are built by forOwner, which checks the caller, finds the actor
 * and wraps the answer. The bodies are checked here, while the work itself is the port's. Export
 * and import answer with a job that has been started, and a client polls its id to learn how it
 * ends.
 */
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { ok } from "../../gateway/envelopes.ts";
import { requireServerOwner } from "../../gateway/guards.ts";
import { body } from "../../gateway/request-body.ts";
import { param, resolveActor } from "../../gateway/request-context.ts";
import { route, type Route, type RouteContext, type RouteDeclaration } from "../../gateway/route.ts";
import type { BrandMigrationPort } from "./brand-move-port.ts";

const path = z.string().min(1).max(4_096);
const password = z.string().max(1_024).optional();
/**
 * Without parts, both are exported. An empty list is refused and does not fall back to both, as
 * the default replaces only a missing value.
 */
const ExportBody = z.object({
  out_dir: path.optional(),
  parts: z
    .array(z.enum(["info", "media"]))
    .min(1)
    .default(["info", "media"]),
  password,
});
/**
 * At most two files, as a package is of one of two kinds, info or media.
 */
const InspectBody = z.object({ files: z.array(path).min(1).max(2) });
/**
 * Extends the inspect body, so an import takes the same number of files that could be inspected
 * before it.
 */
const ImportBody = InspectBody.extend({
  password,
  without_secrets: z.boolean().optional(),
  existing: z.enum(["replace", "copy"]).optional(),
});

/** All for the server's owner: they name paths of its machine. */
export function brandMoveRoutes(port: BrandMigrationPort): Route[] {
  // Tag and auth are left out of the type and set after the spread, so a single route can't choose
  // its own.
  const forOwner = (
    declaration: Omit<RouteDeclaration, "tag" | "auth">,
    answer: (context: RouteContext, actor: Actor) => unknown,
  ): Route =>
    route({ ...declaration, tag: "brand-move", auth: "bearer" }, async (context, deps) => {
      // Runs before answer, and the bodies are read inside answer. Somebody who isn't the owner is
      // thus refused before any path they sent is looked at.
      requireServerOwner(context, deps);
      // The await takes plain values and promises alike, which port.job needs, as it returns the
      // job itself.
      return ok(context, await answer(context, resolveActor(context, deps)));
    });

  return [
    forOwner(
      {
        method: "get",
        path: "/v1/brand-move/size",
        operationId: "sizeBrandMove",
        summary: "导出这个品牌会有多大",
        returns: "BrandMoveSize",
      },
      (_context, actor) => port.size(actor),
    ),
    forOwner(
      {
        method: "post",
        path: "/v1/brand-move/export",
        operationId: "startBrandExport",
        summary: "开始把这个品牌导出成数据包",
        body: ExportBody,
        returns: "BrandMoveJob",
      },
      async (context, actor) => port.startExport(actor, await body(context, ExportBody)),
    ),
    forOwner(
      {
        method: "post",
        path: "/v1/brand-move/inspect",
        operationId: "inspectBrandPackages",
        summary: "看数据包里有什么，和这里的品牌是什么关系",
        body: InspectBody,
        returns: "BrandPackagesView",
      },
      async (context, actor) => port.inspect(actor, (await body(context, InspectBody)).files),
    ),
    forOwner(
      {
        method: "post",
        path: "/v1/brand-move/import",
        operationId: "startBrandImport",
        summary: "开始导入一个品牌，重启之后生效",
        body: ImportBody,
        returns: "BrandMoveJob",
      },
      async (context, actor) => port.startImport(actor, await body(context, ImportBody)),
    ),
    forOwner(
      {
        method: "get",
        path: "/v1/brand-move/jobs/:id",
        operationId: "getBrandMoveJob",
        summary: "导出或导入做到哪了",
        returns: "BrandMoveJob",
      },
      (context) => port.job(param(context, "id")),
    ),
    forOwner(
      {
        method: "post",
        path: "/v1/brand-move/jobs/:id/cancel",
        operationId: "cancelBrandMoveJob",
        summary: "取消导出或导入",
        returns: "BrandMoveJob",
      },
      (context) => port.cancel(param(context, "id")),
    ),
  ];
}
