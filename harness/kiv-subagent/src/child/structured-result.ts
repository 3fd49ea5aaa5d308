import { assertObjectJsonSchema } from "@quorvane-ai/kiv-tools";
import type { JsonObject } from "@quorvane-ai/kiv-util-values";
import type { Context } from "@quorvane-ai/trellon";

/** Takes a child's structured result, through a tool that only this child has. */
export class StructuredCapture {
  captured: JsonObject | undefined;
  /** The token of the call that is submitting. */
  private submission: object | undefined;

  constructor(childCtx: Context, schema: JsonObject) {
    assertObjectJsonSchema(schema);
    childCtx.tools.register<JsonObject, string>({
      name: "submit_result",
      description: "Hands in the result of your task, and ends your work. The task has failed until you call this.",
      parameters: schema,
      output: { schema: { type: "string" }, render: (_, text) => [{ type: "text", text }] },
      execute: (_, execution) => {
        if (!this.acceptsInput) throw new Error("the result has been submitted already");
        this.submission = execution.token;
        childCtx.tools.concludeTurn(execution);
        return "The result is submitted.";
      },
    });
    // A hook may still block the call: only its final result counts.
    childCtx.on("tools/result", (execution, result) => {
      if (execution.token !== this.submission) return;
      if (result.isError) this.submission = undefined;
      else this.captured = execution.arguments;
    });
  }

  get acceptsInput(): boolean {
    return this.submission === undefined;
  }
}
