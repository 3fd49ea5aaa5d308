/*
 * Registers one tool, `str_replace_editor`, whose `command` argument picks the function that runs.
 * `apply` checks the settings first, so a bad one fails before the tool is registered. A view goes
 * straight to `view`, while a change first has a sandbox policy resolved, runs under it, and has
 * its errors mapped with that same policy.
 */
import { MutationPolicy } from "@quorvane-ai/kiv-tool-fs/mutation-policy";
import { defineTool } from "@quorvane-ai/kiv-tools";
import { type Resolved, Schema } from "@quorvane-ai/plaxen";
import type { Context } from "@quorvane-ai/trellon";
import { PARAMETERS, presentCall } from "./arguments.ts";
import { create, insert, replace } from "./changes.ts";
import { view } from "./view.ts";

export const name = "tool-str-replace-editor";
export const inject = ["fs", "tools"];

const DESCRIPTION = [
  "Views, creates and changes text files, by absolute path.",
  "- view: a file with line numbers, or a directory two levels deep.",
  "- create: a new file. It never overwrites.",
  "- str_replace: replaces old_str, which has to occur exactly once, with new_str.",
  "- insert: puts new_str after line insert_line.",
  "View a file before you change it.",
].join("\n");

export const Config = Schema.object({
  maxOutputChars: Schema.number().default(16_000).description("The most characters that one view shows."),
  description: Schema.string().default(DESCRIPTION).description("What the model is told about the tool."),
}).default({});

/**
 * The keys are the schema's command names apart from "view", which `execute` deals with before it
 * looks here. A further changing command in the enum needs an entry too.
 */
const CHANGES = { create, str_replace: replace, insert };

/** Gives agents one tool for viewing and changing files, under the same rules as the other file tools. */
export function apply(ctx: Context, { maxOutputChars, description }: Resolved<typeof Config>): void {
  if (!Number.isSafeInteger(maxOutputChars) || maxOutputChars <= 0) {
    throw new RangeError(`${name}: maxOutputChars must be a positive safe integer`);
  }
  if (description.trim() === "") throw new RangeError(`${name}: description must be non-empty`);
  const policies = new MutationPolicy(ctx, name);

  ctx.tools.register(
    defineTool({
      name: "str_replace_editor",
      description,
      parameters: PARAMETERS,
      output: { schema: { type: "string" }, render: (_, text) => [{ type: "text", text }] },
      // The other commands check a file's state and then write, so they don't claim to be fit for
      // running side by side.
      isConcurrencySafe: ({ command }) => command === "view",
      presentCall,
      async execute(args, execution) {
        if (args.command === "view") return view(ctx, args, execution, maxOutputChars);
        const policy = policies.resolve(execution);
        try {
          // The await matters: if the promise were returned as it is, its rejection would bypass
          // the catch below.
          return await CHANGES[args.command](ctx, args, execution, policy);
        } catch (error) {
          throw MutationPolicy.mapError(error, policy);
        }
      },
    }),
  );
}
