import { existsSync, globSync, readFileSync } from "node:fs";
import { dirname, join, relative, sep } from "node:path";

/** Statements and calls that load a file by its path. `import type` loads nothing; `import { type … }` does. */
const LOADS = [
  /^(?:import\s*|(?:import|export)\s(?!type\s)[\w\s{},*$]*\bfrom\s*)"(\.[^"]+)"/gm,
  /(?<!typeof )\bimport\(\s*"(\.[^"]+)"/g,
];

/** Where the server's code reaches into the directory of a feature, past its `feature.ts` and `index.ts`. A line each. */
export function featureBorderFaults(repositoryRoot: string): string[] {
  const sources = join(repositoryRoot, "server", "src");
  // The assembly is everybody's.
  const isFeature = (name: string): boolean => name !== "assembly" && existsSync(join(sources, name, "feature.ts"));
  return globSync("**/*.ts", { cwd: sources }).flatMap((path) => {
    const file = join(sources, path);
    const text = readFileSync(file, "utf8");
    const specifiers = LOADS.flatMap((pattern) => [...text.matchAll(pattern)]).map(([, specifier = ""]) => specifier);
    return specifiers.flatMap((specifier) => {
      const [feature = "", ...inside] = join(dirname(path), specifier).split(sep);
      // A directory can hold further features, each with a `feature.ts` of its own.
      const isOffered = inside.at(-1) === "feature.ts" || inside[0] === "index.ts";
      if (feature === path.split(sep)[0] || isOffered || !isFeature(feature)) return [];
      return `${relative(repositoryRoot, file)} imports ${specifier}: use what ${feature}/feature.ts or ${feature}/index.ts offers`;
    });
  });
}
