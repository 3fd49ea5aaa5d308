import type { MatterEvent } from "./records/matter-event.ts";
import type { Matter } from "./records/matter.ts";

/** For whom a run acts. */
export interface RunActor {
  person_id: string;
  assignment_id: string;
}

export interface RunStart<Actor = RunActor> {
  matter: Matter;
  brief: string;
  actor: Actor;
  /** The entry of the timeline that holds the brief, when the actor has just said it. Absent for any other brief. */
  message?: MatterEvent;
  /** Names the fire of a scheduled task that starts it. */
  fire?: string | undefined;
  /**
   * For a run that goes on after a permission. `text` opens it in place of the brief, which only reminds the agent of
   * the task. With `resumes`, what the person last ordered holds for this run too.
   */
  continuation?: { text: string; resumes: boolean } | undefined;
}

/** Its brief is always what the actor has just said. */
export interface RunSteer<Actor = RunActor> {
  matter_id: string;
  brief: string;
  actor: Actor;
  message: MatterEvent;
}

/** "inserted": the live run gets the words between two steps. "queued": they are the brief of the next run. */
export type Steered = "inserted" | "queued";

/** Settles once the run is live, not when it ends. When it fails, no run was started. */
export type StartRun<Actor = RunActor> = (start: RunStart<Actor>) => Promise<{ run_id: string }>;

/** Gives nothing when no run of the matter is live or starting. */
export type SteerRun<Actor = RunActor> = (steer: RunSteer<Actor>) => Steered | undefined | Promise<Steered | undefined>;
