import { Ajv2020 } from "ajv/dist/2020.js";
import type { JsonSchema } from "../src/index.ts";

/** Checks values against a schema that may refer to the definitions. Refuses a schema that isn't sound. */
export function createValidator(
  schema: JsonSchema,
  definitions: Readonly<Record<string, JsonSchema>>,
): (value: unknown) => boolean {
  const ajv = new Ajv2020({ strictTypes: false, strictTuples: false });
  ajv.addKeyword("x-trellon");
  const validate = ajv.compile({ $defs: definitions, anyOf: [schema] });
  return (value) => validate(value) === true;
}
