import { createRequire, registerHooks } from "node:module";

/** The URL of the module that `specifier` names in the module, or directory, at `parentUrl`. */
export function resolveFrom(specifier: string, parentUrl: string): string {
  // The runtime resolves for the module that asks. A hook that lives for this one call lets it ask for another.
  const hook = registerHooks({
    resolve(request, context, next) {
      const isOurs = request === specifier && context.parentURL === import.meta.url;
      return next(request, isOurs ? { ...context, parentURL: parentUrl } : context);
    },
  });
  try {
    return import.meta.resolve(specifier);
  } finally {
    hook.deregister();
  }
}

export function isNotFound(error: unknown): boolean {
  return error instanceof Error && "code" in error && error.code === "ERR_MODULE_NOT_FOUND";
}

/** The module system's own loader, for tools that replace loaded modules. */
export interface ModuleInternals {
  loadCache: Map<string, unknown>;
  import(specifier: string, parentUrl: string, attributes: Record<string, string>): Promise<unknown>;
}

interface LoaderModule {
  getOrInitializeCascadedLoader(): ModuleInternals;
}

/** Only a process that was started with `--expose-internals` has access. */
export function moduleInternals(): ModuleInternals | undefined {
  try {
    const esm = createRequire(import.meta.url)("internal/modules/esm/loader") as LoaderModule;
    return esm.getOrInitializeCascadedLoader();
  } catch {
    return undefined;
  }
}
