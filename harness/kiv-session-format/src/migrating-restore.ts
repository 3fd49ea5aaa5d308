/*
 * Joins a decoder for the stored version to a chain of migration stages and collects what comes
 * out at the far end. A row goes from the decoder into the stream, through the stages and into the
 * collector, so no intermediate version of the log is held as a whole here. The stages are started
 * in the constructor, before any row is read. Finishing drains the decoder first and the stream
 * second, then hands header, cut and events to the artifact builder.
 */
import type { SessionFormatDecoder } from "./codec.ts";
import { SessionFormatEventCollector } from "./event-collector.ts";
import type { SessionFormatHeader } from "./format-header.ts";
import { CompiledSessionFormatMigrationStream, type SessionFormatChainEntry } from "./migration-stream.ts";
import type { SessionFormatMigration, SessionFormatMigrationInput, SessionFormatStage } from "./migration.ts";
import { throwUnsupportedRefusal } from "./refusal.ts";
import {
  type ArtifactBuilder,
  assertCurrentArtifact,
  finishDecoder,
  type RestoredSessionArtifact,
  type SessionFormatRestore,
} from "./restore.ts";

/** Restores a log that is stored in an older version: each row goes through all migrations as it is read. */
export class MigratingSessionFormatRestore<
  Header extends { readonly version: number },
> implements SessionFormatRestore<Header> {
  readonly header: SessionFormatHeader;
  private readonly collector = new SessionFormatEventCollector();
  private readonly decoder: SessionFormatDecoder;
  private readonly stream: CompiledSessionFormatMigrationStream;
  private readonly buildArtifact: ArtifactBuilder<Header>;
  private readonly currentVersion: number;

  constructor(
    decoder: SessionFormatDecoder,
    migrations: readonly SessionFormatMigration[],
    buildArtifact: ArtifactBuilder<Header>,
    currentVersion: number,
  ) {
    const { header, headerInheritedEventCount } = decoder;
    // Already carries the target version, while the decoder's header keeps the stored one, which
    // the stream needs to check where the chain begins.
    this.header = { ...header, version: currentVersion };
    this.decoder = decoder;
    this.stream = new CompiledSessionFormatMigrationStream(
      header,
      headerInheritedEventCount,
      startStages(header, headerInheritedEventCount, migrations),
      this.collector,
    );
    this.buildArtifact = buildArtifact;
    this.currentVersion = currentVersion;
  }

  decodeRow(row: unknown): void {
    this.decoder.decodeRow(row, this.stream);
  }

  finish(): RestoredSessionArtifact<Header> {
    // Must come before the stream is finished, as the decoder may still emit rows into it. The
    // count returned here is dropped, for it measures the stored version; the artifact gets the
    // one that the last migration reports.
    finishDecoder(this.decoder, this.stream, this.decoder.headerInheritedEventCount);
    const artifact = this.buildArtifact(this.header, this.stream.finish(), this.collector.values);
    assertCurrentArtifact(artifact, this.currentVersion);
    return artifact;
  }
}

function startStages(
  header: SessionFormatHeader,
  inheritedEventCount: number | undefined,
  migrations: readonly SessionFormatMigration[],
): SessionFormatChainEntry[] {
  // The known cut is handed from stage to stage: what one stage promises is the source count of
  // the next. Once a stage promises nothing, its successor starts with undefined, even if the
  // header line told the length.
  let sourceInheritedEventCount = inheritedEventCount;
  return migrations.map((migration) => {
    // Each stage sees the stored header with its own source version put in; the other members
    // aren't migrated on the way.
    const sourceHeader = { ...header, version: migration.fromVersion };
    const stage = startStage(migration, { sourceHeader, sourceInheritedEventCount });
    sourceInheritedEventCount = stage.headerInheritedEventCount;
    return { migration, stage };
  });
}

function startStage(migration: SessionFormatMigration, input: SessionFormatMigrationInput): SessionFormatStage {
  try {
    return migration.createStage(input);
  } catch (error) {
    throwUnsupportedRefusal(migration, error);
  }
}
