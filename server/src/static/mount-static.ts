import { statSync, type Stats } from "node:fs";
import { readFile } from "node:fs/promises";
import { extname, join, normalize, resolve, sep } from "node:path";
import type { GatewayApp } from "@plenvaro/api";

/** What is served where no workstation is installed. */
export const BUILT_IN_PAGE = join(import.meta.dirname, "built-in");

export interface StaticOptions {
  dir: string;
  /** What the page learns before anybody has signed in. A function is asked at each request. */
  bootstrap?: object | (() => object | Promise<object>);
}

const CONTENT_TYPES = new Map([
  [".html", "text/html; charset=utf-8"],
  [".js", "text/javascript; charset=utf-8"],
  [".mjs", "text/javascript; charset=utf-8"],
  [".css", "text/css; charset=utf-8"],
  [".txt", "text/plain; charset=utf-8"],
  [".json", "application/json; charset=utf-8"],
  [".map", "application/json; charset=utf-8"],
  [".webmanifest", "application/manifest+json"],
  [".wasm", "application/wasm"],
  [".svg", "image/svg+xml"],
  [".png", "image/png"],
  [".jpg", "image/jpeg"],
  [".jpeg", "image/jpeg"],
  [".gif", "image/gif"],
  [".webp", "image/webp"],
  [".avif", "image/avif"],
  [".ico", "image/x-icon"],
  [".woff", "font/woff"],
  [".woff2", "font/woff2"],
  [".ttf", "font/ttf"],
  [".otf", "font/otf"],
]);

/** Serves a single-page application. It takes every path that is left, so it is mounted last. */
export function mountStatic(app: GatewayApp, { dir, bootstrap = {} }: StaticOptions): void {
  app.get("/app/bootstrap.json", async (context) => {
    context.header("cache-control", "no-store");
    return context.json(typeof bootstrap === "function" ? await bootstrap() : bootstrap);
  });
  app.get("*", async (context, next) => {
    const { path } = context.req;
    if (path.startsWith("/v1") || path === "/openapi.json") return next();
    const wantsPage = context.req.header("accept")?.includes("text/html") ?? false;
    // The router's path is half decoded already, and nothing may be decoded twice.
    const asset = resolveAsset(dir, new URL(context.req.url).pathname);
    const file = asset ?? (wantsPage ? resolveAsset(dir, "/index.html") : undefined);
    if (file === undefined) return next();
    return context.body(await readFile(file), 200, {
      "content-type": CONTENT_TYPES.get(extname(file).toLowerCase()) ?? "application/octet-stream",
      "x-content-type-options": "nosniff",
    });
  });
}

/** The file that a request's path names. It never lies outside the directory. */
export function resolveAsset(dir: string, pathname: string): string | undefined {
  const root = resolve(dir);
  const path = decoded(pathname);
  if (path === undefined) return undefined;
  const target = resolve(join(root, normalize(path).replace(/^(?:\.\.(?:[/\\]|$))+/, "")));
  if (target !== root && !target.startsWith(root + sep)) return undefined;
  const file = statOf(target)?.isDirectory() ? join(target, "index.html") : target;
  return statOf(file)?.isFile() ? file : undefined;
}

function decoded(pathname: string): string | undefined {
  try {
    return decodeURIComponent(pathname);
  } catch {
    // Escapes that mean nothing name no file.
    return undefined;
  }
}

function statOf(path: string): Stats | undefined {
  try {
    return statSync(path);
  } catch {
    // Missing, too long, or with a character that no name has.
    return undefined;
  }
}
