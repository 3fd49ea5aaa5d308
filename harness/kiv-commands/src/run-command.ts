/*
 * Carries one command from its opening record to its result. runCommand appends the record, lets
 * resultOf admit the attachments and call the handler, and closes with a "command/done" that bears
 * the same commandId. A handler's failure is logged first and then thrown on to the caller. The
 * signal is checked between the steps and also cuts short each wait.
 */
import type { Agent } from "@quorvane-ai/kiv-agent";
import { CommandId } from "@quorvane-ai/kiv-brand";
import { errorChain } from "@quorvane-ai/kiv-llm";
import { randomUUID } from "@quorvane-ai/kiv-util-crypto";
import { waitFor } from "@quorvane-ai/kiv-util-values";
import type { Context } from "@quorvane-ai/trellon";
import { admitAttachments } from "./admit-attachments.ts";
import type {
  CommandDefinition,
  CommandExecution,
  CommandInvocation,
  CommandOptions,
  CommandResult,
  FileReceiptResolver,
} from "./command.ts";
import { normalizeResult } from "./normalize-result.ts";

/** The plugin record with which an execution begins. */
const RUN_RECORD = "plugin:kiv-commands/run";

interface Submission extends CommandOptions {
  readonly agent: Agent;
  readonly rawInput: string;
  readonly resolveReceipt: FileReceiptResolver | undefined;
}

/** One execution, from its record in the log to its "command/done". */
export async function runCommand(
  ctx: Context,
  definition: CommandDefinition,
  submission: Submission,
): Promise<CommandExecution> {
  const { definitionId, name, recordInput = true } = definition;
  const { session } = submission.agent;
  const commandId = CommandId(randomUUID());
  // With recordInput false this is false, and spreading it adds no input key.
  const input = recordInput && { input: submission.rawInput };
  // Comes before all that can be refused or fail, so even a command that never reaches its handler
  // has a beginning in the log.
  session.appendPluginRecord(RUN_RECORD, { commandId, definitionId, name, ...input });
  let result: CommandResult;
  try {
    result = await resultOf(ctx, definition, submission, commandId);
  } catch (error) {
    try {
      const text = error instanceof Error ? error.message : errorChain(error);
      session.append("command/done", { commandId, kind: "error", text });
    } catch (failure) {
      // The caller needs to know why the command failed, more than that the log has too.
      ctx.logger.warn("%s", `command "${name}": command/done append failed: ${errorChain(failure)}`);
    }
    throw error;
  }
  // Stands outside the try: if this append throws, the caller gets that error and no second
  // "command/done" is attempted.
  session.append("command/done", { commandId, ...result });
  return { commandId, result };
}

async function resultOf(
  ctx: Context,
  definition: CommandDefinition,
  { agent, rawInput, resolveReceipt, attachments: submitted = [], signal = new AbortController().signal }: Submission,
  commandId: CommandId,
): Promise<CommandResult> {
  const { name, input } = definition;
  signal.throwIfAborted();
  // A refusal here is an ordinary error result, so the execution resolves and the handler isn't
  // called.
  if (submitted.length > 0 && !input?.attachments) {
    return Object.freeze({ kind: "error", text: `/${name} takes no attachments.` });
  }
  const attachments = await waitFor(admitAttachments(ctx, agent, submitted, resolveReceipt), signal);
  // The signal may have fired while the attachments were admitted, and then the handler mustn't
  // start.
  signal.throwIfAborted();
  const outcome = callHandler(definition, { commandId, agent, rawInput, attachments, signal });
  return normalizeResult(name, await waitFor(outcome, signal));
}

async function callHandler(definition: CommandDefinition, invocation: CommandInvocation): Promise<unknown> {
  try {
    // Without the await, a rejected promise would leave the try before the catch could see it.
    return await definition.handler(invocation);
  } catch (cause) {
    if (cause instanceof Error) throw cause;
    // A handler that rejects with "plain" ends up as "command handler rejected with a non-Error
    // value: plain", with the original value as its cause.
    throw new Error(`command handler rejected with a non-Error value: ${errorChain(cause)}`, { cause });
  }
}
