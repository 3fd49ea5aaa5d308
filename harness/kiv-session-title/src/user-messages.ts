import type { Session, SessionEvent, SessionSeq } from "@quorvane-ai/kiv-session";
import { normalizeSessionTitle } from "./title-text.ts";

export interface TitleMessage {
  readonly seq: SessionSeq;
  readonly text: string;
}

/** What a person said in an event, if a title can be made of it. Notices of plugins are user messages too, and don't count. */
export function sessionTitleUserMessageOf(event: SessionEvent): TitleMessage | undefined {
  if (event.type !== "user/message" || event.data.source.kind !== "user") return undefined;
  const text = event.data.content.flatMap((block) => (block.type === "text" ? block.text : [])).join("\n");
  return normalizeSessionTitle(text) === "" ? undefined : { seq: event.seq, text };
}

/** They are read from the log, so those that a compaction took off the surface are among them. */
export function titleMessagesOf(session: Session, throughSeq: number = session.seq): TitleMessage[] {
  return session.snapshotEvents(0, throughSeq + 1).flatMap((event) => sessionTitleUserMessageOf(event) ?? []);
}
