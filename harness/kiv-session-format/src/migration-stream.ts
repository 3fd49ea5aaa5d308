/*
 * Links migration stages so that each one writes straight into the next and the last one into the
 * given output. Each stage sits behind a link that turns its failures into refusals naming its
 * migration. Events and runs enter at the first link; finishing walks the links in the same
 * direction and yields the inherited count of the last. With no entries, the input is the output
 * itself and the source count is the answer.
 */
import type { CompactRun, SessionFormatOutput, StoredEvent } from "./codec.ts";
import { SessionFormatError, SessionFormatUnsupportedMigrationError } from "./format-error.ts";
import type { SessionFormatHeader } from "./format-header.ts";
import type { SessionFormatMigration, SessionFormatStage } from "./migration.ts";
import { throwUnsupportedRefusal } from "./refusal.ts";
import { count } from "./value-checks.ts";

export interface SessionFormatChainEntry {
  readonly migration: SessionFormatMigration;
  readonly stage: SessionFormatStage;
}

/** Several migrations as one stream: what goes in leaves the last stage for the final output, event by event. */
export class CompiledSessionFormatMigrationStream implements SessionFormatOutput {
  private readonly links: ChainLink[] = [];
  private readonly input: SessionFormatOutput;
  private readonly sourceInheritedEventCount: number | undefined;

  /** `entries` begin with the oldest migration. */
  constructor(
    sourceHeader: Pick<SessionFormatHeader, "version">,
    sourceInheritedEventCount: number | undefined,
    entries: readonly SessionFormatChainEntry[],
    output: SessionFormatOutput,
  ) {
    entries.forEach(({ migration }, place) => {
      // The chain may have no gap and no wrong order: for a v2 source, the entries must start from
      // 2, 3, 4 and so on.
      const version = sourceHeader.version + place;
      if (migration.fromVersion !== version) {
        throw new SessionFormatError(`${migration.name} can't take a format v${version} Session`);
      }
    });
    let next = output;
    // Built from the end, because a link needs its successor when it is made. Unshifting brings
    // the list back to oldest first, which finishing depends on.
    for (const entry of entries.toReversed()) {
      const link = new ChainLink(entry, next);
      this.links.unshift(link);
      next = link;
    }
    this.input = next;
    this.sourceInheritedEventCount = sourceInheritedEventCount;
  }

  emitEvent(event: StoredEvent): void {
    this.input.emitEvent(event);
  }

  emitRun(run: CompactRun): void {
    this.input.emitRun(run);
  }

  /** Returns the length of the inherited prefix after the last migration. */
  finish(): number {
    // From the first stage to the last, for each may still emit into the next.
    let inheritedEventCount = this.sourceInheritedEventCount;
    for (const link of this.links) inheritedEventCount = link.finish();
    // Undefined gets this far only if there are no links and the source count was unknown; it is
    // then rejected here.
    return count(inheritedEventCount, "finished Session inherited event count");
  }
}

class ChainLink implements SessionFormatOutput {
  private readonly entry: SessionFormatChainEntry;
  private readonly output: SessionFormatOutput;

  constructor(entry: SessionFormatChainEntry, output: SessionFormatOutput) {
    this.entry = entry;
    this.output = output;
  }

  emitEvent(event: StoredEvent): void {
    // The next link runs inside this call, so its refusal also passes through this guard, which
    // rethrows it unchanged. An error from the final output, however, is put down to the last
    // migration.
    this.guard((stage) => stage.transformEvent(event, this.output));
  }

  emitRun(run: CompactRun): void {
    this.guard((stage) => stage.transformRun(run, this.output));
  }

  finish(): number {
    const { migration, stage } = this.entry;
    const inheritedEventCount = this.guard(() => stage.finish(this.output));
    const promised = stage.headerInheritedEventCount;
    // Compared outside the guard, so the message stands without the refusal prefix. Later stages
    // were started with the promised number and would have worked from a wrong cut.
    if (promised !== undefined && inheritedEventCount !== promised) {
      throw new SessionFormatUnsupportedMigrationError(`${migration.name} changed its predeclared inherited cut`);
    }
    return inheritedEventCount;
  }

  private guard<Result>(step: (stage: SessionFormatStage) => Result): Result {
    try {
      return step(this.entry.stage);
    } catch (error) {
      throwUnsupportedRefusal(this.entry.migration, error);
    }
  }
}
