import { isConnectAdapterError, type Connect } from "@plenvaro/connect-adapter";
import type { ChangeRecord, ExecutionResult } from "@plenvaro/contracts";
import type { ExecutionBackend } from "../cards/execution/execution-fallback.ts";

/** Under this name the demo changes the shop. */
const EXECUTOR = "asg_demo";

/** Carries out what no feature can yet: a refund in the demo's shop. Anything else is only said to be done. */
export function demoExecution(connectOf: (workspace_id: string) => Connect | undefined): ExecutionBackend {
  return {
    async apply(change, { idempotency_key }) {
      const connect = connectOf(change.workspace_id);
      if (change.kind === "refund" && connect) return refund(connect, change, idempotency_key);
      return { status: "ok", execution_id: `ex_demo_${change.id}` };
    },
    deliver: async ({ id }) => ({ status: "ok", execution_id: `ex_demo_${id}` }),
  };
}

async function refund(connect: Connect, change: ChangeRecord, idempotency_key: string): Promise<ExecutionResult> {
  const { target, money } = change;
  const token = await connect.mintToken(EXECUTOR, "role-apply");
  try {
    const input = { order_id: target.id, amount: money?.amount, reason: "客户来信要求退款" };
    await connect.execute("shopify.refund_order", input, { token, idempotency_key });
  } catch (error) {
    if (!isConnectAdapterError(error)) throw error;
    return { status: "failed", error: { message: error.message, retryable: false } };
  }
  return { status: "ok", execution_id: `ex_demo_${change.id}`, outcome_ref: { type: target.type, id: target.id } };
}
