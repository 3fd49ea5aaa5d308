import { type SchemaSpec, validateJsonSchemaValue, type ValueOf } from "@quorvane-ai/kiv-tools";
import type { JsonObject } from "@quorvane-ai/kiv-util-values";

/** The tool's name and arguments stand here because the view of open questions is read from its logged calls. */
export const ASK_USER_TOOL = "ask_user_question";

const OPTION = {
  type: "object",
  properties: {
    label: { type: "string", description: "The choice, in a few words." },
    description: { type: "string", description: "What choosing it means." },
  },
  required: ["label"],
} as const;

const QUESTION_MEMBERS = {
  id: { type: "string", description: "Unique in this call. The answer carries it." },
  question: { type: "string" },
  header: { type: "string", description: "A short heading." },
  options: { type: "array", items: OPTION },
} as const;

const QUESTION_ARGUMENT = {
  type: "object",
  properties: { ...QUESTION_MEMBERS, multi_select: { type: "boolean", description: "Several options may be chosen." } },
  required: ["id", "question"],
} as const;

export const ASK_USER_PARAMETERS = {
  type: "object",
  properties: { questions: { type: "array", items: QUESTION_ARGUMENT } },
  required: ["questions"],
} as const;

export const QUESTION_SCHEMA = {
  type: "object",
  properties: { ...QUESTION_MEMBERS, multiSelect: { type: "boolean" } },
  required: ["id", "question"],
} as const;

export const ANSWER_SCHEMA = {
  type: "object",
  properties: {
    id: { type: "string" },
    selected: { type: "array", items: { type: "string" } },
    custom: { type: "string" },
  },
  required: ["id", "selected"],
} as const;

export const ANSWER_BATCH_SCHEMA = {
  type: "object",
  properties: { answers: { type: "array", items: ANSWER_SCHEMA } },
  required: ["answers"],
} as const;

/** A question as a model writes it. */
export type QuestionArgument = ValueOf<typeof QUESTION_ARGUMENT>;
/** A question as the service and clients see it. */
export type Question = ValueOf<typeof QUESTION_SCHEMA>;
/** The labels of the chosen options, and what the person wrote beside them. */
export type Answer = ValueOf<typeof ANSWER_SCHEMA>;
export type AnswerBatch = ValueOf<typeof ANSWER_BATCH_SCHEMA>;

/** For schemas that list what is `required`, as the ones here do: those are plain JSON Schema too. */
export function conformsTo<Spec extends SchemaSpec>(schema: Spec, value: unknown): value is ValueOf<Spec> {
  return validateJsonSchemaValue(schema as object as JsonObject, value, "value").length === 0;
}

export function toQuestion({ id, question, header, options, multi_select: multiSelect }: QuestionArgument): Question {
  return {
    id,
    question,
    ...(header !== undefined && { header }),
    ...(options && {
      options: options.map(({ label, description }) =>
        description === undefined ? { label } : { label, description },
      ),
    }),
    ...(multiSelect !== undefined && { multiSelect }),
  };
}
