import type { Agent } from "@quorvane-ai/kiv-agent";
import type { EncodedImageUpload } from "@quorvane-ai/kiv-attachment";
import type { CommandDefinitionId, CommandId, SessionSeq } from "@quorvane-ai/kiv-brand";
import type { FileBlock, FileReference, ImageBlock } from "@quorvane-ai/kiv-llm";

/** A command as it is listed. */
export interface CommandDescriptor {
  /** By convention the name of the package that defines it. */
  readonly definitionId: CommandDefinitionId;
  /** The word after the slash. */
  readonly name: string;
  readonly description: string;
  readonly input?: {
    /** The pattern of its arguments, for people. */
    readonly hint: string;
    readonly attachments?: boolean;
  };
}

export interface CommandDefinition extends CommandDescriptor {
  /** False keeps what was typed out of the record of the execution. */
  readonly recordInput?: boolean;
  handler(invocation: CommandInvocation): CommandResult | Promise<CommandResult>;
}

export interface CommandInvocation {
  readonly commandId: CommandId;
  readonly agent: Agent;
  /** The text after the command word as it was typed, with the white space that parts the two. */
  readonly rawInput: string;
  readonly attachments: readonly CommandContentBlock[];
  readonly signal: AbortSignal;
}

export type CommandResult =
  | {
      readonly kind: "success";
      readonly text?: string;
      /** The event of the same session that holds the outcome. */
      readonly sourceEventSeq?: SessionSeq;
    }
  | { readonly kind: "error"; readonly text: string };

export interface CommandExecution {
  readonly commandId: CommandId;
  readonly result: CommandResult;
}

export interface CommandOptions {
  readonly attachments?: readonly CommandAttachment[];
  readonly signal?: AbortSignal;
}

/** What is submitted with a command. */
export type CommandAttachment =
  | (EncodedImageUpload & { readonly type: "image" })
  | { readonly type: "file"; readonly receiptId: string };

/** An attachment once it is stored. */
export type CommandContentBlock = ImageBlock | FileBlock;

/** Finds the file that was uploaded for an agent's session under a receipt. */
export type FileReceiptResolver = (
  agent: Agent,
  receiptId: string,
) => FileReference | undefined | Promise<FileReference | undefined>;
