/*
 * Checks a request for Gemini content and makes the thought signature that the model's answers
 * carry. The request is taken from the outside in: members, configuration, function declarations,
 * then the contents turn by turn. `checkContents` remembers the calls of one turn and holds the
 * responses of the next against them. The expected signature is worked out again from the path, so
 * nothing has to be kept between requests.
 */
import { check, list, record } from "@quorvane-ai/kiv-llm-quorvane/test-server";
import type { JsonObject, JsonValue } from "@quorvane-ai/kiv-util-values";
import { checkMembers, type ModelCall, requiredText, seal } from "../wire.ts";

const CONFIG_MEMBERS = `temperature topP topK candidateCount maxOutputTokens stopSequences seed responseMimeType
  responseSchema responseJsonSchema responseModalities imageConfig thinkingConfig`;
const PART_MEMBERS = "text thought thoughtSignature inlineData inline_data fileData functionCall functionResponse";
/**
 * A letter or an underscore comes first, and the whole name has at most 128 characters.
 */
const FUNCTION_NAME = /^[a-z_][\w.:-]{0,127}$/i;
/**
 * `checkPart` takes this text in place of the model's own signature, whatever the model.
 */
const FOREIGN_SIGNATURE = "skip_thought_signature_validator";

export function checkGeminiRequest(call: ModelCall): void {
  const { body } = call;
  checkMembers(body, "contents systemInstruction generationConfig safetySettings tools toolConfig", "request");
  checkConfig(record(body.generationConfig ?? {}, "generationConfig"));
  for (const tool of list(body.tools ?? [], "tools")) {
    for (const value of list(record(tool, "tools").functionDeclarations, "tools.functionDeclarations")) {
      const declared = record(value, "functionDeclarations");
      checkMembers(declared, "name description parameters parametersJsonSchema", "functionDeclarations");
      check(FUNCTION_NAME.test(requiredText(declared.name, "functionDeclarations.name")), "Invalid function name");
    }
  }
  checkContents(list(body.contents, "contents"), thoughtSignatureOf(call));
}

/** Only the model that gave it takes it back. */
export function thoughtSignatureOf({ path }: ModelCall): string {
  // Cuts the model out of the path: "/v1beta/models/m-1:generateContent" gives "/m-1". Whole and
  // streamed requests to one model thus share a signature, with or without the version in front.
  return seal(path.slice(path.lastIndexOf("/"), path.lastIndexOf(":")));
}

function checkConfig(config: JsonObject): void {
  checkMembers(config, CONFIG_MEMBERS, "generationConfig");
  const thinking = record(config.thinkingConfig ?? {}, "thinkingConfig");
  checkMembers(thinking, "includeThoughts thinkingBudget thinkingLevel", "thinkingConfig");
  const { thinkingBudget, thinkingLevel } = thinking;
  if (thinkingLevel === undefined) return;
  check(thinkingBudget === undefined, "You can only set only one of thinking budget and thinking level.");
  check(/^(?:MINIMAL|LOW|MEDIUM|X?HIGH)$/.test(requiredText(thinkingLevel, "thinkingLevel")), "Invalid thinking level");
}

function checkContents(contents: readonly JsonValue[], signature: string): void {
  check(contents.length > 0, "contents is not specified");
  // The calls of the turn just before, as texts from `identityOf` and in their order.
  let open: string[] = [];
  for (const [position, value] of contents.entries()) {
    const place = `contents[${position}]`;
    const content = record(value, place);
    checkMembers(content, "role parts", place);
    const { role = "user" } = content;
    check(role === "user" || role === "model", `${place}: Please use a valid role: user, model.`);
    const parts = list(content.parts, `${place}.parts`).map((part) => checkPart(record(part, place), signature, place));
    check(parts.length > 0, "contents.parts must not be empty");

    const results = parts.filter((part) => part.functionResponse !== undefined);
    const answered = results.map((part) => identityOf(part.functionResponse, "response", place));
    // This runs for turns without responses too. After a turn with calls the next must answer
    // every one in the same order, and where no calls came before, a response is refused.
    check(answered.join() === open.join(), `${place}: function responses must match the calls of the turn before`);
    const calls = parts.filter((part) => part.functionCall !== undefined);
    open = calls.map((part) => identityOf(part.functionCall, "args", place));
    if (calls.length === 0) continue;
    check(role === "model" && position > 0, `${place}: a function call turn must come after a user turn`);
    // Of parallel calls only the first has to bring a signature, just as the answers sign only the
    // first.
    check(calls[0]?.thoughtSignature !== undefined, `${place}: Function call is missing a thought_signature`);
  }
  // Calls in the last turn have no next turn that could be held against them, so they are caught
  // here.
  check(open.length === 0, "the last function calls have no responses");
}

function checkPart(part: JsonObject, signature: string, place: string): JsonObject {
  checkMembers(part, PART_MEMBERS, `${place}.parts`);
  // A part without a signature takes the expected one as its default and passes. The comparison
  // bites only when a signature was sent.
  const { text, thoughtSignature = signature } = part;
  check(thoughtSignature === signature || thoughtSignature === FOREIGN_SIGNATURE, "Corrupted thought signature.");
  // An empty text is allowed if it carries a signature, because a streamed answer without calls
  // ends with just such a part, and the client may send it back.
  check(text !== "" || part.thoughtSignature !== undefined, `${place}.parts: a text must not be empty`);
  return part;
}

/** What a call and its response have in common. */
function identityOf(value: JsonValue | undefined, payload: "args" | "response", place: string): string {
  const call = record(value, place);
  checkMembers(call, `id name ${payload}`, place);
  record(call[payload] ?? {}, `${place}.${payload}`);
  // Without an id JSON writes null in its place, so a call and its response then match by name and
  // position.
  return JSON.stringify([call.id, requiredText(call.name, `${place}.name`)]);
}
