/*
 * Carries out the model's calls to the schedule tools. `callScheduleTool` checks that automations
 * are on and that the run belongs to a matter, then passes one `Call` to the handler for the tool.
 * The handlers read their arguments, act on the caller's own automations, log the outcome and
 * answer with a view of the task. What they throw is caught in one place and becomes an answer
 * with a code.
 */
import type { JsonObject } from "@plenvaro/contracts";
import type { RunRequest, ToolCall, ToolResult } from "@plenvaro/contracts/runs";
import type { ScheduledTask } from "@plenvaro/schedule/scheduling";
import { isAwaitingApproval } from "../../schedule/index.ts";
import { cancelAutomation, resume } from "../approval.ts";
import { personSaid, wasAskedFor } from "../asked.ts";
import { liveAutomations, logOperation, tellOrigin, type AutomationHost } from "../automation-task.ts";
import { createAutomationTask } from "../create.ts";
import { reviseAutomation } from "../edit.ts";
import { areAutomationsOn } from "../settings.ts";
import { OfficialScheduleError, selectorsIn } from "../timing/records.ts";
import { flagIn, invalid, pageIn, targetIn, textIn } from "./arguments.ts";
import type { ScheduleToolName } from "./offers.ts";
import { automationView, statusOf, waitOf } from "./view.ts";

/**
 * What a handler needs for one call. `matter_id` is a plain string here because a run without a
 * matter is turned away before this is built, and `log` already knows the tool, the assignment and
 * the run.
 */
interface Call {
  host: AutomationHost;
  input: JsonObject;
  request: RunRequest;
  matter_id: string;
  log: (facts: JsonObject) => void;
}

const TOOLS: Record<ScheduleToolName, (call: Call) => object | Promise<object>> = {
  schedule_create: create,
  schedule_list: list,
  schedule_view: view,
  schedule_edit: edit,
};

/** A failure is an answer with `code` and `message`, from which the model can put its call right. */
export async function callScheduleTool(
  host: AutomationHost,
  tool: ScheduleToolName,
  { input, request }: ToolCall,
): Promise<ToolResult> {
  const { server } = host.brand;
  const { id: run_id, matter_id, actor } = request;
  if (!areAutomationsOn(server.env)) return { status: "blocked", reason: "自动化任务这会儿关着" };
  if (matter_id === undefined) return { status: "blocked", reason: "提醒要挂在一件事上，这次运行没有事项" };
  const log = (facts: JsonObject): void => logOperation(host, { tool, ...facts }, { id: actor.assignment_id, run_id });
  try {
    // The `await` matters: without it, a rejection from an async handler would get past the
    // `catch` below.
    return { status: "ok", data: await TOOLS[tool]({ host, input, request, matter_id, log }) };
  } catch (error) {
    const { code, message } = OfficialScheduleError.from(error);
    // The other codes tell the model what to change in its call, so they are logged but not
    // reported to the server.
    if (code === "internal_error") server.report(`the tool ${tool}`, error);
    log({ outcome: "rejected", code });
    return { status: "ok", data: { code, message } };
  }
}

async function create({ host, input, request, matter_id, log }: Call): Promise<object> {
  // The whole input goes in as the selector, since `selectorsIn` picks out the timing and ignores
  // the rest. A missing title or prompt is passed on as an empty text.
  const task = await createAutomationTask(host, {
    actor: request.actor,
    matter_id,
    title: textIn(input, "title") ?? "",
    prompt: textIn(input, "prompt") ?? "",
    selector: input,
    target: targetIn(input) ?? "this_session",
    created_by: wasAskedFor(request) ? "user" : "agent",
    run_id: request.id,
  });
  log({ outcome: "created", task_id: task.id });
  return viewWithCard(task);
}

function list({ host, input, request, log }: Call): object {
  const { limit, offset } = pageIn(input);
  const active = flagIn(input, "active");
  // `statusOf` counts a running task as active, so `active: false` lists the tasks in any other
  // state.
  const matching = liveAutomations(host, request.actor.assignment_id)
    .filter((task) => active === undefined || active === (statusOf(task) === "active"))
    .map(automationView)
    .sort((a, b) => a.scheduledAt.localeCompare(b.scheduledAt));
  // Cut after filtering and sorting, so that `total` covers all matches. With 120 matches, a limit
  // of 100 and an offset of 100, `shown` is 20 and `total` 120.
  const items = matching.slice(offset, offset + limit);
  log({ outcome: "listed", count: items.length });
  return { items, shown: items.length, total: matching.length, limit, offset };
}

