import { type Brand, brandNumber, brandString } from "./brand.ts";

export type SessionId = Brand<string, "SessionId">;
export const SessionId = (text: string): SessionId => brandString(text);

/** The place of an event in its session's log, counted from 0. */
export type SessionSeq = Brand<number, "SessionSeq">;
export const SessionSeq = (place: number): SessionSeq => brandNumber(place);

/** A number of events from the start of a log: the place just after the last of them. */
export type SessionLogOffset = Brand<number, "SessionLogOffset">;
export const SessionLogOffset = (count: number): SessionLogOffset => brandNumber(count);

export type MessageId = Brand<string, "MessageId">;
export const MessageId = (text: string): MessageId => brandString(text);

export type ToolCallId = Brand<string, "ToolCallId">;
export const ToolCallId = (text: string): ToolCallId => brandString(text);

/** One attempt to get an answer from a model; a retry is another one. */
export type LlmAttemptId = Brand<string, "LlmAttemptId">;
export const LlmAttemptId = (text: string): LlmAttemptId => brandString(text);

/** What a provider calls a request, for questions to its support. */
export type ProviderRequestId = Brand<string, "ProviderRequestId">;
export const ProviderRequestId = (text: string): ProviderRequestId => brandString(text);

export type ReasoningEffortId = Brand<string, "ReasoningEffortId">;
export const ReasoningEffortId = (text: string): ReasoningEffortId => brandString(text);

/** One execution of a command. */
export type CommandId = Brand<string, "CommandId">;
export const CommandId = (text: string): CommandId => brandString(text);

/** What a command is; by convention the name of the package that defines it. */
export type CommandDefinitionId = Brand<string, "CommandDefinitionId">;
export const CommandDefinitionId = (text: string): CommandDefinitionId => brandString(text);
