import type { Route } from "./route.ts";

/**
 * The routes in the order in which they are tried: a fixed segment before a parameter in its place, so that "/cards/:id"
 * can't swallow "/cards/past", whichever feature came first.
 */
export function collectRoutes(routes: readonly Route[]): Route[] {
  assertDistinct(routes);
  // Not `localeCompare`, whose first call loads the collation tables.
  const byPrecedence = Map.groupBy(routes, precedenceOf);
  return [...byPrecedence.keys()].sort().flatMap((precedence) => byPrecedence.get(precedence) ?? []);
}

function precedenceOf({ declaration }: Route): string {
  const kinds = declaration.path.split("/").map((segment) => (segment.startsWith(":") ? "1" : "0"));
  return kinds.join("");
}

function assertDistinct(routes: readonly Route[]): void {
  const claimed = new Set<string>();
  for (const { declaration } of routes) {
    const { method, path, operationId } = declaration;
    const address = `${method.toUpperCase()} ${path}`;
    for (const claim of [address.replaceAll(/:[^/]+/g, ":"), operationId]) {
      if (claimed.has(claim)) throw new Error(`The route ${address} (${operationId}) is claimed twice.`);
      claimed.add(claim);
    }
  }
}
