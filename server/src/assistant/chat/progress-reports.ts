import type { Actor } from "@plenvaro/contracts";
import type { Clock } from "@plenvaro/core";
import type { Report } from "../../assembly/server.ts";
import type { AssistantPorts } from "../ports.ts";
import type { Chats } from "./chats.ts";
import type { Dispatch } from "./records.ts";

const REPORT_WINDOW_MS = 7 * 24 * 60 * 60_000;

/** Tells, in the chat that handed it over, how recent work stands. With `only`, for that chat alone. */
export type PostProgressReports = (actor: Actor, only?: string) => Promise<void>;

type Progress = Awaited<ReturnType<AssistantPorts["progress"]["progressOf"]>>;

export function progressReports(
  chats: Chats,
  progress: AssistantPorts["progress"] | undefined,
  { clock, report }: { clock: Clock; report: Report },
): PostProgressReports {
  const { store, inflight } = chats;

  function post({ id, session_id }: Dispatch, reports: Progress): void {
    // While the reports were asked for, the chat may have been deleted, begun a turn, or got them from another request.
    const dispatch = store.dispatch(id);
    if (!dispatch || inflight.has(session_id)) return;
    const fresh = reports.filter(({ key }) => !dispatch.reported.includes(key));
    if (fresh.length === 0) return;
    store.transaction(() => {
      for (const { text, report: facts } of fresh) chats.say(session_id, { text, report: facts, quotes_outside: true });
      store.putDispatch({ ...dispatch, reported: [...dispatch.reported, ...fresh.map(({ key }) => key)] });
    });
  }

  return async (actor, only) => {
    if (!progress) return;
    const since = new Date(Date.parse(clock.now()) - REPORT_WINDOW_MS).toISOString();
    for (const dispatch of store.dispatches(actor.person_id, since)) {
      if ((only !== undefined && dispatch.session_id !== only) || inflight.has(dispatch.session_id)) continue;
      try {
        post(dispatch, await progress.progressOf(actor, dispatch));
      } catch (error) {
        report(`reporting the progress of ${dispatch.matter_id}`, error);
      }
    }
  };
}
