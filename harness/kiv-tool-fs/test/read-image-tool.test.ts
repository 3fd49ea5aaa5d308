/*
 * Runs read_image through the plugin stack, once for a model that declares image input and once
 * for a model that doesn't. The first test writes encoded pictures into the agent's directory and
 * compares the text around the image block, then tries a file that is no picture. The second
 * expects a refusal that names the model.
 */
import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import { test } from "node:test";
import sharp from "sharp";
import { startFileTools, textOf } from "./file-tools.ts";

const picture = (width: number, height: number) =>
  sharp({ create: { width, height, channels: 3, background: "teal" } });

test("a model that sees gets the image, and how far it was scaled", async (t) => {
  const { at, call } = await startFileTools(t, {}, { inputModalities: ["text", "image"] });
  // The content decides the type, not the name: "photo" has no extension and is still image/jpeg,
  // while text.png is refused further down.
  const cases: [name: string, image: Promise<Buffer>, description: RegExp][] = [
    ["small.png", picture(80, 60).png().toBuffer(), /^image\/png image, 80x60 px, \d+ bytes$/],
    ["photo", picture(80, 60).jpeg().toBuffer(), /^image\/jpeg image, 80x60 px/],
    [
      "large.webp",
      picture(16_000, 8).webp().toBuffer(),
      /downscaled from 16000x8 px; multiply (x )?coordinates by \d\.\d\d/,
    ],
  ];
  for (const [name, image, description] of cases) {
    writeFileSync(at(name), await image);
    const result = await call("read_image", { file_path: name });
    const [path, type, start, text, end, block] = textOf(result).split("\n");
    assert.deepEqual(
      [path, type, start, end, block],
      [`<path>${at(name)}</path>`, "<type>image</type>", "<content>", "</content>", "[image]"],
    );
    assert.match(text ?? "", description);
  }
  writeFileSync(at("text.png"), "no image");
  const refused = await call("read_image", { file_path: "text.png" });
  assert.ok(refused.isError && refused.error.info.code === "IMAGE_UNSUPPORTED_TYPE");
});

test("a model that doesn't see is told so, before the file is touched", async (t) => {
  const { call } = await startFileTools(t, {}, { inputModalities: ["text"] });
  // The file doesn't exist, so a tool that went to the disk first would fail with a different
  // error than the one expected here.
  const result = await call("read_image", { file_path: "missing.png" });
  assert.ok(result.isError);
  assert.deepEqual(result.error, {
    message:
      'cannot read "missing.png" as an image: model "m" does not declare image input; switch to an image-capable model to read images',
    info: { name: "ImageInputError", code: "IMAGE_UNSUPPORTED_MODEL" },
  });
});
