export { builtinCommandName, type BuiltinCommandName, resolveCommand } from "./command-names.ts";
export { CommandRuntime, CommandRuntime as default } from "./command-runtime.ts";
export type {
  CommandAttachment,
  CommandContentBlock,
  CommandDefinition,
  CommandDescriptor,
  CommandExecution,
  CommandInvocation,
  CommandOptions,
  CommandResult,
  FileReceiptResolver,
} from "./command.ts";
