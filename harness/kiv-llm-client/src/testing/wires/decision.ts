/*
 * Answers a list of closed questions, from the script if it holds decisions and otherwise with a
 * plain answer worked out from each question. `check` and `whole` both read the questions through
 * `questionsOf`. `checkQuestion` sees to it that a question has what `plainAnswer` later takes
 * from it.
 */
import { check, list, record } from "@quorvane-ai/kiv-llm-quorvane/test-server";
import type { JsonObject } from "@quorvane-ai/kiv-util-values";
import { OPENAI_MANNERS, requiredText, type Wire } from "../wire.ts";

/** Closed questions about an input, as the product's cloud takes them. */
export const decision: Wire = {
  ...OPENAI_MANNERS,
  name: "decision",
  path: /\/decisions$/,
  answersUnscripted: true,

  check({ body }) {
    for (const value of list(body.input, "input")) {
      const part = record(value, "input");
      if (part.type === "text") check(typeof part.text === "string", "input.text: must be a string");
      else for (const name of ["type", "mime", "sha256"]) requiredText(part[name], `input.${name}`);
    }
    const questions = questionsOf(body);
    check(questions.length > 0, "questions: must not be empty");
    check(new Set(questions.map(({ id }) => id)).size === questions.length, "questions: ids must be unique");
    questions.forEach(checkQuestion);
  },

  whole({ decisions, usage: { input, output, cached } }, { body }) {
    // Scripted decisions are keyed by question id: `{ q1: { choice: "a" } }` becomes `{ id: "q1",
    // choice: "a" }`. They replace the plain answers as a whole, so a question that the script
    // leaves out gets no answer.
    const answers =
      decisions === undefined
        ? questionsOf(body).map(plainAnswer)
        : Object.entries(decisions).map(([id, row]) => ({ id, ...row }));
    const usage = { input_tokens: input, output_tokens: output, cached_tokens: cached };
    return { model: body.model ?? null, answers, usage };
  },
};

function questionsOf({ questions }: JsonObject): JsonObject[] {
  return list(questions, "questions").map((question) => record(question, "questions"));
}

function checkQuestion({ id, kind, prompt, options, min, max }: JsonObject): void {
  const place = `questions.${requiredText(id, "questions.id")}`;
  requiredText(prompt, `${place}.prompt`);
  // A missing bound turns into NaN, for which the comparison is false, so a score needs both
  // bounds. Equal bounds fail too.
  if (kind === "choice") check(list(options, `${place}.options`).length > 0, `${place}.options: must not be empty`);
  else if (kind === "score") check(Number(min) < Number(max), `${place}: min must be less than max`);
  else check(kind === "noul", `${place}.kind: must be choice, score or noul`);
}

/**
 * Nothing here is random: options "a" and "b" give "a", a score from 1 to 5 gives 1.
 */
function plainAnswer({ id = null, kind, options, min = null }: JsonObject): JsonObject {
  if (kind === "choice") return { id, choice: list(options, "options")[0] ?? null };
  return kind === "score" ? { id, score: min } : { id, noul: 1 };
}
