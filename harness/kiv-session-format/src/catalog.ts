/*
 * Ties the codecs and migrations of all supported versions into one entry point for reading a log.
 * readHeader classifies a header line and brings an older one into the current form. createRestore
 * builds on that reading, picks the decoder of the log's own version and gives the restore a
 * function that assembles and checks the artifact at the end. Logs of the current version go
 * through without migrations, older ones through a chain of them.
 */
import { isCount, isJsonObject } from "@quorvane-ai/kiv-util-values";
import type { SessionFormatCodec, SessionFormatRecovery, StoredEvent } from "./codec.ts";
import { SessionFormatError } from "./format-error.ts";
import type { SessionFormatHeader } from "./format-header.ts";
import { MigratingSessionFormatRestore } from "./migrating-restore.ts";
import type { SessionFormatMigration } from "./migration.ts";
import { throwUnsupportedRefusal } from "./refusal.ts";
import { CurrentSessionFormatRestore, type RestoredSessionArtifact, type SessionFormatRestore } from "./restore.ts";

/** What a catalog makes of a header line. */
export type SessionHeaderReading<Header> =
  | { readonly status: "current" | "migration-required"; readonly header: Header }
  /** Written by a newer harness, or older than every codec here. */
  | { readonly status: "newer" | "unsupported"; readonly version: number }
  | { readonly status: "malformed"; readonly error: unknown };

export interface SessionRestoreOptions {
  readonly recovery?: SessionFormatRecovery;
  /**
   * Which logs are also checked for how their events hang together: with "full", the default, all; with "transformed"
   * only those that a migration has rewritten.
   */
  readonly validation?: "full" | "transformed";
}

export interface SessionFormatCatalog<Header> {
  readonly currentVersion: number;
  readHeader(value: unknown): SessionHeaderReading<Header>;
  createRestore(header: unknown, options?: SessionRestoreOptions): SessionFormatRestore<Header>;
}

export interface SessionFormatCatalogParts<Header extends SessionFormatHeader> {
  readonly current: SessionFormatCodec<Header>;
  readonly historical: readonly SessionFormatCodec[];
  /** One for each step from the oldest historical version to the current one. */
  readonly migrations: readonly SessionFormatMigration[];
  /** Throws if the events of a log don't fit together. */
  readonly assertRelationships: (artifact: RestoredSessionArtifact<Header>) => void;
}

export function createSessionFormatCatalog<Header extends SessionFormatHeader>(
  parts: SessionFormatCatalogParts<Header>,
): SessionFormatCatalog<Header> {
  const { current, assertRelationships } = parts;
  const currentVersion = current.version;
  const historical = new Map(parts.historical.map((codec) => [codec.version, codec]));
  const migrations = new Map(parts.migrations.map((migration) => [migration.fromVersion, migration]));
  // The chains are thrown away here; building them makes a gap in the migrations fail when the
  // catalog is created, not when an old log is opened.
  for (const version of historical.keys()) migrationsFrom(version);

  function migrationsFrom(version: number): SessionFormatMigration[] {
    const chain: SessionFormatMigration[] = [];
    // Each migration leads one version up. With current version 4, a log of version 2 gets the
    // migrations from 2 and from 3, and a log of version 4 gets an empty chain.
    for (let from = version; from < currentVersion; from += 1) {
      const migration = migrations.get(from);
      if (migration === undefined)
        throw new SessionFormatError(`no migration leads from format v${from} to v${from + 1}`);
      chain.push(migration);
    }
    return chain;
  }

  function readHeader(value: unknown): SessionHeaderReading<Header> {
    const version = isJsonObject(value) ? value.version : undefined;
    // A value that isn't an object has no version either and ends here. Past this point the
    // version can be compared as a number.
    if (!isCount(version))
      return { status: "malformed", error: new SessionFormatError("Session header has no version") };
    // This comes before any decoding, as no codec here knows what a newer header looks like.
    if (version > currentVersion) return { status: "newer", version };
    try {
      if (version === currentVersion) return { status: "current", header: current.decodeHeader(value) };
      const codec = historical.get(version);
      if (codec === undefined) return { status: "unsupported", version };
      // The old codec reads the header in its own form first. If the result doesn't hold up as a
      // current header, the catch below reports it as malformed as well.
      return { status: "migration-required", header: inCurrentForm(codec.decodeHeader(value)) };
    } catch (error) {
      return { status: "malformed", error };
    }
  }

  function inCurrentForm(header: SessionFormatHeader): Header {
    // The type is put back because a decoded header may lack it, and the version comes after the
    // spread to replace the old one. Decoding again applies the current checks to the result.
    return current.decodeHeader({ ...header, type: "session", version: currentVersion });
  }

  /** The log was sound in its own version. If it isn't now, it can't be migrated: it isn't corrupt. */
  function assertMigrated(artifact: RestoredSessionArtifact<Header>, migration: SessionFormatMigration): void {
    try {
      assertRelationships(artifact);
    } catch (error) {
      throwUnsupportedRefusal(migration, error);
    }
  }

  function createRestore(header: unknown, options: SessionRestoreOptions = {}): SessionFormatRestore<Header> {
    const { recovery = "strict", validation = "full" } = options;
    const reading = readHeader(header);
    // The error found while reading is thrown as it is, so the caller sees the reason and not a
    // general refusal.
    if (reading.status === "malformed") throw reading.error;
    if (reading.status === "newer" || reading.status === "unsupported") {
      throw new SessionFormatError(`no codec reads a format v${reading.version} Session`);
    }
    // The cast holds because readHeader has found a version in this value.
    const version = (header as SessionFormatHeader).version;
    const chain = migrationsFrom(version);
    // Handed to the restore, to be called with the header, count and events it ends up with. A
    // migrated log is checked whatever validation says; with "transformed", a log of the current
    // version isn't.
    const buildArtifact = (restored: SessionFormatHeader, inheritedEventCount: number, events: StoredEvent[]) => {
      const artifact = { header: inCurrentForm(restored), inheritedEventCount, events };
      // A failed check is put down to the last step: for a log brought from 2 to 4, that is the
      // migration from 3.
      const lastMigration = chain.at(-1);
      if (lastMigration !== undefined) assertMigrated(artifact, lastMigration);
      else if (validation === "full") assertRelationships(artifact);
      return artifact;
    };
    // The decoder gets the header as it was read, not the form that readHeader raised it to,
    // because it belongs to the log's own version.
    const decoder = (historical.get(version) ?? current).createDecoder(header, recovery);
    if (reading.status === "current") {
      return new CurrentSessionFormatRestore(decoder, decoder.headerInheritedEventCount, buildArtifact, currentVersion);
    }
    return new MigratingSessionFormatRestore(decoder, chain, buildArtifact, currentVersion);
  }

  return { currentVersion, readHeader, createRestore };
}
