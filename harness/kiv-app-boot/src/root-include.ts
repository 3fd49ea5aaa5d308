import { isAbsolute, dirname } from "node:path";
import { pathToFileURL } from "node:url";
import type { Context } from "@quorvane-ai/trellon";
import { Group } from "@quorvane-ai/trellon-plugin-group";
import { type EntryPatch, Include } from "@quorvane-ai/trellon-plugin-include";
import type { Entry } from "@quorvane-ai/trellon-plugin-loader";
import { BIN_NAME } from "./boot-error.ts";
import { prepareProfileEntries } from "./profile-entries.ts";

export const ROOT_INCLUDE_ID = "include";

/** The entry that holds everything a root context runs. */
const bootstrapIncludes = new WeakMap<Context, Entry>();

export function bootstrapIncludeOf(ctx: Context): Entry | undefined {
  return bootstrapIncludes.get(ctx.root);
}

/**
 * Starts what a configuration file and the patches over it list. With `bareModuleBaseUrl`, packages are looked for from
 * there instead of from the file.
 */
export async function mountRootInclude(
  ctx: Context,
  absoluteConfigPath: string,
  patches: EntryPatch[] = [],
  bareModuleBaseUrl?: string,
  binName = BIN_NAME,
): Promise<Entry | undefined> {
  const loader = ctx.get("loader");
  if (!loader) return undefined;
  loader.builtins.set("include", bareModuleBaseUrl === undefined ? Include : hostResolvedInclude(bareModuleBaseUrl));
  loader.builtins.set("group", Group);
  const directoryUrl = pathToFileURL(`${dirname(absoluteConfigPath)}/`).href;
  const prepared = patches.map((patch) =>
    patch.insert ? { ...patch, insert: prepareProfileEntries(ctx, patch.insert, directoryUrl, binName) } : patch,
  );
  const id = await loader.create({
    id: ROOT_INCLUDE_ID,
    name: "trellon:include",
    config: {
      path: pathToFileURL(absoluteConfigPath).href,
      ...(prepared.length > 0 && { patches: prepared }),
    },
  });
  const entry = loader.resolve(id);
  if (entry) bootstrapIncludes.set(ctx.root, entry);
  return entry;
}

/** An include whose bare module names resolve as if the module at `baseUrl` had asked. */
export function hostResolvedInclude(baseUrl: string): typeof Include {
  return class HostResolvedRootInclude extends Include {
    override resolve(name: string): string {
      if (isAbsolute(name) || name.startsWith(".")) return super.resolve(name);
      return this.loader.resolveFrom(name, baseUrl);
    }
  };
}
