import { pathToFileURL } from "node:url";
import { createRuntimeResolution, type Profile, publishResolution } from "@quorvane-ai/kiv-app-boot";
import { Context } from "@quorvane-ai/trellon";
import { composeEntries, type PatchLayer } from "@quorvane-ai/trellon-plugin-include";
import { EntryTree, Loader } from "@quorvane-ai/trellon-plugin-loader";
import { type Diagnostic, entryListSchemaOf, type LoadPlugin, type SchemaDocument } from "./row-schemas.ts";

export interface ProfileSchema {
  readonly schema: SchemaDocument;
  readonly diagnostics: readonly Diagnostic[];
}

/**
 * The JSON Schema of the rows that the layers compose. Loads their plugins, and starts none. The modules of this thread
 * follow the profile's resolution from then on.
 */
export async function generateConfigSchema(
  profile: Profile,
  layers: PatchLayer[],
  installAnchor: string,
): Promise<ProfileSchema> {
  const diagnostics = profile.skippedBundles.map(({ packageName }): Diagnostic => {
    const bundle = JSON.stringify(packageName);
    const message = `Selected profile bundle ${bundle} could not be loaded; repair or remove its bundle selection.`;
    return { level: "error", message };
  });
  const { entries } = composeEntries(layers, (message) => diagnostics.push({ level: "warning", message }));
  const report = (diagnostic: Diagnostic): void => void diagnostics.push(diagnostic);
  const schema = await withPlugins(profile, installAnchor, (load) => entryListSchemaOf(entries, load, report));
  return { schema, diagnostics };
}

/** Lets `use` load plugins as the profile would. The modules of this thread follow its resolution from then on. */
export async function withPlugins<T>(
  profile: Profile,
  installAnchor: string,
  use: (load: LoadPlugin) => Promise<T>,
): Promise<T> {
  publishResolution(await createRuntimeResolution({ installAnchor, home: profile.home, profile }));
  const root = new Context();
  root.baseUrl = pathToFileURL(`${profile.dir}/`).href;
  try {
    await root.plugin(Loader);
    const tree = new EntryTree(root);
    return await use((name) => tree.load(name));
  } finally {
    await root.fiber.dispose();
  }
}
