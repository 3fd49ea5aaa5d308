import { hash } from "node:crypto";
import { redactOutboundText, type JsonObject } from "@plenvaro/contracts";
import { messageOf } from "@quorvane-ai/kiv-error";
import type { SecretaryContext } from "./secretary-context.ts";
import { SecretaryError } from "./secretary-error.ts";

export const PERSONA =
  "你是一位同事的秘书，替本人回答其他同事。只说给你的事实；事实里没有的就说不知道，不猜，也不替本人答应任何事。";

/** The model of a turn that asks none. */
const RULES = "rules";

/** What a model call costs is booked by the gateway, under the same run id. */
const NO_USAGE = { input_tokens: 0, output_tokens: 0, cached_tokens: 0, tool_calls: 0, seconds: 0, cost_base: 0 };

/** Logs one turn of the secretary as a run under the assignment of whoever asked for it. */
export async function asRun<Result>(
  secretary: SecretaryContext,
  { assignment_id, model = RULES }: { assignment_id: string; model?: string | undefined },
  turn: (run_id: string) => Promise<Result>,
): Promise<Result> {
  const run_id = secretary.newId("run");
  const log = (type: string, payload: JsonObject): void =>
    secretary.emit({ type, actor: { kind: "agent", id: assignment_id, run_id }, run_id, payload });

  log("run.started", { request_id: run_id, runtime: "secretary", model });
  log("prompt.assembled", {
    hash: hash("sha256", JSON.stringify([{ text: PERSONA }])),
    static_prefix_hash: hash("sha256", PERSONA),
    total_tokens: 0,
  });
  let result: Result;
  try {
    result = await turn(run_id);
  } catch (error) {
    const code = error instanceof SecretaryError ? error.code : "internal";
    const message = redactOutboundText("answer", messageOf(error));
    log("run.failed", { error: { code, message, retryable: false } });
    throw error;
  }
  log("run.completed", { usage: NO_USAGE, outputs: [], summary: "秘书跑完了一次" });
  return result;
}

/** What a person typed, fit to be stored, put on a card and shown to a model. */
export function cleanWords(text: string, ifEmpty: string): string {
  const words = redactOutboundText("answer", text.trim()).trim();
  if (words === "") throw new SecretaryError("invalid_input", ifEmpty);
  return words;
}
