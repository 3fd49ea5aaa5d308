import {
  type FsActor,
  FsError,
  type FsObservation,
  type FsTarget,
  type FsVersionExpectation,
  type FsWriteExpectation,
} from "@quorvane-ai/kiv-fs";

/** Enough for the longest session. Who reads a file again after it was forgotten may change it again. */
const MAX_REMEMBERED = 20_000;

/** What each agent last saw of each file. An agent's changes have to fit that. */
export class ObservedFiles {
  /** The files seen longest ago come first. */
  private readonly observations = new Map<string, FsObservation>();

  record(target: FsTarget, observation: FsObservation, actor: FsActor): void {
    const key = keyOf(target, actor);
    this.observations.delete(key);
    this.observations.set(key, observation);
    if (this.observations.size <= MAX_REMEMBERED) return;
    const [oldest] = this.observations.keys();
    if (oldest !== undefined) this.observations.delete(oldest);
  }

  /** A file may be written by who has seen it, and created by anybody. */
  expectedForWrite(target: FsTarget, actor: FsActor): FsWriteExpectation {
    const seen = this.observations.get(keyOf(target, actor));
    return seen?.kind === "present" ? { kind: "replaceIfVersion", version: seen.version } : { kind: "createIfAbsent" };
  }

  /** What isn't to be created has to have been seen. */
  expectedForChange(target: FsTarget, actor: FsActor): FsVersionExpectation {
    const seen = this.observations.get(keyOf(target, actor));
    if (seen?.kind === "present") return { version: seen.version };
    throw new FsError(`cannot change "${target.displayPath}" without reading it first`, "FS_NOT_OBSERVED");
  }

  clear(): void {
    this.observations.clear();
  }
}

function keyOf({ targetKey }: FsTarget, { agent }: FsActor): string {
  return JSON.stringify([agent?.id, targetKey]);
}
