/*
 * Drives the loop between the gateway and the tools for one question. Each pass sends the growing
 * message list, then either runs the tools asked for or stores the text as an answer; steering
 * messages that waited in the request's shared state are added before the next pass. The draft
 * collects one answer across passes and is replaced when that answer is stored, so a single run
 * can store several. Answers that end normally leave an exchange for the caller.
 */
import { normalizeError } from "@plenvaro/api";
import { modelRetryNote } from "@plenvaro/contracts/runs";
import { EXTERNAL_FENCE } from "@plenvaro/contracts/text";
import {
  priceKey,
  type ChatMessage,
  type Completion,
  type CompletionRequest,
  type ToolCall,
} from "@plenvaro/model-gateway";
import { openMediaOf, sourceOf } from "../chat/hand-off.ts";
import { messageView, type Message } from "../chat/records.ts";
import { AnswerDraft, splitAtTags } from "./answer-draft.ts";
import type { ChatModel } from "./chat-model.ts";
import { toChat } from "./history.ts";
import type { ReplyDeps } from "./reply-deps.ts";
import { runTool, type ChatTool } from "./toolbox.ts";
import type { ReplyRequest, Steered } from "./turn.ts";

/** Model calls in one reply. */
export const MAX_STEPS = 8;
const LAST_STEP_NOTE = "【系统：这一轮不能再用工具了，根据已有的信息直接回答。】";
const NO_VISION_NOTICE = "这个模型看不了图，图片没有发给它。换一个能看图的模型再问。";

export interface Question {
  message: Message;
  model: ChatModel;
  meta: CompletionRequest["meta"];
  /** Up to and with the question. */
  messages: ChatMessage[];
  tools: ChatTool[];
  /** For a question that is not the last thing said. */
  reply_to?: string;
}

/** A question and its answer, the latter with its remember tags. */
export interface Exchange {
  /**
   * More than one when steering messages arrived before the answer was finished.
   */
  said: Message[];
  written: string;
  /** The model had a file, an image, a tool's answer or other outside text before it. */
  hasReadOthers: boolean;
}

/** Asks the model until it has answered everything: between its calls, tools run and steering messages come in. */
export class AnswerSteps {
  /** Those that were finished. */
  readonly exchanges: Exchange[] = [];
  private readonly deps: ReplyDeps;
  private readonly request: ReplyRequest;
  private readonly question: Question;
  private readonly messages: ChatMessage[];
  private draft: AnswerDraft;
  private said: Message[];
  /**
   * The newest thing said: tools act on it, and it decides whether `reply_to` applies.
   */
  private prompt: { message: Message; input: Steered["input"] };

  constructor(deps: ReplyDeps, request: ReplyRequest, question: Question) {
    this.deps = deps;
    this.request = request;
    this.question = question;
    this.messages = [...question.messages];
    this.draft = new AnswerDraft(request.sink);
    this.said = [question.message];
    this.prompt = { message: question.message, input: request.input };
  }

  /** Gives the last answer as it was stored. Nothing when the person stopped before there was any. */
  async run(): Promise<Message | undefined> {
    const { state, signal } = this.request;
    this.noteUnseenImages(this.question.message);
    try {
      for (let step = 1; ; step += 1) {
        // Closed during the last call, because no pass follows that could take in a steering
        // message.
        state.open = step < MAX_STEPS;
        const { stopped, tool_calls = [] } = await this.ask();
        if (stopped) return this.keepStopped();
        if (tool_calls.length > 0 && step < MAX_STEPS) {
          // Not reached on the eighth call: tool calls made there are ignored and its text is
          // taken as the answer.
          await this.runTools(tool_calls);
          if (signal.aborted) return this.keepStopped();
        } else {
          // With steering messages waiting, this answer is stored and the loop goes on. An answer
          // finished on call 3 with one message waiting leads to call 4, whose text goes into a
          // fresh draft.
          const answer = this.finish();
          if (state.rows.length === 0 || step === MAX_STEPS || answer.error !== undefined) return answer;
        }
        this.insertSteered();
        // After call 7, and after the steering messages, so the note is the last thing the model
        // reads before call 8.
        if (step + 1 === MAX_STEPS) this.messages.push({ role: "user", content: LAST_STEP_NOTE });
      }
    } catch (thrown) {
      // What the listener already got is stored together with the error; just the two codes tested
      // below are reported.
      const { code, message } = normalizeError(thrown);
      if (code === "internal" || code === "backend_error") this.deps.report("answering in a chat", thrown);
      this.draft.breakOff();
      return this.store({ error: message });
    } finally {
      state.open = false;
    }
  }

