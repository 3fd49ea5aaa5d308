/*
 * Drafts a report from a written request, pins a draft as a saved report and adds blocks to a
 * saved one. The prompt is matched to a recipe, which gives a spec; the spec is validated, checked
 * for access and computed from a context loaded with the sources it needs. The store links the
 * steps under the person's id: draft puts a spec there, pin needs to find it, and addBlock works
 * on saved reports alone.
 */
import { randomUUID } from "node:crypto";
import { ApiError, type ReportRequest, type ReportsPort } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import {
  computeReport,
  matchRecipe,
  RANGE_DAYS,
  reportNeeds,
  specFromRecipe,
  summarizeReport,
  summaryNeeds,
  validateReportSpec,
  type ReportBlock,
  type ReportRecipe,
  type ReportSpec,
} from "@plenvaro/deck/reports";
import { readsOf, sourcesReadBy } from "./draft-reads.ts";
import { accessTo, requireAccess } from "./report-access.ts";
import type { ReportScope } from "./reports.ts";
import { DRAFT_PREFIX, remember } from "./snapshots.ts";

type Drafting = Pick<ReportsPort, "draft" | "pin" | "addBlock">;

export function draftingOperations({ brand, desk, org, store }: ReportScope): Drafting {
  /** Somebody outside the recipe's position who may read its figures gets the report for a position of their own. */
  function specFor(actor: Actor, recipe: ReportRecipe, request: ReportRequest): ReportSpec {
    const input = { ...request, id: DRAFT_PREFIX + randomUUID(), at: brand.clock.now() };
    const spec = specFromRecipe(recipe, input);
    // A duty named in the request is kept even if the actor has no access to it; requireAccess in
    // draft then decides.
    if (request.duty !== undefined || accessTo(desk, actor, spec)) return spec;
    const { sources } = summaryNeeds(spec);
    // A position qualifies only if it may read every source of the summary, not just some of them.
    const readers = desk
      .positions(actor)
      .filter(({ position_id }) => sources.every((source) => desk.mayRead(position_id, source)));
    // The position that the actor works in now comes first, else the first that qualifies.
    const own = readers.find(({ position_id }) => position_id === actor.assignment_id) ?? readers[0];
    // With no such position the recipe's own spec goes back, and requireAccess in draft has the
    // last word.
    if (own === undefined) return spec;
    const position = request.position ?? org.positionOfAssignment({ id: own.position_id, role_id: own.role_id })?.id;
    // Built from the same input, so the id and time are those of the first spec.
    return specFromRecipe(recipe, { ...input, position, duty: own.role_id });
  }

  return {
    async draft(actor, request) {
      const recipe = matchRecipe(request.prompt);
      if (recipe === undefined) {
        return { matched: false, answer: "没认出要看什么，换个说法试试（比如「订单都是从哪来的」）" };
      }
      const draft = checked(specFor(actor, recipe, request));
      const { spec, contextFor } = requireAccess(desk, actor, draft);
      const needs = reportNeeds(spec, spec.default_range);
      // The recipe's sources are loaded along with those of the blocks, because readsOf tells of
      // them from this same context. The Set drops a source that both lists name.
      const context = await contextFor({
        ...needs,
        sources: [...new Set([...needs.sources, ...sourcesReadBy(recipe)])],
      });
      const reads = readsOf(recipe, context, RANGE_DAYS[spec.default_range]);
      store.addDraft(actor.person_id, draft);
      return { matched: true, report: computeReport(spec, context), duty: spec.duties[0], reads };
    },

    async pin(actor, draft_id, { position, duty, refresh, title }) {
      const { workspace_id, person_id } = actor;
      const draft = store.draft(person_id, draft_id);
      if (draft === undefined) throw new ApiError("not_found", "这份草稿找不到了，再说一次");
      const duties = duty === undefined ? [] : [duty];
      // A copy with an id of its own; the draft object isn't changed.
      const spec = { ...draft, id: `rpt_${randomUUID()}`, position, duties, refresh, title: title ?? draft.title };
      // Kept even for somebody who has just lost the role: it is listed again when they get it back.
      store.save({ workspace_id, person_id, spec, position, duty, pinned_at: brand.clock.now(), version: 1 });

      const access = requireAccess(desk, actor, spec);
      // From here on the spec that requireAccess returned is used, not the saved one, for needs,
      // figures and summary alike.
      const context = await access.contextFor(reportNeeds(access.spec, spec.default_range));
      remember(store, actor, access, computeReport(access.spec, context), context);
      return summarizeReport(access.spec, context);
    },

    addBlock({ person_id }, id, prompt) {
      const saved = store.get(person_id, id);
      if (saved === undefined) throw new ApiError("not_found", "默认报表不能在这里改；说一句做一份新的");
      const recipe = matchRecipe(prompt);
      if (recipe === undefined) {
        return { changed: false, answer: "没认出要加哪一块，换个说法试试（比如「加一块：分新老客」）" };
      }
      const { chart } = recipe;
      const title = chart.title ?? recipe.title;
      // Compared by what the blocks show, so asking twice for the same chart leaves the report and
      // its version as they were.
      if (saved.spec.blocks.some((block) => keyOf(block) === keyOf(chart))) {
        return { changed: false, answer: `「${title}」已经在这份里了` };
      }
      // The version also makes the block's id unique: a report pinned at version 1 gets its first
      // added block as the recipe's id with "-2", the next with "-3".
      const version = saved.version + 1;
      const blocks = [...saved.spec.blocks, { ...chart, id: `${recipe.id}-${version}`, wide: false }];
      // Saved as new objects, so the spec and block list read from the store aren't altered in
      // place.
      store.save({ ...saved, version, spec: { ...saved.spec, blocks } });
      return { changed: true, answer: `加了一块「${title}」`, version };
    },
  };
}

function checked(spec: ReportSpec): ReportSpec {
  const problems = validateReportSpec(spec);
  // All problems go into one message. The spec comes from a recipe and not from the user's hand,
  // hence "internal".
  if (problems.length > 0) throw new ApiError("internal", problems.join("；"));
  return spec;
}

/** What a block shows. Its id won't do, since an added block gets a new one. */
function keyOf(block: ReportBlock): string {
  if (block.kind === "kpis") return block.id;
  // A trend is told apart by its metric, other charts by their dataset, so two of those on one
  // dataset count as the same block.
  return block.kind === "trend" ? `trend:${block.metric}` : block.dataset;
}
