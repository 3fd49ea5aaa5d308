import type { EventActor } from "@plenvaro/contracts";
import { assertNotHandingOff } from "../records/handoff.ts";
import type { Attachment, MatterEvent } from "../records/matter-event.ts";
import type { Matter } from "../records/matter.ts";
import type { RunActor, RunStart, Steered } from "../run-port.ts";
import { saveTodo } from "../todos/todos.ts";
import type { WorkContext } from "../work-context.ts";
import { WorkError } from "../work-error.ts";
import { saveActive } from "./archiving.ts";
import { revealQuick } from "./asks.ts";
import { requireMatter, setStatus, withContext } from "./matters.ts";
import { appendEvent } from "./timeline.ts";

export interface RunInput extends RunActor, Pick<RunStart, "fire" | "continuation"> {
  brief: string;
  /** In place of the timeline's usual line. */
  text?: string;
}

export interface SayInput extends RunActor {
  text: string;
  attachments?: Attachment[];
}

/** What became of a person's words. "noted": nothing runs agents here, so they are only on the timeline. */
export type Said = { message: MatterEvent } & ({ outcome: "started"; run_id: string } | { outcome: Steered | "noted" });

export interface SummaryUpdate {
  run_summary: string;
  run_id?: string;
  session_ref?: string;
}

export interface CompletedRun {
  matter_id: string;
  run_id: string;
  summary: string;
  session_ref?: string;
}

const RUN_STARTED = "AI 开始做这件事了";

/** Starts a run on a brief that the timeline doesn't show as anybody's words. Gives no id where nothing runs agents. */
export function run(work: WorkContext, matter_id: string, input: RunInput): Promise<{ run_id?: string }> {
  const { person_id, assignment_id, brief, text, fire, continuation } = input;
  const cause = { ...(fire && { fire }), ...(continuation && { continuation }) };
  return work.starts.inTurn(matter_id, () =>
    start(work, matter_id, { brief, actor: { person_id, assignment_id }, ...cause }, text),
  );
}

/** A person speaks into a matter, which opens it again. The words steer its live run, or else start one. */
export function say(work: WorkContext, matter_id: string, input: SayInput): Promise<Said> {
  return work.starts.inTurn(matter_id, async () => {
    // Recorded before anything is awaited, so the words stay on the timeline even when steering or
    // starting then fails.
    const message = recordMessage(work, matter_id, input);
    const { person_id, assignment_id } = input;
    // The brief is the trimmed text, which says nothing when a person sends just attachments. The
    // message goes along because it carries those.
    const words = { brief: message.text, actor: { person_id, assignment_id }, message };
    const steered = await work.steerRun?.({ matter_id, ...words });
    if (steered) return { message, outcome: steered };
    const { run_id } = await start(work, matter_id, words);
    return run_id === undefined ? { message, outcome: "noted" } : { message, outcome: "started", run_id };
  });
}

export function updateSummary(work: WorkContext, id: string, { run_summary, session_ref }: SummaryUpdate): Matter {
  const matter = requireMatter(work, id);
  const summary = work.summarize(matter, run_summary);
  return saveActive(work, withContext(matter, { summary, ...(session_ref !== undefined && { session_ref }) }));
}

/** A todo that was delegated to the run keeps its status: whether it is done is for its owner to say. */
export function onRunCompleted(work: WorkContext, { matter_id, summary, ...ended }: CompletedRun): Matter {
  const { store, workspace_id } = work;
  return work.atomically(() => {
    for (const todo of store.listTodos({ workspace_id, matter_id })) {
      if (todo.delegate?.run_id !== ended.run_id) continue;
      saveTodo(work, { ...todo, delegate: { ...todo.delegate, state: "done" } });
    }
    return updateSummary(work, matter_id, { ...ended, run_summary: summary });
  });
}

async function start(
  work: WorkContext,
  matter_id: string,
  request: Omit<RunStart, "matter">,
  text = RUN_STARTED,
): Promise<{ run_id?: string }> {
  // For a person's words this is the second check: a handoff may have begun while steerRun was
  // awaited. Reading the matter here also gives the run its state after the message reopened it.
  const matter = requireRunnable(work, matter_id);
  if (!work.startRun) return {};
  // The timeline line needs the id, so it comes after the start, and a start that fails leaves no
  // line. matterRunStateOf takes the last line of this kind to tell which run is the latest.
  const { run_id } = await work.startRun({ matter, ...request });
  appendEvent(work, matter_id, {
    kind: "run",
    text,
    actor: { kind: "agent", id: request.actor.assignment_id },
    run_id,
  });
  return { run_id };
}

function recordMessage(work: WorkContext, matter_id: string, input: SayInput): MatterEvent {
  const { person_id, attachments = [] } = input;
  const text = input.text.trim();
  // Comes before the writes, so a matter that is being handed off is neither reopened nor given a
  // message.
  requireRunnable(work, matter_id);
  if (text === "" && attachments.length === 0) throw new WorkError("invalid_input", "要说的话不能是空的");
  const actor: EventActor = { kind: "person", id: person_id };
  return work.atomically(() => {
    setStatus(work, matter_id, "open");
    revealQuick(work, matter_id, actor);
    return appendEvent(work, matter_id, {
      kind: "human_message",
      text,
      actor,
      ...(attachments.length > 0 && { attachments }),
    });
  });
}

function requireRunnable(work: WorkContext, id: string): Matter {
  const matter = requireMatter(work, id);
  assertNotHandingOff(matter);
  return matter;
}
