import type { SpillReference } from "@quorvane-ai/kiv-spill";
import {
  type PostExecuteDecision,
  toolErrorMessage,
  type ToolExecution,
  type ToolResult,
} from "@quorvane-ai/kiv-tools";
import type { Context } from "@quorvane-ai/trellon";

/** A result that holds more than the model is shown. */
interface CutResult {
  /** The definition of the tool that found it. */
  readonly tool: object;
  readonly wholeText: () => string;
  /** What the model is shown once the whole is saved. */
  readonly shownText: (saved: SpillReference) => string;
}

/**
 * Saves the whole of a result that was cut. That waits for the hooks after the call: what one of them withholds from
 * the model must not be left in a file for it to read.
 */
export class CutResults {
  private readonly ctx: Context;
  private readonly byToken = new WeakMap<object, CutResult>();

  constructor(ctx: Context) {
    this.ctx = ctx;
  }

  add({ token }: ToolExecution, result: CutResult): void {
    this.byToken.set(token, result);
  }

  async save(
    execution: ToolExecution,
    result: ToolResult,
    decision: PostExecuteDecision,
  ): Promise<PostExecuteDecision> {
    const { token, parent, name, agent } = execution;
    const cut = this.byToken.get(token);
    if (!cut) return decision;
    this.byToken.delete(token);
    if (decision.kind !== "accept" || decision.content !== undefined || decision.value !== undefined) return decision;
    if (result.isError || parent !== undefined || this.ctx.tools.get(name, agent) !== cut.tool) return decision;
    const saved = await this.store(execution, cut);
    return saved ? { ...decision, content: [{ type: "text", text: cut.shownText(saved) }] } : decision;
  }

  private async store({ agent, name, callId }: ToolExecution, cut: CutResult): Promise<SpillReference | undefined> {
    const warn = (text: string): undefined => {
      this.ctx.logger.warn("%s", `tool-fs-search: ${text}`);
    };
    if (!agent) return warn(`no session owner for ${name} result; complete result not saved`);
    const store = this.ctx.get("spillStore");
    if (!store) return warn(`no ctx.spillStore backend loaded; complete ${name} result not saved`);
    try {
      return await store.saveText({
        owner: { sessionId: agent.session.id },
        source: { kind: "tool", toolName: name, callId, label: "result" },
        suggestedName: `${name}-results.txt`,
        content: cut.wholeText(),
      });
    } catch (error) {
      return warn(`saveText failed for ${name}: ${toolErrorMessage(error)}; complete result not saved`);
    }
  }
}
