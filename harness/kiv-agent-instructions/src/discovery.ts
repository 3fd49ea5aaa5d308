import { hash } from "node:crypto";
import { join, posix } from "node:path";
import type { Settings } from "./config.ts";
import { type Disk, readBounded } from "./disk.ts";
import { isInside, type Project } from "./project.ts";
import { instructionScopeKey, isGlobalDirectory } from "./scope.ts";

const GLOBAL_CANDIDATE = "AGENTS.md";

/** A place where an instruction file may be. */
export interface Candidate {
  readonly scope: string;
  /** The directory that it applies to, as its scope names it. */
  readonly directory: string;
  readonly absolutePath: string;
  readonly displayPath: string;
}

export interface InstructionFile extends Candidate {
  readonly content: string;
  readonly version: string;
  readonly digest: string;
  readonly trimmedDigest: string;
}

export interface Discovery {
  /** The widest first. */
  readonly files: readonly InstructionFile[];
  /** What may well be there, but can't be read now. */
  readonly unavailable: readonly Candidate[];
}

type Probe =
  | { readonly kind: "present"; readonly file: InstructionFile }
  | { readonly kind: "absent" }
  | { readonly kind: "unavailable"; readonly candidate: Candidate };

export interface Search {
  readonly project: Project;
  readonly disk: Disk;
  readonly signal: AbortSignal;
}

/** Finds the instruction files of one session. A file is read again only when its version has changed. */
export class InstructionFinder {
  private readonly settings: Settings;
  private readonly warn: (message: string) => void;
  private readonly refusedPaths = new Set<string>();
  private lastRead = new Map<string, InstructionFile>();

  constructor(settings: Settings, warn: (message: string) => void) {
    this.settings = settings;
    this.warn = warn;
  }

  /** Looks in the two homes, and then in these directories of the project. */
  async discover(directories: readonly string[], search: Search): Promise<Discovery> {
    const candidates = this.candidatesIn(directories, search.project);
    const probes = await Promise.all(candidates.map((candidate) => this.probe(candidate, search)));
    search.signal.throwIfAborted();
    const files = probes.flatMap((probe) => (probe.kind === "present" ? [probe.file] : []));
    this.lastRead = new Map(files.map((file) => [cacheKey(file), file]));
    return {
      files: dedupInstructionFilesByCandidateGroup(files),
      unavailable: probes.flatMap((probe) => (probe.kind === "unavailable" ? [probe.candidate] : [])),
    };
  }

  private candidatesIn(directories: readonly string[], { root }: Project): Candidate[] {
    const { globalRoots, instructionFileCandidates, localInstructionFileCandidates } = this.settings;
    const names = [...instructionFileCandidates, ...localInstructionFileCandidates];
    const candidate = (directory: string, name: string, location: string, display: string): Candidate => ({
      scope: instructionScopeKey(directory, name),
      directory,
      absolutePath: join(location, name),
      displayPath: posix.join(display, name),
    });
    return [
      ...globalRoots.map(({ label, directory, display }) => candidate(label, GLOBAL_CANDIDATE, directory, display)),
      ...directories.flatMap((below) => names.map((name) => candidate(below, name, join(root, below), below))),
    ];
  }

  private async probe(candidate: Candidate, { project, disk, signal }: Search): Promise<Probe> {
    try {
      const entry = await disk.find(candidate.absolutePath, signal);
      if (!entry?.isFile) return { kind: "absent" };
      // A project is somebody else's work: with a link it could have any of the user's files sent to the provider.
      if (!isGlobalDirectory(candidate.directory) && !isInside(project.realRoot, entry.realPath)) {
        this.reportRefusal(candidate);
        return { kind: "absent" };
      }
      const { version } = entry;
      const known = this.lastRead.get(cacheKey(candidate));
      if (known?.version === version) return { kind: "present", file: known };
      const content = await readBounded(entry, this.settings.maxSourceBytes, signal);
      if (content === undefined) return { kind: "unavailable", candidate };
      const digests = { digest: hash("sha1", content), trimmedDigest: hash("sha1", content.trim()) };
      return { kind: "present", file: { ...candidate, content, version, ...digests } };
    } catch {
      // Work goes on without a file that can't be read. The next step tries again.
      return { kind: "unavailable", candidate };
    }
  }

  private reportRefusal({ absolutePath }: Candidate): void {
    if (this.refusedPaths.has(absolutePath)) return;
    this.refusedPaths.add(absolutePath);
    this.warn(`agent-instructions: skipped ${JSON.stringify(absolutePath)}, which leads out of the project`);
  }
}

function cacheKey({ scope, absolutePath }: Candidate): string {
  return `${scope}\0${absolutePath}`;
}

/** Of the files of one directory that say the same, the first. */
function dedupInstructionFilesByCandidateGroup(files: readonly InstructionFile[]): InstructionFile[] {
  const kept = new Map<string, InstructionFile>();
  for (const file of files) {
    const key = `${file.trimmedDigest}${file.directory}`;
    if (!kept.has(key)) kept.set(key, file);
  }
  return [...kept.values()];
}
