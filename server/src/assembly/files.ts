/*
 * Opens the stores and JSON files of one directory, and splits declarations into those of a brand
 * and those of the server. An owner can open only what was declared for it, but all owners of a
 * directory share one map of open files, so a second request gets the same object. Whoever opens a
 * file first ties its closing to their own endings, and a request after that opens it anew.
 */
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { openJsonFile, openStore, type Clock, type JsonFile, type JsonFileForm, type Store } from "@plenvaro/core";
import type { FeatureFile } from "./feature.ts";
import type { AtRest, Endings, FileOwner, Report } from "./server.ts";

export type DeclaredFiles = ReadonlyMap<string, FeatureFile>;

export interface FileContext {
  clock: Clock;
  atRest: AtRest;
  report: Report;
}

/** The declared files of the server, or of one brand. */
export class FileDirectory {
  private readonly directory: string;
  private readonly context: FileContext;
  private readonly opened = new Map<string, unknown>();

  constructor(directory: string, context: FileContext) {
    this.directory = directory;
    this.context = context;
  }

  /** For somebody who may open these files, and whose end closes what they were the first to open. */
  owner(declared: DeclaredFiles, endings: Endings): FileOwner {
    const declarationOf = (file: string): FeatureFile => {
      const declaration = declared.get(file);
      if (declaration) return declaration;
      throw new Error(`${file} is not declared for this place: see \`files\` of its feature, and their \`of\`.`);
    };
    // The declaration is checked even if the file is already open, so an owner that didn't declare
    // it can't get it through somebody else's opening. If `open` throws, nothing is recorded and
    // the next call tries again.
    const once = <Opened>(file: string, open: () => Opened): Opened => {
      declarationOf(file);
      if (!this.opened.has(file)) {
        this.opened.set(file, open());
        endings.onClose(() => this.opened.delete(file));
      }
      return this.opened.get(file) as Opened;
    };
    const pathOf = (file: string): string => {
      declarationOf(file);
      return join(this.directory, file);
    };
    return {
      directory: this.directory,
      pathOf,
      openStore: (file) =>
        once(file, () => {
          const store = this.openStore(file, declarationOf(file));
          const { openStores } = this.context.atRest;
          openStores.set(pathOf(file), store);
          endings.onClose(() => {
            openStores.delete(pathOf(file));
            store.close();
          });
          return store;
        }),
      openJsonFile: <Value>(file: string, form: JsonFileForm<Value>): JsonFile<Value> =>
        once(file, () => openJsonFile(pathOf(file), form, this.context)),
    };
  }

  private openStore(file: string, { migrations = [], fullSync = false }: FeatureFile): Store {
    const { clock, report } = this.context;
    const atRestKey = this.context.atRest.key;
    const dbPath = join(this.directory, file);
    // Without a key the property is left out altogether, not passed as undefined.
    const store = openStore(file, migrations, { dbPath, clock, fullSync, ...(atRestKey && { atRestKey }) });
    const { orphaned } = store.atRest;
    if (orphaned > 0) report(`${dbPath} was sealed with another key`, `${orphaned} records wait for that key`);
    return store;
  }
}

export function makePrivateDirectory(path: string): string {
  // An existing directory is no error, but it keeps its mode: 0o700 applies only to directories
  // created here.
  mkdirSync(path, { recursive: true, mode: 0o700 });
  return path;
}

/** Those that each brand has, and those that the server has once. */
export function declaredFiles(
  declarers: readonly { files?: Record<string, FeatureFile> }[],
): Record<"ofBrand" | "ofServer", DeclaredFiles> {
  const all = declarers.flatMap(({ files = {} }) => Object.entries(files));
  // Whatever isn't "brand" goes to the server, so files with `of` "shared" and "machine" both land
  // in `ofServer`. Within a group, a later declaration of the same name replaces the earlier one.
  return {
    ofBrand: new Map(all.filter(([, { of }]) => of === "brand")),
    ofServer: new Map(all.filter(([, { of }]) => of !== "brand")),
  };
}