  private async ask(): Promise<Completion> {
    const { actor, input, sink, signal } = this.request;
    const { gateway, chatModels } = this.deps;
    const { model, meta, tools } = this.question;
    const { draft, messages } = this;
    const completion = await gateway.complete({
      model: model.ref,
      meta,
      messages: [...messages],
      tools: tools.length > 0 ? tools.map(({ spec }) => spec) : undefined,
      reasoning_effort: input.reasoning_effort,
      signal,
      on_delta: draft.hear,
      on_retry: (retry) => sink({ type: "notice", text: modelRetryNote(retry) }),
    });
    const { text, tool_calls, reasoning, reasoning_replay, switch_message, stopped } = completion;
    if (switch_message) draft.note(switch_message);
    // Comes before the check for a stop, so that a stopped call's partial text is kept. Such a
    // call is neither charged nor calibrated, and its message isn't added to the list.
    draft.settle(text);
    draft.fields.model = { id: priceKey(completion.model) };
    if (stopped) return completion;
    draft.charge(chatModels.creditsOf(actor, completion));
    // Must run before the push below: the reported input tokens are for the messages sent, without
    // this answer.
    chatModels.calibrate(messages, completion);
    messages.push({ role: "assistant", content: text, tool_calls, reasoning, reasoning_replay });
    return completion;
  }

  private async runTools(calls: ToolCall[]): Promise<void> {
    const { actor, sink, signal } = this.request;
    const { message: prompt, input } = this.prompt;
    const turn = { actor, prompt, media: openMediaOf(input.files, input.images), source: sourceOf(prompt), signal };
    // One after another, with results in call order. A stop can leave calls without a result, and
    // `run` doesn't ask the model again after it.
    for (const call of calls) {
      if (signal.aborted) return;
      sink({ type: "tool", name: call.name });
      const outcome = await runTool(this.question.tools, call, turn, this.deps.report);
      this.draft.attach(outcome);
      this.messages.push({ role: "tool", name: call.name, tool_call_id: call.id, content: outcome.text });
    }
  }

  private insertSteered(): void {
    // `splice(0)` empties the shared array in place, so no row is posted twice. An answer just
    // finished is already stored by now, so the steering message follows it.
    for (const { message: fields, input } of this.request.state.rows.splice(0)) {
      const message = this.deps.chats.post(input.session_id, fields);
      this.said.push(message);
      this.prompt = { message, input };
      this.request.sink({ type: "user", user: messageView(message) });
      this.noteUnseenImages(message);
      this.messages.push(toChat(message, this.question.model.seesImages ? (fields.images ?? []) : []));
    }
  }

  private noteUnseenImages({ images }: Message): void {
    if (images && !this.question.model.seesImages) this.draft.note(NO_VISION_NOTICE);
  }

  private finish(): Message {
    // An answer without text, dispatches or fanout is stored as an error and adds no exchange.
    if (this.draft.text === "" && !this.hasDoneSomething()) return this.store({ error: "模型什么也没回答，再试一次" });
    this.exchanges.push({
      said: this.said.splice(0),
      written: this.draft.text,
      hasReadOthers: this.messages.some(isOthers),
    });
    return this.store({});
  }

  private keepStopped(): Message | undefined {
    // No exchange is added for a stopped answer, so nothing is remembered from it.
    return this.draft.text !== "" || this.hasDoneSomething() ? this.store({ stopped: true }) : undefined;
  }

  private hasDoneSomething(): boolean {
    const { dispatches, fanout } = this.draft.fields;
    return dispatches !== undefined || fanout !== undefined;
  }

  private store(ending: Pick<Message, "stopped" | "error">): Message {
    const { input, sink } = this.request;
    const { visible, rest } = splitAtTags(this.draft.text);
    // A tag that an ending cut in two is dropped. In a whole answer, one that never closes was no tag.
    const text = (ending.stopped || ending.error ? visible : visible + rest).trim();
    // Once a steering message has come in, the answer is to that one and no longer points back at
    // the question.
    const reply_to = this.prompt.message === this.question.message ? this.question.reply_to : undefined;
    const answer = this.deps.chats.say(input.session_id, { text, reply_to, ...this.draft.fields, ...ending });
    // Text, notices and credits belong to the stored answer; the next one starts empty.
    this.draft = new AnswerDraft(sink);
    if (text !== "" || ending.error === undefined) sink({ type: "answer", answer: messageView(answer) });
    return answer;
  }
}

function isOthers({ role, content }: ChatMessage): boolean {
  // The system prompt also speaks of the fence, but a real one ends on a line of its own.
  return role === "tool" || typeof content !== "string" || content.includes(`\n${EXTERNAL_FENCE.close}`);
}
