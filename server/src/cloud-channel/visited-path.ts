import { getPath } from "hono/utils/url";

/** The path that the router will see: without the query, with dot segments resolved and escapes decoded. */
export function routedPathOf(path: string): string {
  return getPath(new Request(`http://localhost/${path.replace(/^\//, "")}`));
}

/** Whether it is written so that two readers may take it for two different paths. */
export function isEvasivePath(path: string): boolean {
  const [sent = ""] = path.split("?", 1);
  return !sent.startsWith("/") || [sent, routedPathOf(path)].some((form) => /\.\.|\\|%2f|%5c/i.test(form));
}

export function isApiPath(routedPath: string): boolean {
  return routedPath === "/v1" || routedPath.startsWith("/v1/");
}
