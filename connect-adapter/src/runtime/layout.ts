import { join } from "node:path";

/** As a version of a package is written. Nothing else may become the name of a directory. */
const VERSION_DIR_RE = /^\d+\.\d+\.\d+(?:-[0-9A-Za-z][0-9A-Za-z.-]*)?$/;

export interface RuntimeLayout {
  root: string;
  versionDir(version: string): string;
  currentFile: string;
  controlFile: string;
  supervisorFile: string;
  npmCache: string;
  stagingDir(version: string, startedMs: number): string;
  /** The runtime's own records. Removing the runtime leaves them. */
  dataDir: string;
}

export function isVersionDir(name: string): boolean {
  return VERSION_DIR_RE.test(name) && !name.includes("..");
}

/** Where everything of the runtime lies below the server's data directory. */
export function localRuntimeLayout(dataDir: string): RuntimeLayout {
  const root = join(dataDir, "runtime", "revev-connector");
  return {
    root,
    versionDir(version) {
      if (!isVersionDir(version)) throw new Error(`不是一个版本号：${version}`);
      return join(root, version);
    },
    currentFile: join(root, "current.json"),
    controlFile: join(root, "control.json"),
    supervisorFile: join(root, "supervisor.json"),
    npmCache: join(root, ".npm-cache"),
    stagingDir: (version, startedMs) => join(root, `.staging-${version}-${startedMs.toString(36)}`),
    dataDir: join(dataDir, "runtime", "revev-connector-data"),
  };
}
