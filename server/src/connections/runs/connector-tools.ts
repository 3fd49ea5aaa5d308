import type { Connect } from "@plenvaro/connect-adapter";
import type { ToolCall, ToolResult } from "@plenvaro/contracts/runs";
import { connectToolExecutor } from "@plenvaro/stand-ins/direct/guards";
import type { RoleTokenCache } from "../role-tokens.ts";

/** Runs a tool call as an action of the runtime, under the token of its assignment. `whyNot` can explain a failure. */
export function createConnectorTools(connect: Connect, tokens: RoleTokenCache, whyNot: () => ToolResult | undefined) {
  return async (call: ToolCall): Promise<ToolResult> => {
    const { assignment_id } = call.request.actor;
    const execute = connectToolExecutor({
      resolveActionId: (name) => connect.resolveActionId(name),
      allActions: () => connect.allActions(),
      // A run that outlasts its token goes on with a new one, as long as its assignment stands.
      execute: async (id, input, { token }) => {
        let given = token;
        return tokens.withToken(assignment_id, "role-read", (own) => {
          const used = given ?? own;
          given = undefined;
          return connect.execute(id, input, { token: used, signal: call.signal });
        });
      },
    });
    const answer = await execute(call);
    return (answer.status === "error" && whyNot()) || answer;
  };
}
