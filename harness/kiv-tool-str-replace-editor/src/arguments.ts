/*
 * Declares the editor tool's parameters as one flat schema shared by its four commands, and
 * derives the argument type from it. The schema makes just `command` and `path` mandatory, so the
 * commands call `required` and `nonEmpty` to check the rest as they run. `presentCall` builds a
 * card from the arguments alone, without touching the file, and so has to cope with optional ones
 * that are absent.
 */
import { type ArgumentsOf, ToolArgsError, type ToolCallCard } from "@quorvane-ai/kiv-tools";

export const PARAMETERS = {
  command: { type: "string", enum: ["view", "create", "str_replace", "insert"], required: true },
  path: { type: "string", required: true, description: "The absolute path of the file or directory." },
  view_range: {
    type: "array",
    items: { type: "integer" },
    description: "For view: the first and the last line, counted from 1. A last line of -1 is the end of the file.",
  },
  file_text: { type: "string", description: "For create: all of the file's text." },
  old_str: { type: "string", description: "For str_replace: the exact text to replace, without line numbers." },
  new_str: {
    type: "string",
    description: "For str_replace: what takes its place; without it, old_str is deleted. For insert: the new lines.",
  },
  insert_line: {
    oneOf: [{ type: "integer" }, { type: "null" }],
    description: "For insert: the line after which to insert; 0 is the top of the file.",
  },
} as const;

export type EditorArguments = ArgumentsOf<typeof PARAMETERS>;

/** An argument that the schema leaves optional, and the call's command needs. */
export function required<Name extends keyof EditorArguments>(
  args: EditorArguments,
  name: Name,
): NonNullable<EditorArguments[Name]> {
  const value = args[name];
  // Only undefined and null count as absent. An insert_line of 0 and an empty file_text pass, so a
  // file can be created empty.
  if (value !== undefined && value !== null) return value;
  throw new ToolArgsError([`Parameter \`${name}\` is required for command: ${args.command}`]);
}

export function nonEmpty(args: EditorArguments, name: "old_str" | "new_str"): string {
  const text = required(args, name);
  if (text === "") throw new ToolArgsError([`Parameter \`${name}\` is empty for command: ${args.command}`]);
  return text;
}

export function presentCall(args: EditorArguments): ToolCallCard {
  const { command, path, insert_line: after } = args;
  const title = `${command} ${path}`;
  const diff = (oldText: string | null, newText = ""): ToolCallCard => ({
    card: "diff",
    title,
    diffs: [{ path, oldText, newText }],
    locations: [{ path }],
  });
  switch (command) {
    case "view":
      return { card: "generic", kind: "read", title, locations: [{ path }] };
    case "create":
      return diff(null, args.file_text);
    case "str_replace":
      return diff(args.old_str ?? null, args.new_str);
    case "insert": {
      const location = typeof after === "number" ? { path, line: Math.max(1, after + 1) } : { path };
      return { card: "generic", kind: "edit", title, locations: [location] };
    }
  }
}
