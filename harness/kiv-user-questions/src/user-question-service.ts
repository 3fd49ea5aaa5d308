import { type Agent, agentCarrier } from "@quorvane-ai/kiv-agent";
import { HarnessError } from "@quorvane-ai/kiv-error";
import { scopeTarget } from "@quorvane-ai/kiv-scope";
import { isRecord, waitFor } from "@quorvane-ai/kiv-util-values";
import { type Context, Service } from "@quorvane-ai/trellon";
import { userQuestionProjectionDefinition } from "./projection.ts";
import { ANSWER_BATCH_SCHEMA, type AnswerBatch, conformsTo, type Question } from "./question.ts";

declare module "@quorvane-ai/trellon" {
  interface Context {
    userQuestions: UserQuestionService;
  }
  interface Events {
    /** Asks whoever can reach the person. A listener answers, fails, or passes the request on. */
    "user-questions/request"(request: QuestionRequest, next: () => Promise<AnswerBatch>): Promise<AnswerBatch>;
  }
}

export interface QuestionRequest {
  readonly questions: readonly Question[];
  readonly agent?: Agent;
  /** Fires when nobody waits for the answers any more. */
  readonly signal: AbortSignal;
}

/**
 * The service's codes are CALLER_NOT_LIVE, DELEGATED_CALLER, NO_ANSWERER and BAD_ANSWER. Answerers bring their own, such
 * as ASK_CANCELLED for a question that the person has dismissed.
 */
export class UserQuestionError extends HarnessError {}

/** Makes an error again of one that has crossed a process boundary as a plain record. */
export function restoreUserQuestionError(reason: unknown): unknown {
  if (reason instanceof UserQuestionError || !isRecord(reason) || reason.name !== "UserQuestionError") return reason;
  const { message, code } = reason;
  if (typeof message !== "string" || typeof code !== "string") return reason;
  return new UserQuestionError(message, code, { cause: reason });
}

/** Keeps a request without an agent from the listeners in agents' scopes. */
const nobodysCarrier = scopeTarget({}, {});

/** Puts questions before the person, through whichever answerer is there. */
export class UserQuestionService extends Service {
  constructor(ctx: Context) {
    super(ctx, "userQuestions");
  }

  override async [Service.init](): Promise<void> {
    const registration = this.ctx.inject(["sessionProjections"], async (inner) => {
      await inner.sessionProjections.register(userQuestionProjectionDefinition);
    });
    if (this.ctx.get("sessionProjections")) await registration;
  }

  /** Only a live agent at the top may ask: a child has nobody watching it. */
  assertLiveRoot(agent: Agent): void {
    if (this.ctx.get("agents")?.get(agent.id) !== agent) {
      const message = "human interaction requires the exact live calling agent when an agent is supplied";
      throw new UserQuestionError(message, "CALLER_NOT_LIVE");
    }
    if (agent.session.header.origin === "subagent") {
      const message =
        "human interaction is unavailable while the calling agent is owned by another live agent; include the unresolved question or decision in the child agent's final result";
      throw new UserQuestionError(message, "DELEGATED_CALLER");
    }
  }

  /** Waits for one answer to each question, as long as the request's signal allows. */
  async ask(request: QuestionRequest): Promise<AnswerBatch> {
    const { agent, questions, signal } = request;
    signal.throwIfAborted();
    if (agent) this.assertLiveRoot(agent);
    const carrier = agent ? agentCarrier(agent) : nobodysCarrier;
    const asking = Promise.try(() => this.ctx.waterfall(carrier, "user-questions/request", request, nobodyAnswers));
    const batch = await waitFor(asking, signal).catch((reason: unknown) => {
      throw restoreUserQuestionError(reason);
    });
    return checkedBatch(batch, questions);
  }
}

function nobodyAnswers(): Promise<never> {
  const message = "nobody is there to answer a question in this run; put the question into your answer instead";
  return Promise.reject(new UserQuestionError(message, "NO_ANSWERER"));
}

/** An answerer may be another program, so its batch is outside input. */
function checkedBatch(batch: unknown, questions: readonly Question[]): AnswerBatch {
  const isComplete =
    conformsTo(ANSWER_BATCH_SCHEMA, batch) &&
    batch.answers.length === questions.length &&
    questions.every(({ id }) => batch.answers.some((answer) => answer.id === id));
  if (!isComplete) {
    const message =
      "the answerer must answer each question id exactly once with selected labels and optional custom text";
    throw new UserQuestionError(message, "BAD_ANSWER");
  }
  const answers = batch.answers.map(({ id, selected, custom }) =>
    custom === undefined ? { id, selected } : { id, selected, custom },
  );
  return { answers };
}
