import { messageOf } from "@quorvane-ai/kiv-error";
import type { Context } from "@quorvane-ai/trellon";
import { type EntryRow, isGroupRow } from "@quorvane-ai/trellon-plugin-loader";
import { BIN_NAME } from "./boot-error.ts";
import { barePackageName } from "./package-name.ts";
import { evaluatePluginCompatibility, pluginCompatibilityWarning } from "./plugin-compatibility.ts";
import { manifestOf } from "./plugin-manifest.ts";
import { readProfileVersionExemptions } from "./version-exemptions.ts";

/** The rows with those switched off whose plugins weren't made for this harness. */
export function prepareProfileEntries(
  ctx: Pick<Context, "get">,
  entries: EntryRow[],
  parentUrl: string,
  binName = BIN_NAME,
): EntryRow[] {
  return entries.map((row) => {
    if (isGroupRow(row)) return { ...row, config: prepareProfileEntries(ctx, row.config, parentUrl, binName) };
    const reason = row.disabled === true ? undefined : refusalOf(ctx, row.name, parentUrl);
    if (reason === undefined) return row;
    const label = typeof row.id === "string" ? `row ${JSON.stringify(row.id)}` : row.name;
    process.stderr.write(`${binName}: disabling profile plugin ${label}: ${reason}\n`);
    return { ...row, disabled: true };
  });
}

function refusalOf(ctx: Pick<Context, "get">, name: string, parentUrl: string): string | undefined {
  if (typeof name !== "string" || isOfInstallation(ctx, name)) return undefined;
  try {
    const dir = ctx.get("profileContext")?.dir;
    const manifest = manifestOf(ctx, name, parentUrl);
    // A module without a package makes no demands, and a missing one is reported by the loader.
    if (!manifest) return undefined;
    const issue = evaluatePluginCompatibility(manifest, () =>
      dir === undefined ? {} : readProfileVersionExemptions(dir),
    );
    return issue && !issue.exempted ? pluginCompatibilityWarning(issue) : undefined;
  } catch (error) {
    return messageOf(error);
  }
}

/** The installation's own packages fit together: looking at each of them would only delay every start. */
function isOfInstallation(ctx: Pick<Context, "get">, name: string): boolean {
  const entry = ctx.get("pluginPackages")?.entryOf(barePackageName(name));
  return entry?.scope === "installation";
}
