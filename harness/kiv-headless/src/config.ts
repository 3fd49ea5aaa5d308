/*
 * Declares the settings of a headless run and derives their type from the same schema, so the two
 * can't drift apart. A prompt, session or JSON flag on the command line goes before the value
 * given here.
 */
import { type Resolved, Schema } from "@quorvane-ai/plaxen";

export const Config = Schema.object({
  provider: Schema.string().description("The route of the model; by default the session's, else Quorvane's API."),
  model: Schema.string().description("The model; by default the session's, else Quorvane 1."),
  reasoningEffort: Schema.string(),
  maxTokens: Schema.natural().min(1).description("The most tokens that one answer may have."),
  prompt: Schema.string().description("What to do when the command line doesn't say it."),
  session: Schema.string().description("The stored session to go on with when the command line names none."),
  json: Schema.boolean().default(false).description("Reports the outcome as one line of JSON."),
}).default({});

export type HeadlessConfig = Resolved<typeof Config>;
