import type { JsonObject } from "@plenvaro/contracts";
import type { ChatMessage, Completion, CompletionRequest, Gateway, ToolChoice } from "@plenvaro/model-gateway";

export interface ToolChoiceGateway extends Pick<Gateway, "complete"> {
  completeWithToolChoice(request: CompletionRequest & { tool_choice: ToolChoice }): Promise<Completion>;
}

/** Forces a tool call on any model, also on one whose wire can't: when it only talks, the call is made for it. */
export function withToolChoice(
  gateway: Pick<Gateway, "complete">,
  inputFor: (tool: string, messages: ChatMessage[]) => JsonObject = () => ({}),
): ToolChoiceGateway {
  return {
    complete: (request) => gateway.complete(request),
    async completeWithToolChoice({ tool_choice: { name }, ...request }) {
      const answer = await gateway.complete(request);
      const calls = answer.tool_calls ?? [];
      const chosen = calls.find((call) => call.name === name);
      if (chosen) return { ...answer, text: "", tool_calls: [chosen] };
      if (calls.length > 0) return answer;
      const forced = { id: `forced_${name}`, name, input: inputFor(name, request.messages) };
      return { ...answer, text: "", tool_calls: [forced] };
    },
  };
}
