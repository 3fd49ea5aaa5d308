import { dirname } from "node:path";
import { checkShape, checkTrust, checkVersions, contractsOf, semver, type TrustRules } from "./module-checks.ts";
import { readManifest, type ModuleEntry } from "./module-manifest.ts";

export interface ModuleRegistryOptions {
  /** A YAML file. Without one there are no modules. */
  manifestPath?: string;
  /** Whose modules may load. */
  publishers?: readonly string[];
  requireSignature?: boolean;
}

export interface ModuleHealth {
  id: string;
  /** Whether the module may load. */
  state: "active" | "refused";
  problem?: string;
}

/** Decides which add-on modules may load, and says why one may not. */
export class ModuleRegistry {
  private readonly manifestPath: string | undefined;
  private readonly trust: TrustRules;
  private records: ModuleHealth[] = [];

  constructor({ manifestPath, publishers = [], requireSignature = true }: ModuleRegistryOptions = {}) {
    this.manifestPath = manifestPath;
    this.trust = { publishers, requireSignature, directory: manifestPath === undefined ? "" : dirname(manifestPath) };
  }

  /** Reads the manifest again, and gives a record for each of its modules. */
  load(): ModuleHealth[] {
    const modules = this.manifestPath === undefined ? [] : readManifest(this.manifestPath);
    const problems = modules.map(
      (module) => checkShape(module) ?? checkTrust(module, this.trust) ?? checkVersions(module),
    );
    refuseUnmetRequirements(modules, problems);
    this.records = modules.map((module, index) => {
      const problem = problems[index];
      const id = typeof module?.id === "string" ? module.id : "";
      return problem === undefined ? { id, state: "active" } : { id, state: "refused", problem };
    });
    return this.records;
  }

  /** The records of the last load, in the order of the manifest. */
  health(): ModuleHealth[] {
    return this.records;
  }

  /** The first module with the id. */
  get(id: string): ModuleHealth | undefined {
    return this.records.find((record) => record.id === id);
  }
}

/** A module that is refused provides nothing, which can leave others without what they need. */
function refuseUnmetRequirements(modules: readonly ModuleEntry[], problems: (string | undefined)[]): void {
  let settled: boolean;
  do {
    settled = true;
    const provided = modules
      .filter((_, index) => problems[index] === undefined)
      .flatMap((m) => contractsOf(m.provides));
    for (const [index, module] of modules.entries()) {
      if (problems[index] !== undefined) continue;
      const unmet = contractsOf(module.requires).find(
        ([contract, range]) =>
          !provided.some(([name, version]) => name === contract && semver().satisfies(String(version), String(range))),
      );
      if (!unmet) continue;
      problems[index] = `requires.${unmet[0]}: no module provides ${String(unmet[1])}`;
      settled = false;
    }
  } while (!settled);
}
