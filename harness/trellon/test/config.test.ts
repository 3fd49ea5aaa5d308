/*
 * Checks how a config passes through a plugin's schema: it comes back unchanged without one, and
 * it is refused when the validation is asynchronous or reports issues. The schemas are built from
 * bare validate functions, so no schema library is involved.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { type ConfigSchema, Context, resolveConfig, ValidationError } from "@quorvane-ai/trellon";

type Validate = ConfigSchema["~standard"]["validate"];

function schema(validate: Validate): { Config: ConfigSchema } {
  return { Config: { "~standard": { validate } } };
}

test("a config is checked and completed by the plugin's schema", async () => {
  assert.equal(resolveConfig({}, 1), 1);
  assert.equal(
    resolveConfig(
      schema((value) => ({ value: [value] })),
      1,
    )?.toString(),
    "1",
  );
  assert.throws(
    () =>
      resolveConfig(
        schema(async (value) => ({ value })),
        1,
      ),
    {
      name: "TypeError",
      message: "Async config validation is not supported",
    },
  );

  // A path segment may be a plain key or an object with a key, so the first path prints as
  // sizes.0.width. The second issue has no path and gets no suffix.
  const issues = [{ message: "is too small", path: ["sizes", 0, { key: "width" }] }, { message: "is odd" }];
  const root = new Context();
  root.logger = { ...root.logger, error: () => {} };
  const fiber = root.plugin({ ...schema(() => ({ issues })), apply: () => assert.fail("it must not start") }, {});
  await assert.rejects(fiber.await(), (error: Error) => {
    assert.ok(error instanceof ValidationError);
    assert.equal(error.message, "invalid config:\n  - is too small (at sizes.0.width)\n  - is odd");
    return true;
  });
});
