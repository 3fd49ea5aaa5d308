/*
 * Builds the OpenAPI document from the declarations of the route table. Each declaration is first
 * reduced to its public part, then turned into an operation filed under its path and method. One
 * `schemas` object is shared by the whole pass: it starts with the two envelopes, and operations
 * add their recursive body schemas to it, so it is complete only after the loop.
 */
import { toJSONSchema, type ZodType } from "zod";
import type { GatewayOptions } from "./gateway-deps.ts";
import { needsAssignment, type Route, type RouteDeclaration, type RouteParameter } from "./route.ts";
import { sessionCookieNameOf } from "./session-cookie.ts";

export type RouteSpec = Pick<
  RouteDeclaration,
  "method" | "path" | "operationId" | "summary" | "tag" | "auth" | "params" | "body" | "returns"
>;

/**
 * The `g` flag is required: `replaceAll` and `matchAll` both throw on a pattern without it.
 */
const PATH_PARAMETER = /:(\w+)/g;

const ASSIGNMENT_HEADER: RouteParameter = {
  name: "X-Assignment",
  in: "header",
  required: true,
  description: "以哪个岗位的身份调用（见 GET /v1/me）",
};

const ENVELOPES = {
  Success: { type: "object", required: ["data"], properties: { data: {} } },
  Failure: {
    type: "object",
    required: ["error"],
    properties: {
      error: {
        type: "object",
        required: ["code", "message"],
        properties: {
          code: { type: "string" },
          message: { type: "string" },
          details: {},
          trace_id: { type: "string" },
        },
      },
    },
  },
};

/** What the public is told about a route. */
export function toRouteSpec(declaration: RouteDeclaration): RouteSpec {
  const { method, path, operationId, tag, auth, params, body, returns, scopes = [] } = declaration;
  // The required scopes appear only as text at the end of the summary, since the spec has no field
  // for them.
  const summary = declaration.summary + (scopes.length > 0 ? `（需要动作：${scopes.join(" / ")}）` : "");
  return { method, path, operationId, summary, tag, auth, ...(params && { params }), ...(body && { body }), returns };
}

export function openApiDocument(routes: readonly Route[], options: GatewayOptions): object {
  const paths: Record<string, Record<string, object>> = {};
  const schemas: Record<string, object> = { ...ENVELOPES };
  for (const { declaration } of routes) {
    // `/v1/auth/:step` becomes `/v1/auth/{step}`. Routes that share a path but differ in method
    // land in the same object.
    const operations = (paths[declaration.path.replaceAll(PATH_PARAMETER, "{$1}")] ??= {});
    operations[declaration.method] = operationOf(declaration, schemas);
  }
  const securitySchemes = {
    bearer: { type: "http", scheme: "bearer" },
    session: { type: "apiKey", in: "cookie", name: sessionCookieNameOf(options) },
  };
  const info = { title: "Plenvaro API", version: options.version ?? "0.0.0" };
  return { openapi: "3.1.0", info, paths, components: { schemas, securitySchemes } };
}

/**
 * May add to `schemas`. A body is marked optional when its schema accepts `{}`, because an empty
 * request body is read as an empty object.
 */
function operationOf(declaration: RouteDeclaration, schemas: Record<string, object>): object {
  const { operationId, summary, tag, auth, body, returns } = toRouteSpec(declaration);
  return {
    operationId,
    summary,
    tags: [tag],
    security: auth === "public" ? [] : [{ bearer: [] }, { session: [] }],
    parameters: parametersOf(declaration).map((parameter) => ({ ...parameter, schema: { type: "string" } })),
    ...(body && {
      requestBody: {
        required: !body.safeParse({}).success,
        content: asJson(bodySchemaOf(body, `${operationId}Body`, schemas)),
      },
    }),
    responses: {
      "2XX": { description: returns, content: asJson({ $ref: "#/components/schemas/Success" }) },
      default: { description: "失败", content: asJson({ $ref: "#/components/schemas/Failure" }) },
    },
  };
}

/** Those of the path are listed whether the route describes them or not. */
function parametersOf(declaration: RouteDeclaration): RouteParameter[] {
  const { path, params = [] } = declaration;
  const inPath = Array.from(path.matchAll(PATH_PARAMETER), ([, name = ""]): RouteParameter => {
    const described = params.find((parameter) => parameter.in === "path" && parameter.name === name);
    return { name, in: "path", required: true, description: described?.description ?? name };
  });
  const others = params.filter((parameter) => parameter.in !== "path");
  // A route's own description of the assignment header wins, so the header isn't listed twice.
  const isDescribed = others.some(({ name }) => name === ASSIGNMENT_HEADER.name);
  return [...inPath, ...others, ...(needsAssignment(declaration) && !isDescribed ? [ASSIGNMENT_HEADER] : [])];
}

/** A recursive schema refers to itself from its own root, so it is put among `schemas` and its references follow. */
function bodySchemaOf(body: ZodType, name: string, schemas: Record<string, object>): object {
  // `input` describes what the client sends, before defaults are filled in. With `any`, a type
  // that JSON Schema can't express accepts everything instead of throwing.
  const { $schema: _dialect, ...schema } = toJSONSchema(body, { io: "input", unrepresentable: "any" });
  const text = JSON.stringify(schema);
  if (!text.includes('"$ref":"#')) return schema;
  const $ref = `#/components/schemas/${name}`;
  // `#/$defs/Node` in the body of `saveTree` becomes
  // `#/components/schemas/saveTreeBody/$defs/Node`. The name comes from the operation id, so two
  // recursive bodies with the same id would overwrite each other.
  schemas[name] = JSON.parse(text.replaceAll('"$ref":"#', () => `"$ref":"${$ref}`)) as object;
  return { $ref };
}

function asJson(schema: object): object {
  return { "application/json": { schema } };
}
