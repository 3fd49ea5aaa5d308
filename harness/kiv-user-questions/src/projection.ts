/*
 * Folds a session's log into the view of open and answered questions. A logged call of the asking
 * tool adds an entry to `active`, and the result with the same call id removes it, adding to
 * `settled` if it holds readable answers. Arguments and results are text in the log, so both are
 * parsed and checked against their schemas before they enter the view.
 */
import type { ContentBlock } from "@quorvane-ai/kiv-llm";
import type { ProjectionDefinition } from "@quorvane-ai/kiv-session-projection";
import type { SchemaSpec, ValueOf } from "@quorvane-ai/kiv-tools";
import {
  type Answer,
  ANSWER_BATCH_SCHEMA,
  ANSWER_SCHEMA,
  ASK_USER_PARAMETERS,
  ASK_USER_TOOL,
  conformsTo,
  type Question,
  QUESTION_SCHEMA,
  toQuestion,
} from "./question.ts";

/**
 * One constant serves the check at run time and, through `ValueOf`, the static type; `as const`
 * keeps the literals that the type is derived from.
 */
const VIEW = {
  type: "object",
  properties: {
    active: {
      type: "array",
      items: {
        type: "object",
        properties: { callId: { type: "string" }, questions: { type: "array", items: QUESTION_SCHEMA } },
        required: ["callId", "questions"],
      },
    },
    settled: {
      type: "array",
      items: {
        type: "object",
        properties: { callId: { type: "string" }, answers: { type: "array", items: ANSWER_SCHEMA } },
        required: ["callId", "answers"],
      },
    },
  },
  required: ["active", "settled"],
} as const;

/** The questions of calls without a result, and the answers in the order of their arrival. */
export type UserQuestionView = ValueOf<typeof VIEW>;

const viewSchema = {
  parse(value: unknown): UserQuestionView {
    if (conformsTo(VIEW, value)) return value;
    throw new TypeError("user-questions: not a view of questions and answers");
  },
};

export const userQuestionProjectionDefinition: ProjectionDefinition<UserQuestionView, UserQuestionView> = {
  key: "user-questions",
  stateVersion: 1,
  stateSchema: viewSchema,
  init: () => ({ active: [], settled: [] }),
  apply(view, { type, data }) {
    if (type === "tool/call" && data.name === ASK_USER_TOOL) {
      // A call with unreadable arguments never becomes active, so its result is passed over below
      // as well.
      const questions = questionsOf(data.arguments);
      return questions ? { ...view, active: [...view.active, { callId: data.callId, questions }] } : view;
    }
    if (type !== "tool/result") return view;
    const { toolCallId, isError, content } = data.message;
    // Results carry no tool name here, so the call id decides. This also drops a second result for
    // a call already settled.
    if (!view.active.some(({ callId }) => callId === toolCallId)) return view;
    return settleQuestion(view, toolCallId, isError ? null : answerBatchOf(content));
  },
  wire: { view: (view) => view, viewSchema, summary: false },
};

/** Any result ends a call's questions: after a failure or a cancellation, nobody can answer them any more. */
function settleQuestion(view: UserQuestionView, callId: string, answers: readonly Answer[] | null): UserQuestionView {
  // Null answers close the call without a settled entry, while an empty list is truthy and does
  // get one.
  return {
    active: view.active.filter((entry) => entry.callId !== callId),
    settled: answers ? [...view.settled, { callId, answers }] : view.settled,
  };
}

function questionsOf(argumentsText: string): Question[] | null {
  return parsedAs(ASK_USER_PARAMETERS, argumentsText)?.questions.map(toQuestion) ?? null;
}

/**
 * Only the first text block is read; later ones are ignored even if the first doesn't parse.
 */
function answerBatchOf(content: readonly ContentBlock[]): readonly Answer[] | null {
  const text = content.find((block) => block.type === "text")?.text;
  return text === undefined ? null : (parsedAs(ANSWER_BATCH_SCHEMA, text)?.answers ?? null);
}

function parsedAs<Spec extends SchemaSpec>(schema: Spec, text: string): ValueOf<Spec> | null {
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    // The log keeps whatever a model or a hook wrote, and that must not make the session's view unreadable.
    return null;
  }
  // Valid JSON of the wrong shape ends like broken JSON, so callers have a single null to handle.
  return conformsTo(schema, value) ? value : null;
}
