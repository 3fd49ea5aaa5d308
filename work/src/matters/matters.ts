/*
 * Creates, reads and changes the matters of one workspace. Lookups by id go through `getMatter`,
 * which treats a matter of another workspace as absent. Changes are made on a copy, which `update`
 * stamps with the time and `save` hands to the store. The functions that set a single thing return
 * the matter untouched when nothing would change, so a repeated call doesn't move `updated_at`.
 */
import { referenceKey, type RecordRef } from "@plenvaro/contracts";
import { cleanTitle } from "../records/fields.ts";
import type { Matter, MatterContext, MatterStatus, TitleSource } from "../records/matter.ts";
import type { MatterFilter } from "../store/filters.ts";
import { isVisibleTo, type Viewer } from "../store/visibility.ts";
import type { WorkContext } from "../work-context.ts";
import { WorkError } from "../work-error.ts";

/**
 * Along with `kind`, these members of a new matter are stored just as the caller gave them;
 * `createMatter` gathers them in `placement`.
 */
type Placement = "entry" | "role_id" | "position_id" | "position_template_id" | "goal_id" | "ask";

export interface MatterInput
  extends
    Pick<Matter, "kind" | "title" | Placement>,
    Partial<Pick<Matter, "title_source"> & Pick<MatterContext, "summary" | "participants" | "pinned">> {}

export function createMatter(work: WorkContext, input: MatterInput): Matter {
  const { title, title_source = "brief", summary = "", participants = [], pinned = [], ...placement } = input;
  const now = work.now();
  // `placement` is spread first, so the id, workspace and status below win over members of the
  // same name. Pinned refs with equal keys collapse into one, which keeps the place of the first
  // and the value of the last: a1, b, a2 becomes a2, b.
  return save(work, {
    ...placement,
    id: work.newId("mat"),
    workspace_id: work.workspace_id,
    status: "open",
    title: cleanTitle(title),
    title_source,
    context: {
      summary,
      last_activity: now,
      participants: [...new Set(participants)],
      pinned: [...new Map(pinned.map((ref) => [referenceKey(ref), ref])).values()],
    },
    created_at: now,
    updated_at: now,
  });
}

export function getMatter({ store, workspace_id }: WorkContext, id: string): Matter | undefined {
  // The store is asked by id alone, so the workspace has to be compared here.
  const matter = store.getMatter(id);
  return matter?.workspace_id === workspace_id ? matter : undefined;
}

export function requireMatter(work: WorkContext, id: string): Matter {
  return getMatter(work, id) ?? noSuchMatter();
}

/** One that the viewer may not see is as missing as one that doesn't exist. */
export function requireVisibleMatter(work: WorkContext, id: string, viewer: Viewer): Matter {
  const matter = requireMatter(work, id);
  return isVisibleTo(matter, viewer) ? matter : noSuchMatter();
}

export function listMatters(work: WorkContext, filter: Omit<MatterFilter, "workspace_id"> = {}): Matter[] {
  return work.store.listMatters({ ...filter, workspace_id: work.workspace_id });
}

/** A title that a person gave is replaced only by a person. */
export function retitle(work: WorkContext, id: string, text: string, title_source: TitleSource): Matter {
  const matter = requireMatter(work, id);
  const title = cleanTitle(text);
  if (matter.title_source === "user" && title_source !== "user") return matter;
  // The source counts too. When a person gives the title that is already there, it is still
  // stored, and from then on it is protected as theirs.
  if (matter.title === title && matter.title_source === title_source) return matter;
  return update(work, { ...matter, title, title_source });
}

/** Without a model the matter follows the brand's default again. */
export function setModel(work: WorkContext, id: string, model: string | undefined, effort?: string): Matter {
  const matter = requireMatter(work, id);
  const name = model?.trim() || undefined;
  // An effort means nothing without a model, so a blank name clears both.
  const model_effort = (name && effort) || undefined;
  if (matter.model === name && matter.model_effort === model_effort) return matter;
  // Both old values are taken out first. The spreads below add nothing for a missing name, so the
  // old model would otherwise survive.
  const { model: _model, model_effort: _effort, ...rest } = matter;
  return update(work, { ...rest, ...(name && { model: name }), ...(model_effort && { model_effort }) });
}

export function setStatus(work: WorkContext, id: string, status: MatterStatus): Matter {
  const matter = requireMatter(work, id);
  return matter.status === status ? matter : update(work, { ...matter, status });
}

export function pin(work: WorkContext, id: string, ref: RecordRef): Matter {
  const matter = requireMatter(work, id);
  const { pinned } = matter.context;
  // Compared by key, since two refs to the same record may be different objects.
  if (pinned.some((other) => referenceKey(other) === referenceKey(ref))) return matter;
  return update(work, withContext(matter, { pinned: [...pinned, ref] }));
}

export function addParticipant(work: WorkContext, id: string, person_id: string): Matter {
  const matter = requireMatter(work, id);
  const { participants } = matter.context;
  if (participants.includes(person_id)) return matter;
  return update(work, withContext(matter, { participants: [...participants, person_id] }));
}

/**
 * Stores nothing. Lists are replaced and not merged, so a change to `participants` or `pinned`
 * must carry the full new list.
 */
export function withContext(matter: Matter, change: Partial<MatterContext>): Matter {
  return { ...matter, context: { ...matter.context, ...change } };
}

export function subjectOf({ id }: Matter): RecordRef {
  return { type: "matter", id };
}

/** Stores the matter as changed now. */
export function update(work: WorkContext, matter: Matter): Matter {
  return save(work, { ...matter, updated_at: work.now() });
}

/**
 * Leaves `updated_at` alone, which `markHandoff` and `archive` rely on. The whole matter is
 * written, so a copy read before another change would carry old values back.
 */
export function save({ store }: WorkContext, matter: Matter): Matter {
  store.putMatter(matter);
  return matter;
}

/**
 * The return type `never` lets this stand after `??` without adding undefined to the result.
 */
function noSuchMatter(): never {
  throw new WorkError("not_found", "没有这件事");
}
