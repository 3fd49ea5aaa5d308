import { createRequire, registerHooks } from "node:module";
import { isAbsolute } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import { getEnvironmentData, setEnvironmentData } from "node:worker_threads";
import { throwWithImporter } from "./importer-errors.ts";
import { ResolutionRouter } from "./resolution-router.ts";
import type { PackageTable } from "./runtime-resolution.ts";
import type { RouteState } from "./scoped-route.ts";

const THREAD_DATA = "kiv.runtime-resolution";

/**
 * Options for worker threads that load modules of a profile. Hooks aren't passed on to threads, so these begin with a
 * module that installs them.
 */
export const PROFILE_WORKER_ARGUMENTS: readonly string[] = [
  "--import",
  new URL("profile-resolution-bootstrap.ts", import.meta.url).href,
];

let router: ResolutionRouter | undefined;

/** Makes module requests of this thread, and of threads started from now on, follow a resolution. */
export function publishResolution(resolution: PackageTable): ResolutionRouter {
  if (!router) registerHooks({ resolve: resolveRouted });
  router = new ResolutionRouter(resolution);
  setEnvironmentData(THREAD_DATA, resolution as object);
  return router;
}

/** Takes over the resolution of the thread that started this one. */
export function inheritResolution(): void {
  const resolution = getEnvironmentData(THREAD_DATA);
  if (resolution) publishResolution(resolution as unknown as PackageTable);
}

type ResolveHook = NonNullable<Parameters<typeof registerHooks>[0]["resolve"]>;

/** Set while a request is being resolved for somebody else: that must not be routed again. */
let isResolving = false;

const resolveRouted: ResolveHook = (request, context, next) => {
  const { parentURL, conditions } = context;
  const route = parentURL === undefined || isResolving ? undefined : routeOf(request, parentURL, conditions)?.route;
  if (parentURL === undefined || route?.kind !== "interception") return next(request, context);
  const { declarer } = route.entry;
  try {
    isResolving = true;
    // Only an import lets a hook change who is asking.
    if (!conditions.includes("require")) {
      return next(route.request, { ...context, parentURL: pathToFileURL(declarer).href });
    }
    const found = createRequire(declarer).resolve(route.request);
    return { url: isAbsolute(found) ? pathToFileURL(found).href : found, shortCircuit: true };
  } catch (error) {
    return throwWithImporter(error, declarer, parentURL);
  } finally {
    isResolving = false;
  }
};

function routeOf(request: string, parentUrl: string, conditions: readonly string[]): RouteState | undefined {
  if (!conditions.includes("require")) return router?.routeUrl(request, parentUrl, conditions);
  if (!parentUrl.startsWith("file:")) return undefined;
  // A hook isn't told the options of a call, so they can't make a difference.
  return router?.routePath(request, fileURLToPath(parentUrl), { conditions, cacheable: true });
}
