import { createRequire } from "node:module";

/**
 * A loader for a module that may be missing or heavy. `parentURL` is where its name is resolved from, as a rule
 * `import.meta.url`. A load that fails throws and is tried again by the next call.
 */
export function createLazyRequire<Module>(specifier: string, parentURL: string): () => Module {
  let loaded: { module: Module } | undefined;
  return () => {
    loaded ??= { module: createRequire(parentURL)(specifier) as Module };
    return loaded.module;
  };
}
