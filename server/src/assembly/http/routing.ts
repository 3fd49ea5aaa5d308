import { collectRoutes, type Route, type RouteDeclaration } from "@plenvaro/api";
import { getPath } from "hono/utils/url";
import type { Feature } from "../feature.ts";
import type { Server } from "../server.ts";

export interface App {
  fetch: (request: Request, env: object) => Response | Promise<Response>;
}

export interface RoutedApp extends App {
  declarations(): Promise<readonly RouteDeclaration[]>;
}

/** The one request that needs every route. */
const DOCUMENT = "/openapi.json";

/**
 * Answers with the routes of all features, but loads those of a feature that names its `paths` only at the first
 * request in their area, such as "/v1/reports". A router takes no further route once it has answered, so each such
 * area gets an app of its own from `appWith`.
 */
export async function routeOnDemand(server: Server, appWith: (routes: Route[]) => App): Promise<RoutedApp> {
  const { ready, waiting } = await loadAtStart(server);
  const base = appWith(ready);
  const areas = new Set(waiting.flatMap(areasOf));
  const loaded = new Map<Feature, Promise<Route[]>>();
  const apps = new Map<string, Promise<App>>();
  const load = (feature: Feature) => loaded.getOrInsertComputed(feature, () => routesOf(feature, server));
  let declarations: Promise<RouteDeclaration[]> | undefined;

  async function appFor(area: string): Promise<App> {
    const needed = waiting.filter((feature) => areasOf(feature).includes(area));
    const routes = needed.map(load);
    const near = ready.filter(({ declaration }) => area === DOCUMENT || areaOf(declaration.path) === area);
    return appWith([near, ...(await Promise.all(routes))].flat());
  }

  function failing(area: string, error: unknown): App {
    server.report(`loading the routes of ${area}`, error);
    return { fetch: () => new Response(null, { status: 500 }) };
  }

  async function declareAll(): Promise<RouteDeclaration[]> {
    const routes = [ready, ...(await Promise.all(waiting.map(load)))].flat();
    return collectRoutes(routes).map(({ declaration }) => declaration);
  }

  return {
    declarations: () => (declarations ??= declareAll()),
    fetch(request, env) {
      const area = areaOf(getPath(request));
      if (!areas.has(area)) return base.fetch(request, env);
      const app = apps.getOrInsertComputed(area, () => appFor(area).catch((error: unknown) => failing(area, error)));
      return app.then((found) => found.fetch(request, env));
    },
  };
}

/** A feature waits only if nobody else can have a route below its paths: a route that is claimed twice ends the start. */
async function loadAtStart(server: Server): Promise<{ ready: Route[]; waiting: Feature[] }> {
  const load = async (features: Feature[]) =>
    (await Promise.all(features.map((feature) => routesOf(feature, server)))).flat();
  const withPaths = server.features.filter(({ paths }) => paths);
  const others = await load(server.features.filter(({ paths }) => !paths));
  const served = collectRoutes(others).map(({ declaration }) => declaration.path);
  const overlaps = (feature: Feature, path: string): boolean =>
    served.some((other) => liesBelow(other, path)) ||
    withPaths.some(
      (rival) => rival !== feature && rival.paths?.some((other) => liesBelow(other, path) || liesBelow(path, other)),
    );
  const contested = withPaths.filter((feature) => feature.paths?.some((path) => overlaps(feature, path)));
  return {
    ready: [...others, ...(await load(contested))],
    waiting: withPaths.filter((feature) => !contested.includes(feature)),
  };
}

async function routesOf(feature: Feature, server: Server): Promise<Route[]> {
  const { name, paths } = feature;
  const routes = await feature.routes?.(
    async (actor) => server.brands.forWorkspace(actor.workspace_id).use(feature),
    server,
  );
  for (const { declaration } of routes ?? []) {
    if (paths?.some((path) => liesBelow(declaration.path, path)) === false) {
      throw new Error(`The route ${declaration.path} lies below none of the paths of the feature "${name}".`);
    }
  }
  return routes ?? [];
}

/** A path lies below itself. */
function liesBelow(path: string, prefix: string): boolean {
  return path.startsWith(prefix) && (path.length === prefix.length || path[prefix.length] === "/");
}

function areasOf({ paths = [] }: Feature): string[] {
  return [DOCUMENT, ...paths.map(areaOf)];
}

function areaOf(path: string): string {
  return path.split("/", 3).join("/");
}
