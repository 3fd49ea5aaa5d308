import type { SessionSeq } from "@quorvane-ai/kiv-brand";
import type { ModelMessage } from "@quorvane-ai/kiv-llm";
import type { SessionEvent } from "./event.ts";

/** How the events of one type change the messages of earlier ones. Pure: the same log always gives the same messages. */
export interface MessageProjection {
  readonly type: string;
  /**
   * The messages that `event` puts in the place of earlier ones. `messageOf` tells what an earlier event says by now.
   * Throws if the event can't be applied; then no log takes it.
   */
  project(
    event: SessionEvent,
    messageOf: (seq: SessionSeq) => ModelMessage | null,
  ): readonly (readonly [seq: SessionSeq, message: ModelMessage])[];
}
