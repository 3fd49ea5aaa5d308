import { isRecord } from "@quorvane-ai/kiv-util-values/guards";
import { recordOf, textOf, textsOf } from "../text/lenient.ts";
import { blockJson } from "../text/reply-blocks.ts";
import { typedRecordsIn } from "./nodes.ts";
import { asksForSecret } from "./questions.ts";
import type { GenuiSpec } from "./spec.ts";

export const GENUI_REPLY_TAG = "kiv-ui-reply";

const OPENING_LINE = `\`\`\`${GENUI_REPLY_TAG}`;
// Only a line feed ends a line here: the "m" flag would also break at a U+2028 inside the JSON.
const OPENING_LINES = new RegExp(String.raw`(?<=^|\n)[ \t]*${OPENING_LINE}[ \t\r]*(?=\n)`, "g");
const CLOSING_LINE = /\n[ \t]*```[ \t\r]*(?:\n|$)/;

/** What a submitted form sends. */
export interface GenuiReply {
  /** Of the submit button. */
  label: string;
  /** To the choice questions, by field id. */
  answers?: Record<string, string | string[]>;
  /** The free texts, by field id. */
  fields?: Record<string, string>;
  /** The names of the secret fields that were filled. */
  secrets?: string[];
}

/** The chat message of a submission: lines for people, then the reply as JSON. No secret field's value is in either. */
export function genuiReplyToText(spec: GenuiSpec, submitted: GenuiReply): string {
  const nodes = typedRecordsIn(spec, Infinity);
  const labels = new Map(nodes.map(({ id, label }) => [id, textOf(label)]));
  const secretIds = [...nodes.filter(asksForSecret).map(({ id }) => id), ...textsOf(recordOf(submitted).secrets)];
  const reply = replyOf(recordOf(submitted), new Set(secretIds));
  const lines = [
    ...[...Object.entries(reply.answers ?? {}), ...Object.entries(reply.fields ?? {})].map(
      ([id, value]) => `- ${labels.get(id) || id}：${[value].flat().join("、")}`,
    ),
    ...(reply.secrets ?? []).map((name) => `- ${name}：已填好`),
  ];
  const head = lines.length > 0 ? `${reply.label}：\n${lines.join("\n")}` : reply.label;
  return `${head}\n\n${OPENING_LINE}\n${JSON.stringify(reply)}\n\`\`\``;
}

/** Only the last block counts: an earlier one is something that the person typed into a field. */
export function splitGenuiReply(message: string): { text: string; reply?: GenuiReply } {
  const text = textOf(message);
  let opening: RegExpExecArray | undefined;
  for (const line of text.matchAll(OPENING_LINES)) opening = line;
  if (!opening) return { text };
  const rest = text.slice(opening.index + opening[0].length);
  const closing = rest.search(CLOSING_LINE);
  const body = closing < 0 ? undefined : blockJson(rest.slice(0, closing));
  if (!isRecord(body) || typeof body.label !== "string") return { text };
  return { text: text.slice(0, opening.index).trimEnd(), reply: replyOf(body, new Set()) };
}

function replyOf({ label, answers, fields, secrets }: Record<string, unknown>, secretIds: Set<unknown>): GenuiReply {
  const byId = <Value>(values: object, read: (value: unknown) => Value | undefined): Record<string, Value> =>
    Object.fromEntries(
      Object.entries(values).flatMap(([id, sent]) => {
        const value = secretIds.has(id) ? undefined : read(sent);
        return value === undefined ? [] : [[id, value]];
      }),
    );
  return {
    label: textOf(label),
    ...(isRecord(answers) && {
      answers: byId(answers, (sent) => (Array.isArray(sent) ? textsOf(sent) : entryOf(sent))),
    }),
    ...(isRecord(fields) && { fields: byId(fields, entryOf) }),
    ...(Array.isArray(secrets) && { secrets: textsOf(secrets) }),
  };
}

function entryOf(sent: unknown): string | undefined {
  return typeof sent === "string" || typeof sent === "number" || typeof sent === "boolean" ? String(sent) : undefined;
}
