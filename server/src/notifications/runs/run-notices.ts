/*
 * Turns the event that ends a run into a notice for the person behind the acting assignment. It
 * gathers the matter, the run's start event and whether the person is watching, lets
 * `runEndedNotification` decide if that is news, and hands the result to the bell.
 */
import type { EventEnvelope } from "@plenvaro/contracts";
import { membersOf, textOf } from "@plenvaro/contracts/cards";
import type { Brand } from "../../assembly/brand.ts";
import { runs } from "../../runs/feature.ts";
import { work } from "../../work/feature.ts";
import { notifications } from "../feature.ts";
import { runEndedNotification, type RunEndRecord } from "./run-ended.ts";

export type AnnounceRunEnd = (outcome: RunEndRecord["outcome"], ended: EventEnvelope) => void;

export async function createRunNotices(brand: Brand): Promise<AnnounceRunEnd> {
  const matters = (await brand.use(work)).work;
  return (outcome, { actor, correlation: { run_id, work_item_id }, payload, at }) => {
    const person_id = brand.server.roles.assignments.get(actor.id)?.person_id;
    // Events without a run, a matter or a known person have nobody to tell or nothing to link to.
    if (run_id === undefined || work_item_id === undefined || person_id === undefined) return;
    const matter = matters.getMatter(work_item_id);
    // The start event gives both the time for measuring the run and the payload that shows what
    // set it off.
    const [started] = brand.events.read({ run_id, types: ["run.started"], limit: 1 });
    if (!matter || !started) return;
    // A stop without a reason counts as the person's own, and "paused" as an update, so neither is
    // announced.
    const reason = textOf(membersOf(payload).reason) ?? "user";
    const notice = runEndedNotification(brand.id, {
      person_id,
      matter_id: matter.id,
      matter_title: matter.title,
      outcome,
      reason: reason === "paused" ? "update" : reason,
      started_at: started.at,
      ended_at: at,
      // A customer's message started it, and not the person: the draft's card is the news.
      quiet: matter.kind === "conversation" && membersOf(started.payload).message_id === undefined,
      watching: brand.peek(runs)?.watchers.isWatching(person_id, matter.id),
    });
    if (notice) brand.server.shared(notifications).notify(notice);
  };
}
