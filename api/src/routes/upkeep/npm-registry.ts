/*
 * Reads and changes one server-wide setting, the source that npm downloads come from. Both routes
 * spread the same shared declaration and wrap what the port returns in the same envelope, so a
 * write answers in the same shape as a read. The write makes two checks on the caller before it
 * touches the body.
 */
import { z } from "zod";
import { ApiError } from "../../gateway/api-error.ts";
import { ok } from "../../gateway/envelopes.ts";
import { READ_OWN_CARDS, requireServerOwner } from "../../gateway/guards.ts";
import { body } from "../../gateway/request-body.ts";
import { principalOf } from "../../gateway/request-context.ts";
import { route, type Route } from "../../gateway/route.ts";

const SourceBody = z.object({ source: z.enum(["official", "npmmirror"]) });

export type NpmSource = z.infer<typeof SourceBody>["source"];

export interface NpmRegistryView {
  source: NpmSource;
  url: string;
}

export interface NpmRegistryPort {
  get(): NpmRegistryView;
  set(source: NpmSource): NpmRegistryView;
}

export function npmRegistryRoutes(port: NpmRegistryPort): Route[] {
  const shared = {
    path: "/v1/settings/npm-registry",
    tag: "settings",
    auth: "bearer",
    assignment: true,
    authz: READ_OWN_CARDS,
    returns: "{ source, url }",
  } as const;
  return [
    route({ ...shared, method: "get", operationId: "getNpmRegistry", summary: "命令行工具从哪里下载" }, (context) =>
      ok(context, port.get()),
    ),
    route(
      {
        ...shared,
        method: "put",
        operationId: "setNpmRegistry",
        summary: "换命令行工具的下载源（对整台服务器生效）",
        body: SourceBody,
      },
      async (context, deps) => {
        // Comes before the owner check, so a runtime principal gets this message whatever
        // requireServerOwner would say.
        if (principalOf(context).kind === "runtime") {
          throw new ApiError("forbidden", "下载源只能由人在工作台上改，AI 运行不能调用");
        }
        requireServerOwner(context, deps);
        // Reached only when both checks have passed, so a refused caller's body isn't parsed.
        return ok(context, port.set((await body(context, SourceBody)).source));
      },
    ),
  ];
}
