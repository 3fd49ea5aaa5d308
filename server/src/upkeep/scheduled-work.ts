/** What the pause needs to know of a scheduled task. */
export interface ScheduledTaskState {
  id: string;
  title?: string | undefined;
  handler?: string | undefined;
  /** The server's own upkeep, as against what a person has scheduled. */
  isBackground: boolean;
  isRunning: boolean;
  /** Absent for a task that is paused or over. */
  next_fire_at?: string | undefined;
}

/** The scheduler of all brands, as an update sees it. */
export interface ScheduledWork {
  tasks(): ScheduledTaskState[] | Promise<ScheduledTaskState[]>;
  /** While it is on, no task starts. */
  hold(on: boolean): void;
  /**
   * At the first start after a pause: has the tasks run again that the restart cut off, and those that fell due since
   * `paused_at`. It may be called again after a crash.
   */
  catchUp(pause: { paused_at: string; interrupted: readonly string[] }): Promise<{ reran: number; caught_up: number }>;
}
