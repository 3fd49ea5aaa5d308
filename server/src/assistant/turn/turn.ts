import type { AssistantPort, TurnFrame, TurnInput } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import { unreadNotices, type ComposeMessage } from "../attachments/compose-message.ts";
import type { Chats } from "../chat/chats.ts";
import { messageView, type Message, type NewMessage } from "../chat/records.ts";

/** How many replies one request may run, its own included. */
export const MAX_FOLLOWUPS = 4;

export type Sink = (frame: TurnFrame) => void;

export interface Steered {
  message: NewMessage;
  input: TurnInput;
}

/** What the person says while their chat is being answered. */
export interface Steering {
  /** The running reply can still take messages. */
  open: boolean;
  /** For the running reply, which takes them out as it inserts them. */
  rows: Steered[];
  /** Too late for it. */
  queued: Steered[];
}

export interface ReplyRequest {
  actor: Actor;
  input: TurnInput;
  sink: Sink;
  signal: AbortSignal;
  state: Steering;
}

export interface TurnDeps {
  chats: Chats;
  compose: ComposeMessage;
  /** Stores the question and the answer, and gives the answer. */
  reply: (request: ReplyRequest) => Promise<Message | undefined>;
}

/** At most one turn runs in a chat. What is said meanwhile steers it, or is answered right after it. */
export function createTurn({ chats, compose, reply }: TurnDeps): AssistantPort["turn"] {
  const steering = new Map<string, Steering>();

  async function answerAll(first: ReplyRequest): Promise<void> {
    const { state } = first;
    let request = first;
    for (let count = 1; ; count += 1) {
      state.open = true;
      const answer = await reply(request);
      if (!answer || answer.stopped || answer.error !== undefined) return;
      if (count === MAX_FOLLOWUPS) {
        state.rows.push(...state.queued);
        return;
      }
      const input = mergedInput([...state.rows.splice(0), ...state.queued.splice(0)].map((row) => row.input));
      if (!input) return;
      // It was asked for by another request, so this one's leaving doesn't stop it.
      request = { ...first, input, signal: new AbortController().signal };
    }
  }

  return async (actor, input, sink, signal) => {
    const { id } = chats.own(actor, input.session_id);
    if (steering.has(id) && !input.regenerate && input.target === undefined) {
      const message = await compose(input);
      // The turn may have ended while the files were read. Then this message starts the next.
      const running = steering.get(id);
      if (running) return steerInto(running, { message, input }, sink);
    }
    chats.assertIdle(id);
    const state: Steering = { open: true, rows: [], queued: [] };
    steering.set(id, state);
    chats.inflight.add(id);
    try {
      await answerAll({ actor, input, sink, signal, state });
    } finally {
      steering.delete(id);
      chats.inflight.delete(id);
      // The person was told that these had arrived, so they stay in the history, unanswered.
      for (const { message } of state.rows) chats.post(id, message);
    }
  };
}

function steerInto(state: Steering, steered: Steered, sink: Sink): void {
  for (const text of unreadNotices(steered.message)) sink({ type: "notice", text });
  (state.open ? state.rows : state.queued).push(steered);
  sink({ type: "steered", mode: state.open ? "inserted" : "queued", user: messageView(steered.message) });
}

/** Several messages as one, with the settings of the last. */
function mergedInput(inputs: TurnInput[]): TurnInput | undefined {
  const last = inputs.at(-1);
  if (!last) return undefined;
  const { text: _text, files: _files, images: _images, ...settings } = last;
  const text = inputs.flatMap((input) => input.text?.trim() || []).join("\n\n");
  const files = inputs.flatMap((input) => input.files ?? []);
  const images = inputs.flatMap((input) => input.images ?? []);
  return {
    ...settings,
    ...(text && { text }),
    ...(files.length > 0 && { files }),
    ...(images.length > 0 && { images }),
  };
}
