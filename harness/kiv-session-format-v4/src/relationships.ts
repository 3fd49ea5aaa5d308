/*
 * Checks a whole log in two passes over the events of known types. The first admits each row and,
 * past the inherited part, checks delivery markers and catalog children; the second walks the
 * lifecycle. Failures of the walk leave as SessionFormatError, whatever threw them.
 */
import { KNOWN_SESSION_EVENT_TYPES, SESSION_FORMAT_VERSION } from "@quorvane-ai/kiv-session";
import {
  nativeCatalogFact,
  type RestoredSessionArtifact,
  SessionFormatError,
  validateDeliveryAccepted,
} from "@quorvane-ai/kiv-session-format";
import { LifecycleWalker } from "./lifecycle.ts";
import { assertV4RowAdmission } from "./row-admission.ts";

/** Checks how the events of a whole log hang together. Those of unknown types count for nothing. */
export function assertReleasedV4Relationships(
  artifact: RestoredSessionArtifact<{ readonly id: string }>,
  knownEventTypes: ReadonlySet<string> = KNOWN_SESSION_EVENT_TYPES,
): void {
  const { header, inheritedEventCount, events } = artifact;
  const known = events.filter(({ type }) => knownEventTypes.has(type));
  const children = new CatalogChildren();
  for (const event of known) {
    assertV4RowAdmission(event, knownEventTypes);
    // Inherited markers and children belong to the source session. With a count of 3, seqs 0 to 2
    // are admitted as rows but not compared with this header or its children.
    if (event.seq < inheritedEventCount) continue;
    const deliveredId = validateDeliveryAccepted(event, SESSION_FORMAT_VERSION);
    if (deliveredId !== undefined && deliveredId !== header.id) {
      throw new SessionFormatError("current-generation delivery marker names the wrong Session");
    }
    if (event.type === "subagent/catalog") children.add(event.data);
  }
  // The walker gets all events, not just the known ones: it looks them up by seq, and a filtered
  // list would shift the positions.
  const walker = new LifecycleWalker(events);
  for (const event of known) {
    try {
      walker.visit(event);
    } catch (error) {
      if (error instanceof SessionFormatError) throw error;
      throw new SessionFormatError((error as Error).message, { cause: error });
    }
  }
}

/** The children that a session delegated to. Each has one entry, and a name at most one child. */
class CatalogChildren {
  private readonly ids = new Set<string>();
  private readonly names = new Set<string>();

  add(value: unknown): void {
    const { childId, name } = nativeCatalogFact(value);
    if (this.ids.has(childId)) throw new SessionFormatError(`duplicate catalog child ${childId}`);
    this.ids.add(childId);
    // Facts of versions before 3 may have no name, so the id alone must be unique for them.
    if (name === undefined) return;
    if (this.names.has(name)) throw new SessionFormatError(`duplicate catalog child name ${name}`);
    this.names.add(name);
  }
}
