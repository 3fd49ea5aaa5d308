import type { CompactRun, SessionFormatOutput, StoredEvent } from "./codec.ts";
import { SessionFormatError } from "./format-error.ts";
import type { SessionFormatHeader } from "./format-header.ts";
import { formatVersion } from "./value-checks.ts";

export interface SessionFormatMigrationInput {
  readonly sourceHeader: SessionFormatHeader;
  /** The length of the inherited prefix, if it is known before the events are read. */
  readonly sourceInheritedEventCount: number | undefined;
}

/** One running migration of one log. */
export interface SessionFormatStage {
  /** Promised by stages that leave every event in its place. */
  readonly headerInheritedEventCount?: number;
  transformEvent(event: StoredEvent, output: SessionFormatOutput): void;
  transformRun(run: CompactRun, output: SessionFormatOutput): void;
  /** Emits what is still held back. Returns the length of the inherited prefix of what was emitted. */
  finish(output: SessionFormatOutput): number;
}

/** The step from one version of the format to the next. */
export interface SessionFormatMigration {
  readonly name: string;
  readonly fromVersion: number;
  readonly toVersion: number;
  readonly createStage: (input: SessionFormatMigrationInput) => SessionFormatStage;
}

export function defineSessionFormatMigration(declaration: SessionFormatMigration): SessionFormatMigration {
  const { name, fromVersion, toVersion, createStage } = declaration;
  if (typeof name !== "string" || name === "") {
    throw new SessionFormatError("Session migration name must be a non-empty string");
  }
  formatVersion(fromVersion, `${name} fromVersion`);
  formatVersion(toVersion, `${name} toVersion`);
  if (toVersion !== fromVersion + 1) {
    throw new SessionFormatError(`${name} must declare adjacent v${fromVersion}->v${fromVersion + 1}`);
  }
  return Object.freeze({ name, fromVersion, toVersion, createStage });
}
