import { pathToFileURL } from "node:url";
import { Context } from "@quorvane-ai/trellon";
import { Group } from "@quorvane-ai/trellon-plugin-group";
import { Include } from "@quorvane-ai/trellon-plugin-include";
import { Loader } from "@quorvane-ai/trellon-plugin-loader";

export interface Started {
  /** The root context. It stays up when the start failed; disposing its fiber stops everything. */
  root: Context;
  /** Why the config file's entries couldn't be started; absent when they were. */
  failure?: { reason: unknown };
}

/** Starts the plugins that the `trellon.yml` in a directory lists. */
export async function start(directory: string): Promise<Started> {
  const root = new Context();
  root.baseUrl = pathToFileURL(`${directory}/`).href;
  await root.plugin(Loader);
  const { loader } = root;
  loader.builtins.set("group", Group);
  loader.builtins.set("include", Include);
  const id = await loader.create({
    id: "include",
    name: "@quorvane-ai/trellon-plugin-include",
    config: { path: "./trellon.yml" },
  });
  try {
    await loader.resolve(id)?.fiber;
    return { root };
  } catch (reason) {
    return { root, failure: { reason } };
  }
}
