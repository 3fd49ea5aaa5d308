/*
 * Turns drafts into a plan that a person can confirm, and retires the notes of a batch again.
 * Drafts come from the model through `planTool` or from a meeting through `planMeeting`, and both
 * lead to `planOf`, which matches them with the actor's positions. Neither stores or sends
 * anything: the plan goes back to the caller, and sending starts only with `confirm`.
 */
import { randomUUID } from "node:crypto";
import type { FanoutPlan } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import { textOf } from "@plenvaro/contracts/cards";
import { cutCharacters } from "@plenvaro/contracts/text";
import type { MeetingDraft } from "@plenvaro/roles";
import { FANOUT_MAX_ITEMS, resolveMeetingFanout } from "@plenvaro/roles/routing";
import type { Brand } from "../../assembly/brand.ts";
import { knowledge } from "../../knowledge/feature.ts";
import { positions } from "../../positions/feature.ts";
import type { AssistantPorts, AssistantTool } from "../ports.ts";
import { confirmPlan } from "./confirming.ts";
import { draftsOf, itemView } from "./items.ts";

const TITLE_CHARACTERS = 40;

type FanoutPort = AssistantPorts["fanout"];

export interface Fanout extends FanoutPort {
  planTool: AssistantTool["run"];
}

export async function createFanout(brand: Brand): Promise<Fanout> {
  const desk = (await brand.use(positions)).assistant;

  function planOf(actor: Actor, title: string, source: FanoutPlan["source"], drafts: MeetingDraft[]): FanoutPlan {
    // The same list serves for matching, for the views and for the choice of positions on the
    // plan, so the three agree.
    const held = desk.fanoutPositions(actor);
    const { items, flags } = resolveMeetingFanout(held, drafts);
    // Each call makes a new batch id, by which the plan, its summary and its undoing are later
    // found.
    return {
      batch_id: `fan_${randomUUID()}`,
      title: cutCharacters(title, TITLE_CHARACTERS),
      source,
      items: items.map((item) => ({ ...itemView(item, held), flags: flags[item.id] })),
      positions: held.map(({ id, name }) => ({ position_id: id, name })),
    };
  }

  return {
    async planTool({ actor, input, source }) {
      const drafts = draftsOf(input);
      // Given back as a tool result instead of thrown, so the model can read the reason.
      if (drafts.length === 0) return { status: "error", reason: "items 里至少要有一条带 text 的。" };
      // A title of spaces trims to an empty string, so `||` falls back to the name of the source.
      const plan = planOf(actor, textOf(input.title)?.trim() || source.name, source, drafts);
      // Three drafts over the limit give 3; below the limit the result stays at 0 instead of going
      // negative.
      const left_out = Math.max(0, drafts.length - FANOUT_MAX_ITEMS);
      const data = { items: plan.items, left_out, note: "计划已经给用户看了，还没有分下去；他点「就这样」才分。" };
      return { status: "ok", data, fanout: plan };
    },

    async planMeeting(actor, { title, source, summary, drafts, followups = [] }) {
      const plan = planOf(actor, title, source, drafts);
      // Follow-ups alone are enough for a plan, even one with no items.
      if (plan.items.length === 0 && followups.length === 0) return undefined;
      return { ...plan, summary, ...(followups.length > 0 && { followups: structuredClone(followups) }) };
    },

    confirm: (actor, request) => confirmPlan(brand, desk, actor, request),

    async undoNotes({ person_id }, card_ids) {
      const { store } = await brand.use(knowledge);
      // A card that no longer exists counts as retired. Of three ids with one missing and one
      // retired already, only the third is retired now and the result is 1.
      const standing = card_ids.filter((id) => (store.getUnchecked(id)?.status ?? "retired") !== "retired");
      for (const id of standing) store.retire(id, person_id);
      return standing.length;
    },
  };
}
