/*
 * Runs one action for the holder of a token and answers with a success or a failure object.
 * executeAction gives the run its id and turns a RuntimeError from carryOut into a failure, while
 * other errors pass through to the caller. carryOut checks the action, the connection, the input
 * and the allowed documents in that order, then runs a read directly and a write through
 * executions.once.
 */
import { createHash, randomUUID } from "node:crypto";
import { canonicalJson } from "@plenvaro/contracts";
import { accountOf } from "./connections/account.ts";
import type { ConnectionName, Connections } from "./connections/connections.ts";
import type { Grants } from "./oauth/grants.ts";
import type { ActionFailure, ActionSuccess, TokenScope } from "./protocol.ts";
import type { ProviderNetwork } from "./provider-network.ts";
import { findAction } from "./providers/index.ts";
import { RuntimeError } from "./runtime-error.ts";
import type { Executions } from "./store/executions.ts";

export interface Executing {
  connections: Connections;
  executions: Executions;
  grants: Grants;
  network: ProviderNetwork;
}

export interface Call {
  actionId: string;
  input: unknown;
  scope: TokenScope;
  /** The connection's id or name. */
  alias: string | undefined;
  idempotencyKey: string | undefined;
}

export async function executeAction(executing: Executing, call: Call): Promise<ActionSuccess | ActionFailure> {
  const executionId = `exec_${randomUUID()}`;
  try {
    const data = await carryOut(executing, call);
    return { success: true, data, meta: { actionId: call.actionId, executionId } };
  } catch (error) {
    if (!(error instanceof RuntimeError)) throw error;
    return { errorCode: error.code, errorMessage: error.message, executionId, data: error.details ?? null };
  }
}

async function carryOut(
  { connections, executions, grants, network }: Executing,
  { actionId, input, scope, alias, idempotencyKey }: Call,
): Promise<unknown> {
  const { provider, action } = findAction(actionId);
  if (!allowsAction(scope, actionId)) throw new RuntimeError("action_not_allowed", `这个令牌不能执行 ${actionId}。`);
  const { service } = provider;
  const found = pickConnection(connections.namesOf(service), alias, scope);
  if (!found) {
    throw new RuntimeError("connection_not_found", alias ? `没有这条连接：${alias}` : `${service} 没有默认连接。`);
  }
  // Only the chosen connection has its credentials opened. The choice above needed ids and names
  // alone.
  const connection = connections.existing(found.id);
  const parsed = action.input.safeParse(input);
  if (!parsed.success) {
    const issues = parsed.error.issues.map(({ path, message }) => ({ path: path.join("."), message }));
    throw new RuntimeError("invalid_input", `${actionId} 的参数不对：${JSON.stringify(issues)}`, issues);
  }
  const { query } = parsed.data;
  if (scope.allowedDocuments && action.runsDocuments && !scope.allowedDocuments.includes(String(query))) {
    throw new RuntimeError("action_not_allowed", "这个令牌只能执行审过的查询。");
  }

  // Nothing runs yet: a read calls this at once, a write leaves the call to executions.once.
  const run = (): Promise<unknown> => action.run(parsed.data, accountOf(provider, connection, grants, network));
  if (!action.writes(parsed.data)) return run();
  if (!idempotencyKey) throw new RuntimeError("idempotency_key_required", `${actionId} 会改动数据，必须带幂等键。`);
  // The hash is over the connection's id and not the alias, so a repeat that names the same
  // connection differently still hashes alike.
  const asked = canonicalJson([actionId, connection.id, parsed.data]);
  return executions.once(idempotencyKey, createHash("sha256").update(asked).digest("hex"), run);
}

function allowsAction({ allowedActions, blockedActions }: TokenScope, id: string): boolean {
  // For mail.send these are mail.send, mail.* and *. A block on any of them beats every allowance:
  // with * allowed and mail.* blocked, mail.send is refused.
  const names = [id, `${id.split(".", 1)[0]}.*`, "*"];
  return names.some((name) => allowedActions.includes(name)) && !names.some((name) => blockedActions.includes(name));
}

/** A connection outside the token's scope is not found, so that nothing can be learned of it. */
function pickConnection(
  all: readonly ConnectionName[],
  alias: string | undefined,
  { allowedConnections }: TokenScope,
): ConnectionName | undefined {
  const own = all.filter(({ id, name }) => allowedConnections.includes(id) || allowedConnections.includes(name));
  // If the service's oldest connection is outside the scope, there is no default at all. The next
  // oldest doesn't step in.
  if (alias === undefined) return own.find(({ is_default }) => is_default === 1);
  // An id goes before a name, whatever their order in the list.
  return own.find(({ id }) => id === alias) ?? own.find(({ name }) => name === alias);
}
