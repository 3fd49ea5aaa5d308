/*
 * Has a `stranger` fetch `/openapi.json` from a running server and validates the answer, with
 * external references left unresolved.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import SwaggerParser from "@apidevtools/swagger-parser";
import { startTestServer } from "../../src/testing/index.ts";

type Document = Exclude<Parameters<typeof SwaggerParser.validate>[1], string>;

test("the listing of all routes is a valid OpenAPI document", async (t) => {
  const { stranger } = await startTestServer(t);
  const document = (await (await stranger.fetch("/openapi.json")).json()) as Document;
  const { paths } = await SwaggerParser.validate(document, { resolve: { external: false } });
  // Validation says nothing of which routes are listed, so one is looked up.
  assert.equal(paths?.["/v1/positions/{id}/ontology"]?.get?.operationId, "getPositionOntology");
});