function view(call: Call): object {
  const task = ownTask(call);
  if (!task) return notFound(call);
  call.log({ outcome: "viewed", task_id: task.id });
  return automationView(task);
}

async function edit(call: Call): Promise<object> {
  const { host, input, request, matter_id, log } = call;
  const task = ownTask(call);
  if (!task) return notFound(call);
  // Removal comes first and returns, so other changes in the same call are not read.
  if (flagIn(input, "remove")) {
    await cancelAutomation(host, task);
    log({ outcome: "deleted", task_id: task.id });
    noteOrigin(call, task, "删除");
    return { id: task.id, deleted: true };
  }
  // These arguments and the texts below are read before anything is changed, so a wrong type
  // leaves the task as it was.
  const [active, kind, { note }] = [flagIn(input, "active"), targetIn(input), waitOf(task)];
  // A task that waits for a person can't be started from here. The refusal carries the note that
  // says why, and it comes before the revision, so the other changes in the call are dropped too.
  if (active && note !== undefined) throw invalid(note);
  const changes = {
    title: textIn(input, "title"),
    prompt: textIn(input, "prompt"),
    selector: selectorsIn(input).length > 0 ? input : undefined,
    target: kind && { kind, matter_id },
  };
  // Undefined alone means unchanged. An empty title still counts as a change.
  const isRevised = Object.values(changes).some((change) => change !== undefined);
  if (!isRevised && active === undefined) throw invalid("schedule_edit needs something to change.");
  const said = personSaid(request);
  // False when nothing was revised, which adds nothing when it is spread into the answer below.
  const kept = isRevised && (await reviseAutomation(host, task, { ...changes, said, run_id: request.id }));
  // Read again, so that the tests below see the state that the revision left.
  const revised = host.scheduler.get(task.id) ?? task;
  // The pause and the resume come after the revision and test its result, so a task that the edit
  // has put up for approval is not resumed here.
  if (active === false && statusOf(revised) === "active") host.scheduler.pause(task.id);
  if (active && revised.state === "paused" && !isAwaitingApproval(revised)) resume(host, revised);
  log({ outcome: "edited", task_id: task.id });
  const switched = active ? "恢复" : "暂停";
  // A call that both changes and switches the task is told as a change.
  noteOrigin(call, revised, isRevised ? "修改" : switched);
  // Fetched once more to show the state after a pause or resume. Members of `kept` replace those
  // of the view that have the same name.
  return { ...viewWithCard(host.scheduler.get(task.id) ?? revised), ...kept };
}

/** A run shows the cards that its tools' answers name. */
function viewWithCard(task: ScheduledTask): object {
  return { ...automationView(task), ...(isAwaitingApproval(task) && { approval_item_id: task.approval }) };
}

/**
 * Searches the automations of the calling assignment alone, so the id of another assignment's task
 * gets the same answer as one that doesn't exist.
 */
function ownTask({ host, input, request }: Call): ScheduledTask | undefined {
  return liveAutomations(host, request.actor.assignment_id).find(({ id }) => id === input.id);
}

function notFound({ input, log }: Call): object {
  const [id, code] = [typeof input.id === "string" ? input.id : "", "schedule_not_found"];
  log({ outcome: "rejected", task_id: id, code });
  return { id, code };
}

function noteOrigin({ host, matter_id }: Call, task: ScheduledTask, what: string): void {
  // Someone in the conversation that the task came from sees the change there already. A task with
  // no recorded origin goes on to `tellOrigin`.
  if (task.origin?.conversation_id === matter_id) return;
  const title = host.work.getMatter(matter_id)?.title ?? "事项";
  tellOrigin(host, task, `在另一件事「${title}」里被${what} · [打开那件事](/matters/${encodeURIComponent(matter_id)})`);
}
