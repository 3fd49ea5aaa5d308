import { globSync, readFileSync } from "node:fs";
import { isBuiltin } from "node:module";
import { join, relative } from "node:path";
import { PROFILE_TEMPLATES } from "../harness/kiv-app-boot/src/profile-catalogue.ts";
import { repositoryRoot, type Workspace } from "./workspaces.ts";

const IMPORT = /(?:\bfrom\s*|\bimport\s*\(\s*|^\s*import\s*)"([\w@][\w@./-]*)"/gm;
/** Packages that are loaded on first use. */
const LAZY_IMPORT = /\bcreateLazyRequire(?:<[^(]*>)?\(\s*"([\w@][\w@./-]*)"/gm;
/** A bundle imports nothing itself: the harness loads what its rows name. */
const PLUGIN_ROW = /^\s*(?:- )?name: "?(@[\w@./-]+)"?$/gm;
/** The program loads the bundles of its default profiles by their names. */
const PROGRAM = "@quorvane-ai/kiv";
const DEFAULT_BUNDLES = [...PROFILE_TEMPLATES.values()].flatMap((template) => template.bundles);

/** What is wrong with the imports between packages, a line each. */
export function packageGraphFaults(packages: Workspace[]): string[] {
  return [...packages.flatMap(declarationFaults), ...cycleFaults(packages)];
}

function declarationFaults({ directory, manifest }: Workspace): string[] {
  const place = relative(repositoryRoot, directory);
  const own = manifest.name;
  const sources = new Set([
    ...importedPackages(directory, "src/**/*.ts", IMPORT),
    ...importedPackages(directory, "src/**/*.ts", LAZY_IMPORT),
    ...importedPackages(directory, "*.patch.yml", PLUGIN_ROW),
    ...(own === PROGRAM ? DEFAULT_BUNDLES : []),
  ]);
  const tests = importedPackages(directory, "test/**/*.ts", IMPORT);
  const dependencies = new Set(Object.keys(manifest.dependencies ?? {}));
  const devDependencies = new Set(Object.keys(manifest.devDependencies ?? {}));
  const faults: string[] = [];
  for (const name of sources) {
    if (name !== own && !dependencies.has(name)) faults.push(`${place} imports ${name} and doesn't declare it`);
  }
  for (const name of tests) {
    if (name !== own && !dependencies.has(name) && !devDependencies.has(name)) {
      faults.push(`${place}: its tests import ${name}, which devDependencies don't declare`);
    }
  }
  for (const name of dependencies) {
    if (!sources.has(name)) faults.push(`${place} declares ${name} and doesn't import it`);
  }
  for (const name of devDependencies) {
    if (dependencies.has(name) || !tests.has(name)) faults.push(`${place} declares ${name} for tests in vain`);
  }
  return faults;
}

function importedPackages(directory: string, files: string, imports: RegExp): Set<string> {
  const names = new Set<string>();
  for (const file of globSync(files, { cwd: directory, exclude: ["**/node_modules", "**/fixtures"] })) {
    for (const [, specifier = ""] of readFileSync(join(directory, file), "utf8").matchAll(imports)) {
      if (isBuiltin(specifier)) continue;
      names.add(
        specifier
          .split("/")
          .slice(0, specifier.startsWith("@") ? 2 : 1)
          .join("/"),
      );
    }
  }
  return names;
}

function cycleFaults(packages: Workspace[]): string[] {
  const byName = new Map(packages.map((item) => [item.manifest.name, item]));
  const finished = new Set<string>();
  const faults: string[] = [];
  const visit = (name: string, path: string[]): void => {
    if (path.includes(name)) {
      faults.push(`cycle between packages: ${[...path.slice(path.indexOf(name)), name].join(" → ")}`);
      return;
    }
    if (finished.has(name)) return;
    for (const next of Object.keys(byName.get(name)?.manifest.dependencies ?? {})) {
      if (byName.has(next)) visit(next, [...path, name]);
    }
    finished.add(name);
  };
  for (const name of byName.keys()) visit(name, []);
  return faults;
}
