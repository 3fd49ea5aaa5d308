import type { ContainmentOwner } from "./containment.ts";

const FIRST_POLL_MS = 2;
const SLOWEST_POLL_MS = 250;

/** Finds a member of a group that still runs: its pid, false when all have ended, nothing when none can be seen. */
export type LiveMemberProbe = (groupId: number, knownMember?: number) => number | false | undefined;

/** Owns the process group that a child leads. A descendant that leaves the group is out of reach. */
export class ProcessGroupOwner implements ContainmentOwner {
  private readonly groupId: number;
  private readonly findLiveMember: LiveMemberProbe | undefined;
  private readonly emptied: Promise<void>;
  private knownMember: number | undefined;
  private pollMs = FIRST_POLL_MS;
  private pollNow: (() => void) | undefined;
  /** From now on the system may give the group's id to others. */
  private gone = false;

  constructor(groupId: number, leaderEnd: Promise<unknown>, findLiveMember?: LiveMemberProbe) {
    this.groupId = groupId;
    this.findLiveMember = findLiveMember;
    this.emptied = this.watch(leaderEnd);
  }

  signal(signal: NodeJS.Signals): void {
    if (this.gone) return;
    try {
      process.kill(-this.groupId, signal);
    } catch {
      // Either nobody is left, or the members run as another user: then they show as survivors.
    }
    this.pollMs = FIRST_POLL_MS;
    this.pollNow?.();
  }

  waitForExit(): Promise<void> {
    return this.emptied;
  }

  terminateForHostExit(): void {
    this.signal("SIGKILL");
  }

  private async watch(leaderEnd: Promise<unknown>): Promise<void> {
    await leaderEnd;
    while (this.hasLiveMember()) await this.nextPoll();
    this.gone = true;
  }

  private nextPoll(): Promise<void> {
    return new Promise((resolve) => {
      const timer = setTimeout(resolve, this.pollMs);
      this.pollMs = Math.min(2 * this.pollMs, SLOWEST_POLL_MS);
      this.pollNow = () => {
        clearTimeout(timer);
        resolve();
      };
    });
  }

  private hasLiveMember(): boolean {
    try {
      process.kill(-this.groupId, 0);
    } catch (error) {
      return (error as NodeJS.ErrnoException).code !== "ESRCH";
    }
    // The signal also reaches zombies.
    const member = this.findLiveMember?.(this.groupId, this.knownMember);
    if (typeof member === "number") this.knownMember = member;
    return member !== false;
  }
}
