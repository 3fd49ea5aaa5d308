import { isJsonObject, type JsonObject } from "@quorvane-ai/kiv-util-values";
import { type AnswerDraft, newCallId, type Usage } from "../answer.ts";
import { errorLine } from "../http.ts";
import { countOf, objectOf, objectsOf, textOf } from "../json-members.ts";
import type { StreamedFailure } from "../protocol.ts";

const REFUSAL = /SAFETY|RECITATION|PROHIBITED_CONTENT|BLOCKLIST|SPII|LANGUAGE/;

export function geminiReader(draft: AnswerDraft): (event: JsonObject) => StreamedFailure | undefined {
  return ({ error, usageMetadata, promptFeedback, candidates }) => {
    if (isJsonObject(error)) return { status: countOf(error.code) || 500, words: errorLine(error) };
    if (isJsonObject(usageMetadata)) draft.usage = usageOf(usageMetadata);
    const candidate = objectOf(Array.isArray(candidates) ? candidates[0] : undefined);
    for (const part of objectsOf(objectOf(candidate.content).parts)) readPart(draft, part);

    const reason = textOf(candidate.finishReason);
    if (reason === "STOP") draft.finishAtEnd();
    else if (reason === "MAX_TOKENS") draft.finishAtEnd("length");
    else if (REFUSAL.test(reason) || objectOf(promptFeedback).blockReason) draft.finishAtEnd("refusal");
    // Such as a call that the provider couldn't parse. Asking again may well help.
    else if (reason !== "")
      return { status: 500, words: errorLine({ code: reason, message: candidate.finishMessage ?? "" }) };
    return undefined;
  };
}

/** A call comes whole. The signature of a text comes with its last piece, which may be empty. */
function readPart(draft: AnswerDraft, part: JsonObject): void {
  const { functionCall: call, text, thought } = part;
  const signature = textOf(part.thoughtSignature);
  if (!isJsonObject(call)) {
    draft.write(thought === true ? "thinking" : "text", textOf(text), signature);
    return;
  }
  draft.endWriting();
  draft.start(call, { type: "tool-call", id: textOf(call.id) || newCallId(), name: textOf(call.name), arguments: "" });
  draft.sign(call, signature);
  draft.end(call, JSON.stringify(call.args ?? {}));
}

/** This wire counts the cached tokens among the prompt's, and the thoughts apart from the answer's. */
function usageOf(usage: JsonObject): Usage {
  const prompt = countOf(usage.promptTokenCount);
  const cacheRead = Math.min(countOf(usage.cachedContentTokenCount), prompt);
  const output = countOf(usage.candidatesTokenCount) + countOf(usage.thoughtsTokenCount);
  return { input: prompt - cacheRead, output, cacheRead, cacheWrite: 0 };
}
