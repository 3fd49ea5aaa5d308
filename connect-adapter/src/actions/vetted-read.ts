/*
 * Presents a fixed Shopify query as an action of its own and runs it through the runtime's general
 * GraphQL action. A call passes the guards, goes out over the named connection, and yields the
 * envelope only if the answer carries no GraphQL errors.
 */
import { recordOf, recordsOf, textOf } from "@plenvaro/contracts/lenient";
import { cutCharacters } from "@plenvaro/contracts/text";
import { messageOf } from "@quorvane-ai/kiv-error";
import type { RuntimeActionClient } from "../client/action-client.ts";
import type { Envelope } from "../client/envelope.ts";
import type { CallOptions } from "../client/request-spec.ts";
import { ConnectAdapterError } from "../port/connect-error.ts";
import type { ActionMeta, SideEffect } from "../port/connect.ts";
import { assertReadOnlyDocument, checkReadVariables } from "./read-guard.ts";
import { SHOPIFY_GRAPHQL_ACTION, type ShopifyRead } from "./shopify-reads.ts";

const ERRORS_SHOWN = 300;

/**
 * The empty schema for each variable tells callers its name but not its limits;
 * `checkReadVariables` enforces those at call time.
 */
export function virtualReadMeta(read: ShopifyRead, side_effect: SideEffect): ActionMeta {
  return {
    id: read.action_id,
    service: "shopify",
    input_schema: {
      type: "object",
      description: `只读 GraphQL 读口（Plenvaro白名单）：${read.what}`,
      properties: Object.fromEntries(read.variables.map((name) => [name, {}])),
    },
    side_effect,
    required_scopes: [...read.scopes],
    execution: { locally_executable: true, catalog_only: false, needs_credential: true, required_auth_types: [] },
  };
}

/** The guards run before every call, so that a document that was changed for the worse never leaves. */
export async function runVettedRead(
  client: RuntimeActionClient,
  read: ShopifyRead,
  input: unknown,
  connectionName: string,
  options: CallOptions = {},
): Promise<Envelope> {
  const action = read.action_id;
  // Must come before the request is built: a throw here means that the client isn't called at all.
  const variables = checked(read, input);
  const request = { query: read.document, ...(Object.keys(variables).length > 0 && { variables }) };
  // `connectionName` is spread last, so it wins over one in the options. The runtime sees the
  // general action's id, while errors thrown here carry the read's own.
  const envelope = await client.executeRaw(SHOPIFY_GRAPHQL_ACTION, request, { ...options, connectionName });
  // GraphQL can report errors inside a response that otherwise succeeded, even next to partial
  // data. One entry is enough to reject the whole answer.
  const errors = recordsOf(recordOf(envelope.data).errors);
  if (errors.length === 0) return envelope;
  const words = errors.flatMap(({ message }) => textOf(message) || []).join("；");
  throw new ConnectAdapterError("provider_error", `Shopify 回了 GraphQL 错误：${cutCharacters(words, ERRORS_SHOWN)}`, {
    action,
  });
}

/**
 * Failures of the document and of the input both surface as `invalid_input` with the read's id,
 * whatever the guards threw.
 */
function checked(read: ShopifyRead, input: unknown): Record<string, unknown> {
  try {
    assertReadOnlyDocument(read.document);
    return checkReadVariables(read, input);
  } catch (error) {
    throw new ConnectAdapterError("invalid_input", messageOf(error), { action: read.action_id });
  }
}
