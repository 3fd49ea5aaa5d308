import type { EventActor } from "@plenvaro/contracts";
import { DAY_MS } from "@plenvaro/contracts/durations";
import type { Matter } from "../records/matter.ts";
import type { WorkContext } from "../work-context.ts";
import { listMatters, requireMatter, save, subjectOf, update, withContext } from "./matters.ts";

export interface IdleSweep {
  /** Null switches the sweep off. */
  idle_days: number | null;
  /** True for a matter with a live run, or with a card that waits for a person. */
  busy?: (matter: Matter) => boolean;
}

const ARCHIVE: EventActor = { kind: "system", id: "archive" };
const RUNTIME: EventActor = { kind: "system", id: "runtime" };

/** Gives the matters that it archived. */
export function archiveIdle(work: WorkContext, { idle_days, busy = () => false }: IdleSweep): Matter[] {
  if (idle_days === null || idle_days <= 0) return [];
  const now = work.now();
  const idle = listMatters(work, { status: ["open", "waiting"], archived: false }).filter(
    (matter) => Date.parse(now) - Date.parse(matter.context.last_activity) >= idle_days * DAY_MS && !busy(matter),
  );
  if (idle.length === 0) return [];
  const archived = work.atomically(() => idle.map((matter) => save(work, { ...matter, archived_at: now })));
  work.emit({ type: "work.archived", actor: ARCHIVE, payload: { by: "auto", idle_days, count: archived.length } });
  return archived;
}

/** Whether a live run or a waiting card forbids it is for the caller to know. */
export function archive(work: WorkContext, id: string, person_id: string): Matter {
  const matter = requireMatter(work, id);
  if (matter.archived_at !== undefined || matter.status === "closed") return matter;
  const archived = save(work, { ...matter, archived_at: work.now() });
  const actor: EventActor = { kind: "person", id: person_id };
  work.emit({ type: "work.archived", subject: subjectOf(matter), actor, payload: { by: "user", count: 1 } });
  return archived;
}

/** `by` is the reason. It counts as activity, or the next sweep would take the matter again. */
export function unarchive(work: WorkContext, id: string, by: string, person_id?: string): Matter {
  const matter = requireMatter(work, id);
  if (matter.archived_at === undefined) return matter;
  return revive(work, matter, by, person_id === undefined ? ARCHIVE : { kind: "person", id: person_id });
}

/** Stores a matter in which something has just happened, which brings it back from the archive. */
export function saveActive(work: WorkContext, matter: Matter): Matter {
  return revive(work, matter, "activity", RUNTIME);
}

function revive(work: WorkContext, { archived_at, ...matter }: Matter, by: string, actor: EventActor): Matter {
  const active = update(work, withContext(matter, { last_activity: work.now() }));
  if (archived_at !== undefined)
    work.emit({ type: "work.unarchived", subject: subjectOf(active), actor, payload: { by } });
  return active;
}
