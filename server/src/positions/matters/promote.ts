/*
 * Turns a quick question that was asked in a position into a task, and can start the work at once.
 * Before anything is promoted, the events of the matter's last run tell whether the question was
 * already answered by looking things up. If so, the new run is skipped and the logged text says
 * why.
 */
import { ApiError, type MatterMove, type MovedMatter } from "@plenvaro/api";
import { membersOf } from "@plenvaro/contracts/cards";
import { isReadOnlyToolName } from "@plenvaro/contracts/text";
import type { PositionsContext } from "../positions-context.ts";
import { lastRequestOf, recentEntries } from "./brief.ts";

const ANSWER_STANDS = "转成了任务；刚才的回答只是查了一下，就不再跑一遍了";

/** A question that was asked in a position becomes a task. */
export async function promoteAsk(
  context: PositionsContext,
  { matter_id, person_id, run = false }: MatterMove,
): Promise<MovedMatter> {
  const { work, chart } = context;
  const before = work.getMatter(matter_id);
  if (!before?.context.participants.includes(person_id)) throw new ApiError("not_found", `没有这个事项：${matter_id}`);
  // Without `run` the events are not read. The answer is needed before the promotion, because it
  // picks the text logged with it.
  const answerStands = run && before.ask?.quick === true && wasAnsweredByReading(context, matter_id);
  const matter = work.promoteAsk(matter_id, {
    text: answerStands ? ANSWER_STANDS : "转成了任务，在岗位「工作」里跟进",
    actor: { kind: "person", id: person_id },
  });
  const assignment = chart.activeAssignments(person_id).find(({ id }) => id === matter.position_id);
  // The matter is promoted by now, so a person without the matching active assignment still gets
  // the task, just no run.
  if (!run || !before.ask || answerStands || !assignment) return { matter };
  const started = await work.run(matter_id, {
    person_id,
    assignment_id: assignment.id,
    brief: `刚才问的这件事，现在当成任务做完：\n${lastRequestOf(work, matter)}`,
    text: "当成任务开始做了",
  });
  return { matter: work.requireMatter(matter_id), ...started };
}

/** The run looked things up and did nothing else. One that only talked has not done the work yet. */
function wasAnsweredByReading({ work, brand }: PositionsContext, matter_id: string): boolean {
  const run_id = recentEntries(work, matter_id).findLast(({ kind }) => kind === "run")?.run_id;
  if (run_id === undefined) return false;
  const events = brand.events.read({ run_id, types: ["tool.call", "run.completed"] });
  const tools = events.filter(({ type }) => type === "tool.call").map(({ payload }) => membersOf(payload).tool);
  // `every` holds for an empty list, so the length check is what keeps a run without tool calls
  // from counting as reading.
  const onlyRead = tools.length > 0 && tools.every((tool) => typeof tool === "string" && isReadOnlyToolName(tool));
  return onlyRead && events.some(({ type }) => type === "run.completed");
}
