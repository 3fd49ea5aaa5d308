/*
 * Builds the JSON form of a decision's input and questions for the cloud wire. Media parts carry
 * their digest and, where there is any, their data as base64; questions are put in canonical form
 * first.
 */
import type { JsonObject } from "@plenvaro/contracts";
import type { DecisionPart, DecisionQuestion } from "./decision.ts";
import { mediaBase64OfPart, mediaDigestOfPart } from "./media.ts";
import { canonicalDecisionQuestions } from "./questions.ts";

export function toCloudWireInput(input: readonly DecisionPart[]): JsonObject[] {
  return input.map((part) => {
    if (part.type === "text") return { type: "text", text: part.text };
    const { type, mime, sha256, bytes } = mediaDigestOfPart(part);
    const data_base64 = mediaBase64OfPart(part);
    // Empty or missing `ref` and data are left out, so a part may go out with its digest alone.
    return { type, mime, ...(part.ref && { ref: part.ref }), sha256, bytes, ...(data_base64 && { data_base64 }) };
  });
}

export function toCloudWireQuestions(questions: readonly DecisionQuestion[]): JsonObject[] {
  return canonicalDecisionQuestions(questions).map((question) => {
    if (question.kind !== "choice") return question;
    // Taken out of `head` so that the camel-case name doesn't go out beside `option_descriptions`.
    const { optionDescriptions, instructions, ...head } = question;
    return {
      ...head,
      ...(optionDescriptions && { option_descriptions: optionDescriptions }),
      ...(instructions !== undefined && { instructions }),
    };
  });
}
