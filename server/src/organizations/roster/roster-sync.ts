import { setImmediate as nextTurn } from "node:timers/promises";
import type { Server } from "../../assembly/server.ts";
import { organizations } from "../feature.ts";
import { isRosterEvent, rosterFingerprint, rosterOf, type Roster } from "./roster.ts";

export interface RosterCloud {
  linked(workspace_id: string): boolean;
  /** Throws unless the cloud has taken it. */
  syncRoster(workspace_id: string, roster: Roster, signal: AbortSignal): Promise<unknown>;
}

/** Makes up for a push that failed, and for a change that no event announces, such as a new name. */
const LOOK_EVERY_MS = 10 * 60_000;

/** Pushes each linked brand's roster once after the start, and then whenever it differs from the last push. */
export function startRosterSync(server: Server, cloud: RosterCloud): { stop(): Promise<unknown> } {
  const stop = new AbortController();
  const pushed = new Map<string, string>();
  /** By brand: its pushes take turns, so an older roster never arrives after a newer one. */
  const turns = new Map<string, Promise<void>>();

  async function push(workspace_id: string): Promise<void> {
    // Whoever appended the event finishes their change first.
    await nextTurn();
    if (stop.signal.aborted || !cloud.linked(workspace_id)) return;
    const roster = rosterOf(server.shared(organizations).chartOf(workspace_id));
    const fingerprint = rosterFingerprint(roster);
    if (pushed.get(workspace_id) === fingerprint) return;
    // After a push without an answer, nobody knows which roster the cloud has.
    pushed.delete(workspace_id);
    await cloud.syncRoster(workspace_id, roster, stop.signal);
    pushed.set(workspace_id, fingerprint);
  }

  function sync(workspace_id: string, { isNewLink = false } = {}): Promise<void> {
    const turn = (turns.get(workspace_id) ?? Promise.resolve())
      .then(() => {
        if (isNewLink) pushed.delete(workspace_id);
        return push(workspace_id);
      })
      .catch((error: unknown) => server.report(`pushing the roster of ${workspace_id}`, error));
    turns.set(workspace_id, turn);
    return turn;
  }

  const syncAll = () => Promise.all(server.brands.ids().map((workspace_id) => sync(workspace_id)));
  const unsubscribe = server.eventLog.onAppend(({ type, workspace_id }) => {
    if (isRosterEvent(type)) void sync(workspace_id, { isNewLink: type === "cloud.account_linked" });
  });
  server.every("pushing rosters", LOOK_EVERY_MS, syncAll);
  void syncAll();
  return {
    stop() {
      unsubscribe();
      stop.abort();
      return Promise.all(turns.values());
    },
  };
}
