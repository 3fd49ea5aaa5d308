/*
 * Runs one reply from end to end. A new question is stored first, perhaps closing the topic before
 * it, while a question asked again is looked up; then the conversation is fitted to the model's
 * budget, the request is built and the answer steps run. Afterwards come the removal of replaced
 * answers, the background summary of a closed topic and remembering. A failure while the model
 * answers comes back as a stored message with an error, whereas one before that rejects the call.
 */
import { ApiError } from "@plenvaro/api";
import type { Actor } from "@plenvaro/contracts";
import type { CallMeta } from "@plenvaro/model-gateway";
import { unreadNotices } from "../attachments/compose-message.ts";
import type { ChatStore } from "../chat/chat-store.ts";
import { messageView, newId, type Message, type Segment } from "../chat/records.ts";
import { rememberAfterTurnDistilled } from "../memory/remembering.ts";
import { summarizer } from "../topics/summarize.ts";
import { AnswerSteps, type Exchange } from "./answer-steps.ts";
import { CHAT_PURPOSE } from "./chat-model.ts";
import { modelRequest } from "./model-request.ts";
import type { ReplyDeps } from "./reply-deps.ts";
import type { ReplyRequest } from "./turn.ts";

/** How far after a question its answers are looked for. */
const MOST_ANSWERS = 50;

interface Asked {
  question: Message;
  /** The topic that it closed. */
  closed?: Segment;
}

/** One reply: the question is stored, the model answers, and what the person taught is remembered. */
export async function reply(deps: ReplyDeps, given: ReplyRequest): Promise<Message | undefined> {
  const { chats, topics, gateway, chatModels, underWay } = deps;
  // One signal for both ends: the caller's stop and `underWay.stopping`.
  const request = { ...given, signal: AbortSignal.any([given.signal, underWay.stopping]) };
  const { actor, input, sink, signal } = request;
  // Comes before the question is stored, so a model that can't be used leaves no unanswered
  // message behind.
  const model = chatModels.pick(actor, input.model);
  const isAskedAgain = input.regenerate === true || input.target !== undefined;
  const { question, closed } = isAskedAgain ? earlierQuestion(chats.store, request) : await newQuestion(deps, request);
  // The summarizers get the same meta, so their calls carry this run's id too.
  const meta = metaOf(actor);
  // Folding ends with the reply's own signal, but a closed topic's summary may outlast the reply
  // and gets `underWay.stopping` instead.
  const summarizeUntil = (end: AbortSignal) => summarizer(gateway, { model: model.ref, meta, signal: end });

  const conversation = isAskedAgain
    ? topics.upTo(question, model.budget)
    : await topics.current(input.session_id, model.budget, summarizeUntil(signal), signal);
  // Read before the model answers; later, the new answer could be in the list and be removed with
  // the old ones.
  const replaced = input.regenerate ? answersTo(chats.store, question) : [];
  const prepared = await modelRequest(deps, request, { question, conversation, model });
  const steps = new AnswerSteps(deps, request, { message: question, model, meta, ...prepared, reply_to: input.target });
  const answer = await steps.run();

  // The old answer goes only once there is a better one.
  if (steps.exchanges.length > 0) for (const { id } of replaced) chats.store.removeMessage(id);
  // Not awaited. Until it is done, the topic keeps the title and summary that `splitFor` gave it.
  if (closed) underWay.start("summing up a topic", () => topics.sumUp(closed, summarizeUntil(underWay.stopping)));
  await remember(deps, request, steps.exchanges);
  if (answer?.error !== undefined) sink({ type: "error", message: answer.error });
  return answer;
}

async function newQuestion({ chats, topics, compose }: ReplyDeps, { input, sink }: ReplyRequest): Promise<Asked> {
  const message = await compose(input);
  // The split comes before the post, so that the question lands in the new topic. One transaction
  // holds both writes; `compose` is awaited outside, as the callback is synchronous.
  const asked = chats.store.transaction(() => {
    const closed = topics.splitFor(input.session_id, message.text);
    return { closed, question: chats.post(input.session_id, message) };
  });
  sink({ type: "user", user: messageView(asked.question) });
  for (const text of unreadNotices(message)) sink({ type: "notice", text });
  return asked;
}

function earlierQuestion(store: ChatStore, { input: { session_id, target } }: ReplyRequest): Asked {
  const question = target === undefined ? store.lastUserMessage(session_id) : store.message(target);
  // Also turns down a missing message and a `target` from another chat.
  if (question?.session_id === session_id && question.role === "user") return { question };
  throw new ApiError("not_found", "这条对话里没有可以再答的那句话");
}

/** The model's plain answers. One that handed work over or made a plan is a record of that, and stays. */
function answersTo(store: ChatStore, question: Message): Message[] {
  // The first row is the question itself.
  const following = store.messagesFrom(question, MOST_ANSWERS).slice(1);
  // Candidates end at the next thing the person said, or with the rows read if there is none (-1).
  // In question, answer, question, answer, just the first answer qualifies. One without `reply_to`
  // counts as an answer to this question.
  const end = following.findIndex(({ role }) => role === "user");
  return following
    .slice(0, end < 0 ? undefined : end)
    .filter(({ model, error, reply_to = question.id }) => (model ?? error) !== undefined && reply_to === question.id)
    .filter(({ dispatches, fanout }) => !dispatches && !fanout);
}

async function remember(
  { personal, ports, report }: ReplyDeps,
  { actor, sink }: ReplyRequest,
  exchanges: Exchange[],
): Promise<void> {
  // Failing to remember doesn't undo the answer. The first failure skips the exchanges left and
  // gives one notice.
  try {
    for (const exchange of exchanges) {
      const kept = await rememberAfterTurnDistilled({ personal, distill: ports.distill }, actor, exchange);
      if (kept.length > 0) sink({ type: "remembered", memories: kept });
    }
  } catch (error) {
    report("remembering after a chat turn", error);
    sink({ type: "notice", text: "这一轮要记的事没记下来" });
  }
}

/** A reply counts as one run: the cap for a run holds for all its calls together. */
function metaOf({ workspace_id, person_id, assignment_id, role_id }: Actor): CallMeta {
  return {
    workspace_id,
    person_id,
    assignment_id: assignment_id ?? "assistant",
    role_id: role_id ?? "assistant",
    run_id: newId("frun"),
    purpose: CHAT_PURPOSE,
  };
}
