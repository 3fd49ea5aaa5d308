/*
 * Lets a test hold a chat with the assistant over HTTP and look at both ends of it. startChat
 * starts a server, gives its owner a scripted model source and opens a Chat; what is said there
 * comes back as a Turn, which reads the event stream frame by frame. sentMessages and sentText
 * show what a recorded model call contained, and upload builds a file to send along.
 */
import assert from "node:assert/strict";
import type { TestContext } from "node:test";
import type { ChatMessageView, ChatSessionView, TurnFrame } from "@plenvaro/api";
import type { ModelCall } from "@quorvane-ai/kiv-llm-client/testing";
import { fanout } from "../../src/assistant/fanout/feature.ts";
import type { AssistantExtension } from "../../src/assistant/ports.ts";
import { attachments } from "../../src/attachments/feature.ts";
import { cloud } from "../../src/cloud/feature.ts";
import { connections } from "../../src/connections/feature.ts";
import { defineFeature } from "../../src/index.ts";
import { learning } from "../../src/learning/feature.ts";
import { inbox } from "../../src/mail/inbox/feature.ts";
import { positions } from "../../src/positions/feature.ts";
import {
  addModelSource,
  dataOf,
  startTestServer,
  type Client,
  type ModelSourceOptions,
} from "../../src/testing/index.ts";

type FrameOf<Type> = TurnFrame & { type: Type };

/** A turn while it streams. */
export class Turn {
  /** Those that were read so far. */
  readonly frames: TurnFrame[] = [];
  /**
   * One generator for the whole turn, so each readTo goes on where the last one stopped.
   */
  private readonly unread: AsyncGenerator<TurnFrame>;

  constructor(response: Response) {
    this.unread = framesOf(response);
  }

  /** What a listener has who follows the text and the resets. */
  get text(): string {
    // Without a reset this is -1 and the slice starts at 0. After text a, reset, text b the result
    // is b.
    const since = this.frames.findLastIndex(({ type }) => type === "reset");
    return this.frames.slice(since + 1).reduce((text, frame) => (frame.type === "text" ? text + frame.text : text), "");
  }

  all<Type extends TurnFrame["type"]>(type: Type): FrameOf<Type>[] {
    return this.frames.filter((frame): frame is FrameOf<Type> => frame.type === type);
  }

  /** Reads on, to the next frame of this type or to the end. */
  async readTo(type?: TurnFrame["type"]): Promise<this> {
    // Steps by hand, because leaving a for await loop early would close the generator, and a later
    // readTo would find nothing.
    for (let next = await this.unread.next(); !next.done; next = await this.unread.next()) {
      this.frames.push(next.value);
      if (next.value.type === type) return this;
    }
    // The stream is over. That is fine if no type was asked for; otherwise the awaited frame never
    // came, and the message shows those that did.
    assert.equal(type, undefined, JSON.stringify(this.frames));
    return this;
  }
}

async function* framesOf({ body }: Response): AsyncGenerator<TurnFrame> {
  let rest = "";
  for await (const piece of body?.pipeThrough(new TextDecoderStream()) ?? []) {
    // A piece may end anywhere. If it holds one whole event, a blank line and then "da", the event
    // is yielded and "da" waits in rest for the next piece.
    const events = (rest + piece).split("\n\n");
    rest = events.pop() ?? "";
    for (const event of events) yield JSON.parse(event.replace(/^data: /, "")) as TurnFrame;
  }
}

export class Chat {
  readonly client: Client;
  readonly id: string;
  readonly path: string;

  constructor(client: Client, id: string) {
    this.client = client;
    this.id = id;
    this.path = `/v1/assistant/sessions/${id}`;
  }

  static async open(client: Client): Promise<Chat> {
    return new Chat(client, (await dataOf(client.post<ChatSessionView>("/v1/assistant/sessions"))).id);
  }

  /**
   * Returns once the headers are there, so a test can act while the answer streams. A refusal in
   * plain JSON fails at the content type.
   */
  async begin(input: string | object, signal?: AbortSignal): Promise<Turn> {
    const body = JSON.stringify(typeof input === "string" ? { text: input } : input);
    const response = await this.client.fetch(`${this.path}/turn`, { method: "POST", body, signal });
    assert.equal(response.headers.get("content-type"), "text/event-stream; charset=utf-8");
    return new Turn(response);
  }

  async say(input: string | object): Promise<Turn> {
    return (await this.begin(input)).readTo();
  }

  async messages(): Promise<ChatMessageView[]> {
    return (await dataOf(this.client.get<{ messages: ChatMessageView[] }>(this.path))).messages;
  }

  async texts(): Promise<string[]> {
    return (await this.messages()).map(({ text }) => text);
  }
}

interface Setting extends ModelSourceOptions {
  ports?: AssistantExtension;
  env?: Record<string, string>;
}

/** A server whose owner has a model source and a new chat. */
export async function startChat(t: TestContext, { ports, env, ...script }: Setting = {}) {
  // A port that the test fills itself needs the features around it out of the way.
  const server = await startTestServer(t, {
    env,
    without: [
      // Its distiller would take answers out of the script.
      learning,
      ...(ports?.positions ? [positions] : []),
      ...(ports?.positions || ports?.fanout ? [fanout] : []),
      // The other two fill in what the inbox leaves open.
      ...(ports?.inbound ? [inbox, connections, cloud] : []),
      ...(ports?.documents ? [attachments] : []),
    ],
    features: [defineFeature({ name: "ports", assistant: ports })],
  });
  const model = await addModelSource(t, server.owner, script);
  return { server, model, chat: await Chat.open(server.owner) };
}

export function sentMessages(call: ModelCall | undefined): { role: string; content: string }[] {
  return call?.body.messages as { role: string; content: string }[];
}

export function sentText(call: ModelCall | undefined): string {
  // Content may be a list of parts, as with images; as JSON, their data can be searched for too.
  return sentMessages(call)
    .map(({ content }) => (typeof content === "string" ? content : JSON.stringify(content)))
    .join("\n");
}

export function upload(name: string, content: string | Buffer): { name: string; data: string } {
  return { name, data: Buffer.from(content).toString("base64") };
}
