import { collectRoutes, healthRoutes, type Route, type RouteDeclaration } from "@plenvaro/api";
import { getPath } from "hono/utils/url";
import type { Feature } from "../feature.ts";
import type { Server } from "../server.ts";

export interface App {
  fetch: (request: Request, env: object) => Response | Promise<Response>;
}

export interface RoutedApp extends App {
  declarations(): Promise<readonly RouteDeclaration[]>;
}

/** Where routes lie: a feature's `paths`, or a single route. */
interface Claim {
  /** Without one, all routes at the path and below. */
  method?: string;
  /** Without the names of its parameters. */
  path: string;
}

type RouteSource = Pick<Feature, "name" | "paths" | "routes">;

/** The one request that needs every route. */
const DOCUMENT = "/openapi.json";

/** The routes of no feature, other than those of the server's health. */
const SERVER: RouteSource = {
  name: "server",
  paths: ["/v1/auth", "/v1/me", "/v1/halt", "/v1/events", "/v1/ws"],
  routes: async () => (await import("@plenvaro/api/routes/server")).serverRoutes(),
};

/**
 * Answers with the routes of all features, but loads those of a feature that names its `paths` only at the first
 * request in their area, such as "/v1/reports". A router takes no further route once it has answered, so each such
 * area gets an app of its own from `appWith`.
 */
export async function routeOnDemand(server: Server, appWith: (routes: Route[]) => App): Promise<RoutedApp> {
  const { ready, waiting } = await loadAtStart(server);
  const base = appWith(ready);
  const areas = new Set(waiting.flatMap(areasOf));
  const loaded = new Map<RouteSource, Promise<Route[]>>();
  const apps = new Map<string, Promise<App>>();
  const load = (source: RouteSource) =>
    loaded.getOrInsertComputed(source, () => untilItFails(routesOf(source, server), () => loaded.delete(source)));
  let declarations: Promise<RouteDeclaration[]> | undefined;

  async function appFor(area: string): Promise<App> {
    const needed = waiting.filter((source) => areasOf(source).includes(area));
    const routes = needed.map(load);
    const near = ready.filter(({ declaration }) => area === DOCUMENT || areaOf(declaration.path) === area);
    return appWith([near, ...(await Promise.all(routes))].flat());
  }

  function refuse(area: string, error: unknown): Response {
    server.report(`loading the routes of ${area}`, error);
    return new Response(null, { status: 500 });
  }

  async function declareAll(): Promise<RouteDeclaration[]> {
    const routes = [ready, ...(await Promise.all(waiting.map(load)))].flat();
    return collectRoutes(routes).map(({ declaration }) => declaration);
  }

  return {
    declarations: () => (declarations ??= untilItFails(declareAll(), () => (declarations = undefined))),
    fetch(request, env) {
      const area = areaOf(getPath(request));
      if (!areas.has(area)) return base.fetch(request, env);
      const app = apps.getOrInsertComputed(area, () => untilItFails(appFor(area), () => apps.delete(area)));
      return app.then(
        (found) => found.fetch(request, env),
        (error: unknown) => refuse(area, error),
      );
    },
  };
}

/** A load can fail for want of a free file handle, and nobody could sign in until the next start if it were kept. */
function untilItFails<Value>(loading: Promise<Value>, forget: () => unknown): Promise<Value> {
  loading.catch(forget);
  return loading;
}

/** A feature waits only if nobody else can have one of its routes: a route that is claimed twice ends the start. */
async function loadAtStart(server: Server): Promise<{ ready: Route[]; waiting: RouteSource[] }> {
  const load = async (sources: readonly RouteSource[]) =>
    (await Promise.all(sources.map((source) => routesOf(source, server)))).flat();
  const sources = [SERVER, ...server.features];
  const others = [...healthRoutes(), ...(await load(sources.filter(({ paths }) => !paths)))];
  const claims = [
    ...others.map(({ declaration }) => ({ holder: undefined, claim: claimOf(declaration) })),
    ...sources.flatMap((holder) => claimsOf(holder).map((claim) => ({ holder, claim }))),
  ];
  const contested = new Set<RouteSource>();
  // Claims in different areas can't meet.
  for (const near of Map.groupBy(claims, ({ claim }) => areaOf(claim.path)).values()) {
    for (const { holder, claim } of near) {
      const isContested = near.some((rival) => rival.holder !== holder && overlap(rival.claim, claim));
      if (holder && isContested) contested.add(holder);
    }
  }
  return {
    ready: [...others, ...(await load([...contested]))],
    waiting: sources.filter((source) => source.paths && !contested.has(source)),
  };
}

async function routesOf(source: RouteSource, server: Server): Promise<Route[]> {
  const { name, paths } = source;
  const routes = await source.routes?.(
    async (actor) => server.brands.forWorkspace(actor.workspace_id).use(source as Feature),
    server,
  );
  const claims = claimsOf(source);
  for (const { declaration } of routes ?? []) {
    if (paths && !claims.some((claim) => covers(claim, claimOf(declaration)))) {
      throw new Error(`The route ${declaration.path} lies below none of the paths of the feature "${name}".`);
    }
  }
  return routes ?? [];
}

function claimsOf({ paths = [] }: RouteSource): Claim[] {
  return paths.map((text) => {
    const [path = "", method] = text.split(" ").reverse();
    return claimOf({ path, ...(method !== undefined && { method }) });
  });
}

function claimOf({ method, path }: Claim): Claim {
  return { ...(method !== undefined && { method }), path: path.replaceAll(/:[^/]+/g, ":") };
}

function overlap(one: Claim, other: Claim): boolean {
  return covers(one, other) || covers(other, one);
}

/** Whether `inner` can hold no route that isn't in `outer` too. */
function covers(outer: Claim, inner: Claim): boolean {
  if (outer.method !== undefined) return outer.method === inner.method && outer.path === inner.path;
  return `${inner.path}/`.startsWith(`${outer.path}/`);
}

function areasOf(source: RouteSource): string[] {
  return [DOCUMENT, ...claimsOf(source).map(({ path }) => areaOf(path))];
}

function areaOf(path: string): string {
  return path.split("/", 3).join("/");
}
