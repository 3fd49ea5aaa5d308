/*
 * Turns the standing of one dispatched matter into short messages for the person. Keys make this
 * repeatable: an unchanged matter yields the same keys on each call, and those already listed in
 * `reported` are dropped at the end. Nothing is marked as reported here; the caller has to keep
 * that list.
 */
import type { ProgressReport } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import { cutCharacters } from "@plenvaro/contracts/text";
import { isVisibleTo, matterRunStateOf } from "@plenvaro/work";
import type { Dispatch } from "../../assistant/chat/records.ts";
import type { AssistantPorts } from "../../assistant/ports.ts";
import { cards } from "../../cards/feature.ts";
import { standingOf } from "../matters/board.ts";
import type { PositionsContext } from "../positions-context.ts";

const RESULT_CHARACTERS = 200;

/** One report for each card that waits for the person, and one for the way in which each run left the matter. */
export async function progressOf(
  context: PositionsContext,
  actor: Actor,
  { matter_id, title, position_name, reported }: Dispatch,
): ReturnType<AssistantPorts["progress"]["progressOf"]> {
  const matter = context.work.getMatter(matter_id);
  // A matter that is gone or hidden from this person gives an empty list, not an error.
  if (!matter || !isVisibleTo(matter, context.matters.viewerOf(actor))) return [];
  const { timeline, cards: open, running, group, stuck_reason } = await standingOf(context, matter);
  // A run may still take a card back, or send it because it was asked to.
  if (running) return [];
  // The key joins the kind to a card or run id, as in `done:r7`. A later run that also finishes
  // has another id, so it is told again.
  const told = (kind: ProgressReport["kind"], about: string | undefined, text: string, approval_item_id?: string) => ({
    key: `${kind}:${about}`,
    text,
    report: { kind, matter_id, position_name, approval_item_id },
  });
  const { run_id } = matterRunStateOf(timeline);
  // Looks only at the latest run, so that an older run's answer is never quoted as this one's
  // result.
  const result = timeline.findLast((line) => line.kind === "agent_message" && line.run_id === run_id)?.text.trim();
  const gist = result ? `：${cutCharacters(result, RESULT_CHARACTERS)}` : "";
  const reports = [
    ...open
      .filter(({ id }) => context.brand.server.shared(cards).hasReached(id, actor.person_id))
      .map((card) => told("decide", card.id, `${position_name}的「${title}」等你拍板：${card.title}`, card.id)),
    ...(group === "done" ? [told("done", run_id, `${position_name}做完了「${title}」${gist}`)] : []),
    ...(group === "stuck" ? [told("failed", run_id, `${position_name}的「${title}」没做成：${stuck_reason}`)] : []),
  ];
  return reports.filter(({ key }) => !reported.includes(key));
}
