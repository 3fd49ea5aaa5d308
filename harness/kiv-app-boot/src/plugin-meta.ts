/*
 * Gathers a plugin's title, description and icon from its locale files and its package.json.
 * readPluginMeta first locates both through optionalResource, then builds the texts, with the
 * manifest's name and description as fallbacks, and reads the icon last. That order matters for
 * errors: a bad icon leaves the texts in the result, while an earlier failure leaves nothing but
 * the error.
 */
import { readFileSync } from "node:fs";
import { dirname, extname, resolve } from "node:path";
import { messageOf } from "@quorvane-ai/kiv-error";
import { barePackageName } from "./package-name.ts";
import { readPackage } from "./installed-packages.ts";
import { dictionariesOf, type LocalizedText, localizedText } from "./plugin-locales.ts";
import { assertPackageOwned, type PackageManifest, resolvePluginResource } from "./plugin-manifest.ts";

/** How a plugin presents itself. */
export interface PluginMeta {
  readonly title?: LocalizedText;
  readonly description?: LocalizedText;
  /** The image as a data URL. */
  readonly icon?: string;
  /** Why something of it couldn't be read. */
  readonly error?: string;
}

const IMAGE_TYPES = new Map([
  [".svg", "image/svg+xml"],
  [".png", "image/png"],
  [".jpg", "image/jpeg"],
  [".jpeg", "image/jpeg"],
  [".webp", "image/webp"],
]);

/** Never fails: what can't be read is reported in the result. */
export function readPluginMeta(specifier: string, parentUrl: string): PluginMeta | undefined {
  const packageName = barePackageName(specifier);
  if (packageName === undefined) return undefined;
  const problem = (error: unknown): PluginMeta => ({ error: `Plugin metadata for ${specifier}: ${messageOf(error)}` });
  try {
    const english = optionalResource(`${specifier}/locale/en.json`, parentUrl);
    const dictionaries = english === undefined ? new Map() : dictionariesOf(english, specifier, parentUrl);
    // Only the package itself has its manifest read. A specifier with a subpath, such as
    // "demo/extra", gets no icon and no fallback texts from package.json.
    const manifestPath =
      specifier === packageName ? optionalResource(`${specifier}/package.json`, parentUrl) : undefined;
    const manifest = manifestPath === undefined ? {} : (readPackage(dirname(manifestPath), specifier)?.manifest ?? {});
    // The specifier serves as the English title only if there are translated titles, none of them
    // English, and the manifest gives no name.
    const title = localizedText("title", dictionaries, textOf(manifest, "name"), specifier);
    const description = localizedText("description", dictionaries, textOf(manifest, "description"), "");
    const texts = { ...(title && { title }), ...(description && { description }) };
    // A try of its own, so that the texts found so far survive a failing icon.
    try {
      const icon = manifestPath === undefined ? undefined : readIcon(manifest, manifestPath, packageName);
      const meta = { ...texts, ...(icon && { icon }) };
      // Absent parts were spread as nothing and left no keys, so an empty object means that the
      // package says nothing about itself.
      return Object.keys(meta).length === 0 ? undefined : meta;
    } catch (error) {
      return { ...texts, ...problem(error) };
    }
  } catch (error) {
    return problem(error);
  }
}

function readIcon(manifest: PackageManifest, manifestPath: string, packageName: string): string | undefined {
  const { icon } = manifest;
  if (icon === undefined) return undefined;
  if (typeof icon !== "string") throw new TypeError("icon must be the path of an image");
  // The extension alone decides, in any case: "logo.PNG" gives image/png.
  const type = IMAGE_TYPES.get(extname(icon).toLowerCase());
  if (!type) throw new TypeError(`${icon}: icon must be one of ${[...IMAGE_TYPES.keys()].join(", ")}`);
  const file = resolve(dirname(manifestPath), icon);
  // Has to come before the read: an absolute path or one with ".." can point out of the package.
  assertPackageOwned(file, packageName);
  return `data:${type};base64,${readFileSync(file, "base64")}`;
}

/** Most packages have no such file, or don't export it. */
function optionalResource(specifier: string, parentUrl: string): string | undefined {
  try {
    return resolvePluginResource(specifier, parentUrl);
  } catch (error) {
    // Any other failure is thrown on, and readPluginMeta reports it as the error.
    if (["MODULE_NOT_FOUND", "ERR_PACKAGE_PATH_NOT_EXPORTED"].includes(String((error as NodeJS.ErrnoException).code))) {
      return undefined;
    }
    throw error;
  }
}

function textOf(manifest: PackageManifest, field: string): string | undefined {
  const text = manifest[field];
  // An empty or non-string field counts as absent here and doesn't throw, so the fallbacks apply.
  return typeof text === "string" && text !== "" ? text : undefined;
}
