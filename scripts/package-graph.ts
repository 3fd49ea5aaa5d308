import { globSync, readFileSync } from "node:fs";
import { isBuiltin } from "node:module";
import { dirname, join, relative } from "node:path";
import { repositoryRoot, type Workspace } from "./workspaces.ts";

/**
 * The formatter puts each import and export statement at the start of a line. Up to the name it holds words and a few
 * signs, so no comment or text that says "from" is taken for one.
 */
const STATEMENT = /^(?:import\s*|(?:import|export)\s[\w\s{},*$]*\bfrom\s*)"([^"]+)"/gm;
/** Modules that are loaded, or only looked up, on first use. */
const CALL = /\bimport(?:\.meta\.resolve)?\(\s*"([^"]+)"/g;
const LAZY_REQUIRE = /\bcreateLazyRequire(?:<[^(]*>)?\(\s*"([^"]+)",\s*import\.meta\.url/g;
const IMPORTS = [STATEMENT, CALL, LAZY_REQUIRE];
const STAR_EXPORT = /^export (?:type )?\* from "([^"]+)"/gm;
/** Browsers load these packages too. */
const WITHOUT_RUNTIME_MODULES = new Set(["@plenvaro/contracts", "@plenvaro/deck"]);
/** A bundle imports nothing itself: the harness loads what its rows name. */
const PLUGIN_ROW = /^\s*(?:- )?name: "?(@[\w@./-]+)"?$/gm;

/** What is wrong with the imports between packages, a line each. */
export function packageGraphFaults(packages: Workspace[]): string[] {
  const bundles = new Set(packages.filter(({ manifest }) => manifest.kiv?.bundle).map(({ manifest }) => manifest.name));
  return [
    ...packages.flatMap((item) => [...importFaults(item, bundles), ...starFaults(item), ...runtimeModuleFaults(item)]),
    ...cycleFaults(packages),
  ];
}

function starFaults({ directory }: Workspace): string[] {
  return specifiersIn(directory, "src/**/*.{ts,tsx}", [STAR_EXPORT]).map(
    ({ file, specifier }) => `${relative(repositoryRoot, file)} exports all of ${specifier}: name what it offers`,
  );
}

function runtimeModuleFaults({ directory, manifest }: Workspace): string[] {
  if (!WITHOUT_RUNTIME_MODULES.has(manifest.name)) return [];
  return specifiersIn(directory, "src/**/*.{ts,tsx}", IMPORTS)
    .filter(({ specifier }) => isBuiltin(specifier))
    .map(({ file, specifier }) => `${relative(repositoryRoot, file)} imports ${specifier}, which no browser has`);
}

function importFaults({ directory, manifest }: Workspace, bundles: Set<string>): string[] {
  const place = relative(repositoryRoot, directory);
  // A package's test kit is loaded by tests alone, so what it imports needn't be installed for a start.
  const isKit = ({ file }: Import): boolean => relative(directory, file).startsWith(join("src", "testing"));
  const all = specifiersIn(directory, "src/**/*.{ts,tsx}", IMPORTS);
  const code = all.filter((item) => !isKit(item));
  const testCode = [...all.filter(isKit), ...specifiersIn(directory, "test/**/*.{ts,tsx}", IMPORTS)];
  const sources = packagesOf([...code, ...specifiersIn(directory, "*.patch.yml", [PLUGIN_ROW])], manifest.name);
  const tests = packagesOf(testCode, manifest.name);
  const dependencies = new Set(Object.keys(manifest.dependencies ?? {}));
  const devDependencies = new Set(Object.keys(manifest.devDependencies ?? {}));
  const faults: string[] = [];
  for (const { file, specifier } of [...code, ...testCode]) {
    const target = relative(directory, join(dirname(file), specifier));
    if (specifier.startsWith(".") && target.startsWith("..")) {
      faults.push(`${relative(repositoryRoot, file)} imports ${specifier} by its path: name the package instead`);
    }
  }
  for (const name of sources) {
    if (!dependencies.has(name)) faults.push(`${place} imports ${name} and doesn't declare it`);
  }
  for (const name of tests) {
    if (!dependencies.has(name) && !devDependencies.has(name)) {
      faults.push(`${place}: its tests import ${name}, which devDependencies don't declare`);
    }
  }
  for (const name of dependencies) {
    // There is no code in a bundle to import: a program that depends on one loads it by its name.
    if (!sources.has(name) && !bundles.has(name)) faults.push(`${place} declares ${name} and doesn't import it`);
  }
  for (const name of devDependencies) {
    if (dependencies.has(name) || !tests.has(name)) faults.push(`${place} declares ${name} for tests in vain`);
  }
  return faults;
}

interface Import {
  file: string;
  specifier: string;
}

function specifiersIn(directory: string, files: string, patterns: RegExp[]): Import[] {
  const paths = globSync(files, { cwd: directory, exclude: ["**/node_modules", "**/fixtures"] });
  return paths.flatMap((path) => {
    const file = join(directory, path);
    const text = readFileSync(file, "utf8");
    const matches = patterns.flatMap((pattern) => [...text.matchAll(pattern)]);
    return matches.map(([, specifier = ""]) => ({ file, specifier }));
  });
}

/** The packages, other than the importing one, that the specifiers lead to. */
function packagesOf(imports: Import[], own: string): Set<string> {
  const names = imports.flatMap(({ specifier }) => /^(?:@[\w.-]+\/)?[\w.-]+(?=\/|$)/.exec(specifier)?.[0] ?? []);
  return new Set(names.filter((name) => name !== own && !name.startsWith(".") && !isBuiltin(name)));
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
