/*
 * Defines what a restore takes and returns, and restores logs that need no migration. Rows go from
 * the decoder directly into a collector; finishing drains the decoder, checks the inherited count
 * against the promised one, builds the artifact and checks its version. The two checks at the end
 * stand as functions of their own, so that a restore with migrations can apply them too.
 */
import type { SessionFormatDecoder, SessionFormatOutput, StoredEvent } from "./codec.ts";
import { SessionFormatEventCollector } from "./event-collector.ts";
import { SessionFormatError } from "./format-error.ts";
import type { SessionFormatHeader } from "./format-header.ts";

/** A whole log in the current version. */
export interface RestoredSessionArtifact<Header = SessionFormatHeader> {
  readonly header: Header;
  /**
   * Counts events from the start of the log: with 3, the first three of the events are the
   * inherited prefix.
   */
  readonly inheritedEventCount: number;
  readonly events: StoredEvent[];
}

/** Takes the rows of one log in stored order, and is finished once. */
export interface SessionFormatRestore<Header = SessionFormatHeader> {
  readonly header: SessionFormatHeader;
  decodeRow(row: unknown): void;
  finish(): RestoredSessionArtifact<Header>;
}

/**
 * Makes the final artifact from the plain parts. It also turns the general header into the
 * specific header type, which is why the result is checked for its version afterwards.
 */
export type ArtifactBuilder<Header> = (
  header: SessionFormatHeader,
  inheritedEventCount: number,
  events: StoredEvent[],
) => RestoredSessionArtifact<Header>;

/** Restores a log that is stored in the current version. */
export class CurrentSessionFormatRestore<
  Header extends { readonly version: number },
> implements SessionFormatRestore<Header> {
  readonly header: SessionFormatHeader;
  private readonly collector = new SessionFormatEventCollector();
  private readonly decoder: SessionFormatDecoder;
  /**
   * Given by the caller rather than read from the decoder; undefined turns the comparison at the
   * end off.
   */
  private readonly sourceInheritedEventCount: number | undefined;
  private readonly buildArtifact: ArtifactBuilder<Header>;
  private readonly currentVersion: number;

  constructor(
    decoder: SessionFormatDecoder,
    sourceInheritedEventCount: number | undefined,
    buildArtifact: ArtifactBuilder<Header>,
    currentVersion: number,
  ) {
    this.header = decoder.header;
    this.decoder = decoder;
    this.sourceInheritedEventCount = sourceInheritedEventCount;
    this.buildArtifact = buildArtifact;
    this.currentVersion = currentVersion;
  }

  decodeRow(row: unknown): void {
    this.decoder.decodeRow(row, this.collector);
  }

  finish(): RestoredSessionArtifact<Header> {
    // Has to run before the collected events are used, since the decoder may hold some back until
    // now.
    const inheritedEventCount = finishDecoder(this.decoder, this.collector, this.sourceInheritedEventCount);
    // The builder gets the collector's own array, not a copy.
    const artifact = this.buildArtifact(this.header, inheritedEventCount, this.collector.values);
    assertCurrentArtifact(artifact, this.currentVersion);
    return artifact;
  }
}

/** `sourceInheritedEventCount` is what the header line promised, if it did. */
export function finishDecoder(
  decoder: SessionFormatDecoder,
  output: SessionFormatOutput,
  sourceInheritedEventCount: number | undefined,
): number {
  const inheritedEventCount = decoder.finish(output);
  // The count is known for certain only after the last row. A promise of 4 that ends in 3 fails,
  // while a missing promise accepts whatever the decoder reports.
  if (sourceInheritedEventCount !== undefined && inheritedEventCount !== sourceInheritedEventCount) {
    throw new SessionFormatError("streaming decoder changed its predeclared inherited cut");
  }
  return inheritedEventCount;
}

/**
 * Guards against a builder that returns a header of another version; nothing but the version is
 * looked at.
 */
export function assertCurrentArtifact(
  artifact: RestoredSessionArtifact<{ readonly version: number }>,
  currentVersion: number,
): void {
  const { version } = artifact.header;
  if (version !== currentVersion) {
    throw new SessionFormatError(`restored Session has format v${version}, expected v${currentVersion}`);
  }
}
