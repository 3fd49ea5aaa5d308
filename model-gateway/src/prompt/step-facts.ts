/*
 * Measures a request: the size of its tools, system messages and whole prompt, and the tool
 * results that have just come in. `toolsetOf` gives the digest of a tool list, from a cache where
 * it can, and `requestFacts` combines that digest with counts taken from the messages. The digest
 * is passed in, so one computed digest can serve several requests. Sizes are string lengths in
 * UTF-16 units, not tokens.
 */
import { canonicalJson } from "@plenvaro/contracts";
import { sha256Hex } from "../sha256.ts";
import { chatContentText, type ChatMessage, type ToolSpec } from "../wire/chat-message.ts";
import { type SoftFailure, softFailureOf } from "./soft-failure.ts";

export type ToolsetDigest = {
  /** The same for the same tools in any order. */
  fp: string;
  count: number;
  chars: number;
  desc_chars: number;
  tools: { name: string; desc_chars: number; chars: number }[];
};

/** `id` is that of the tool call. */
export type SoftFail = SoftFailure & { id: string };

export type StepFacts = {
  tools_count: number;
  tools_chars: number;
  tools_desc_chars: number;
  tools_fp: string;
  prompt_chars: number;
  system_chars: number;
  messages: number;
  results_in_count: number;
  results_in_chars: number;
  soft_fails?: SoftFail[];
};

/** Every step of a run sends the same list, and with many tools its digest costs more than the rest of the call. */
const digests = new WeakMap<readonly ToolSpec[], { of: ToolSpec[]; digest: ToolsetDigest }>();

export function toolsetOf(tools: readonly ToolSpec[] = []): ToolsetDigest {
  const known = digests.get(tools);
  // The same array may have been changed since, so its members are compared with the copy taken
  // then. The comparison is by identity: a tool must be replaced rather than edited in place, or
  // its old digest stays in use.
  if (known?.of.length === tools.length && known.of.every((tool, index) => tool === tools[index])) return known.digest;
  const digest = digestOf(tools);
  digests.set(tools, { of: [...tools], digest });
  return digest;
}

function digestOf(tools: readonly ToolSpec[]): ToolsetDigest {
  // Compares by code units instead of by locale, so the order, and with it the fingerprint,
  // doesn't depend on the machine's language settings.
  const sorted = tools.toSorted((a, b) => Number(a.name > b.name) - Number(a.name < b.name));
  // Only these three fields enter the fingerprint; a change to any other field of a tool leaves it
  // as it was.
  const canonical = sorted.map(({ name, description, input_schema }) =>
    canonicalJson({ name, description, input_schema }),
  );
  // A name of 4 characters, a description of 20 and the schema {"type":"object"} of 17 make 41
  // chars.
  const rows = sorted.map(({ name, description, input_schema }) => ({
    name,
    desc_chars: description.length,
    chars: name.length + description.length + (input_schema ? JSON.stringify(input_schema).length : 0),
  }));
  return {
    fp: sha256Hex(canonical.join("\n")).slice(0, 12),
    count: rows.length,
    chars: rows.reduce((sum, row) => sum + row.chars, 0),
    desc_chars: rows.reduce((sum, row) => sum + row.desc_chars, 0),
    tools: rows,
  };
}

/** The tool results at the end of a request: those that the model sees for the first time. */
export function resultsIn(messages: readonly ChatMessage[]): { count: number; chars: number; soft: SoftFail[] } {
  // For user, assistant, tool, tool the last other message is at 1, so the slice starts at 2 and
  // holds both results. With no other message the index is -1 and everything is taken; when the
  // last message isn't a tool's, nothing is.
  const results = messages.slice(messages.findLastIndex(({ role }) => role !== "tool") + 1);
  const soft = results.flatMap(({ tool_call_id: id, content }) => {
    const failure = softFailureOf(chatContentText(content));
    // A failure without a call id can't be assigned to a call and is left out here, though its
    // message still counts in `count` and `chars`.
    return id && failure ? [{ id, ...failure }] : [];
  });
  return { count: results.length, chars: charsOf(results), soft };
}

export function requestFacts(messages: readonly ChatMessage[], toolset: ToolsetDigest): StepFacts {
  const { count, chars, soft } = resultsIn(messages);
  return {
    tools_count: toolset.count,
    tools_chars: toolset.chars,
    tools_desc_chars: toolset.desc_chars,
    tools_fp: toolset.fp,
    prompt_chars: charsOf(messages),
    system_chars: charsOf(messages.filter(({ role }) => role === "system")),
    messages: messages.length,
    results_in_count: count,
    results_in_chars: chars,
    ...(soft.length > 0 && { soft_fails: soft }),
  };
}

/**
 * Counts the text of the content only, so reasoning and the arguments of tool calls add nothing.
 */
function charsOf(messages: readonly ChatMessage[]): number {
  return messages.reduce((sum, { content }) => sum + chatContentText(content).length, 0);
}
