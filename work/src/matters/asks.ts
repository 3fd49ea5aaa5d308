import type { EventActor } from "@plenvaro/contracts";
import type { MatterEvent } from "../records/matter-event.ts";
import type { Matter } from "../records/matter.ts";
import type { WorkContext } from "../work-context.ts";
import { requireMatter, subjectOf, update } from "./matters.ts";
import { appendEvent } from "./timeline.ts";

/** A person goes on after the answer to a quick question, so it enters the lists. It is still a question. */
export function revealQuick(work: WorkContext, id: string, actor: EventActor): Matter {
  const matter = requireMatter(work, id);
  if (!matter.ask?.quick) return matter;
  const revealed = update(work, { ...matter, ask: { at: matter.ask.at } });
  work.emit({ type: "matter.revealed", subject: subjectOf(matter), actor, payload: {} });
  return revealed;
}

/** A question becomes a piece of work, and its timeline says so in `line`. */
export function promoteAsk(
  work: WorkContext,
  id: string,
  line: Pick<MatterEvent, "text" | "actor" | "actions">,
): Matter {
  const { ask, ...matter } = requireMatter(work, id);
  if (!ask) return matter;
  work.atomically(() => {
    update(work, matter);
    appendEvent(work, id, { ...line, kind: "status" });
  });
  work.emit({ type: "matter.promoted", subject: subjectOf(matter), actor: line.actor, payload: {} });
  return requireMatter(work, id);
}
