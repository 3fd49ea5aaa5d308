/*
 * Follows images and files from the attachment store through the adapter to a model server that
 * runs inside the test. Most tests save small pictures with withImages, stream a user message that
 * holds them, and then look at what the server was asked and which files it keeps. The server
 * numbers uploads in order, so the ids show how often something was uploaded. Emptying its file
 * map plays a provider that has lost them, and answers pushed to its queue are given before the
 * standing one.
 */
import assert from "node:assert/strict";
import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test, type TestContext } from "node:test";
import { AttachmentStore } from "@quorvane-ai/kiv-attachment";
import {
  createMessage,
  createUserMessage,
  type FileBlock,
  type ImageBlock,
  type UserMessage,
} from "@quorvane-ai/kiv-llm";
import sharp from "sharp";
import { type ConnectedLlm, connectLlm, failureOf, finishOf } from "./connected-llm.ts";

const route = { provider: "quorvane", model: "eyes" };
const models = [{ id: "eyes", inputModalities: ["text", "image"] }];

/** A route whose model sees, with as many images as there are colours. */
async function withImages(
  t: TestContext,
  colours: readonly string[],
  settings: object = {},
): Promise<ConnectedLlm & { images: ImageBlock[] }> {
  // The standing answer makes a request succeed unless a test has queued something else, so an
  // expected failure also shows that no further attempt was made.
  const connected = await connectLlm(t, { otherwise: { text: "I see." } }, { models, ...settings });
  const home = await mkdtemp(join(tmpdir(), "llm-quorvane-images-"));
  t.after(() => rm(home, { recursive: true, force: true }));
  await connected.root.plugin(AttachmentStore, { home });
  const images: ImageBlock[] = [];
  // One after the other, so that the images keep the order of the colours. Tests rely on it when
  // they match a place in the message with a name.
  for (const background of colours) {
    const data = await sharp({ create: { width: 40, height: 30, channels: 3, background } })
      .png()
      .toBuffer();
    const attachment = await connected.root.attachments.saveImage({
      data,
      mediaType: "image/png",
      name: `${background}.png`,
    });
    images.push({ type: "image", attachment });
  }
  return { ...connected, images };
}

function shows(...content: (ImageBlock | FileBlock)[]): UserMessage {
  return createUserMessage({ content, source: { kind: "user" } });
}

test("an image is uploaded once for all requests, and again when the provider has lost it", async (t) => {
  const { root, server, images } = await withImages(t, ["red"]);
  // The image stands twice in one message and two requests run at once, so four uses have to share
  // a single upload. One lookup per use, or per request, would show up as file_2.
  const options = { ...route, messages: [shows(...images, ...images)] };
  assert.deepEqual(await Promise.all([failureOf(root.llm.stream(options)), failureOf(root.llm.stream(options))]), [
    "stop",
    "stop",
  ]);
  assert.deepEqual([...server.files.keys()], ["file_1"]);
  // Before each image goes a text that describes it, so one picture takes two places in the
  // content and the first image is at index 1.
  const content = server.requests[0]?.messages[0]?.content ?? [];
  assert.deepEqual(
    content.map(({ type }) => type),
    ["text", "image", "text", "image"],
  );
  assert.match(JSON.stringify(content[0]?.text), /^"Image \\"red.png\\" .*request preview 40x30px.* Normalized copy/);
  assert.deepEqual(content[1]?.source, { type: "file", file_id: "file_1" });

  // The adapter still remembers file_1. The next request has to find out that it is gone, upload
  // the picture again and still end normally.
  server.files.clear();
  assert.equal(await failureOf(root.llm.stream(options)), "stop");
  assert.deepEqual([...server.files.keys()], ["file_2"]);
});

test("a provider that has lost many files, and names one at a time, gets each of them again, once", async (t) => {
  const { root, server, images } = await withImages(t, ["red", "green", "blue"]);
  const options = { ...route, messages: [shows(...images)] };
  assert.equal(await failureOf(root.llm.stream(options)), "stop");
  server.files.clear();
  assert.equal(await failureOf(root.llm.stream(options)), "stop");
  // The ids follow on from file_1 to file_3 without a gap, so no picture was uploaded twice while
  // the losses came to light one by one.
  assert.deepEqual([...server.files.keys()], ["file_4", "file_5", "file_6"]);

  // This refusal names no file, so all three are replaced, although the server still had them. The
  // second refusal then ends the call: a third attempt would have met the standing answer and
  // stopped normally.
  const neverThere = { status: 400, message: "a file has expired" };
  server.answers.push(neverThere, neverThere);
  assert.equal(await failureOf(root.llm.stream(options)), "INVALID_REQUEST");
  assert.deepEqual([...server.files.keys()], ["file_7", "file_8", "file_9"]);
});

test("the model is told where it can read an uploaded file", async (t) => {
  const { root, server } = await withImages(t, []);
  const attachment = await root.attachments.saveFileStream({ data: [Buffer.from("Buy milk")], name: "list.txt" });
  // Same stored bytes, but a name that climbs out of its directory. No path may be told for it,
  // while the message as a whole still goes out.
  const malformed = { ...attachment, name: "../list.txt" };
  const message = shows({ type: "file", attachment }, { type: "file", attachment: malformed });
  assert.equal(await failureOf(root.llm.stream({ ...route, messages: [message] })), "stop");
  const [told, untold] = server.requests[0]?.messages[0]?.content.map(({ text }) => text as string) ?? [];
  // The path stands in the text as a quoted JSON string. The pattern takes the quotes along so
  // that JSON.parse can undo the escapes, such as doubled backslashes on Windows.
  const path = /saved at (".*?")\./.exec(told ?? "")?.[1] ?? "";
  assert.equal(await readFile(JSON.parse(path) as string, "utf8"), "Buy milk");
  assert.match(untold ?? "", /cannot access a readable path/);
});

test("images can travel within the request", async (t) => {
  const { root, server, images } = await withImages(t, ["red"], { imageRepresentation: "base64" });
  assert.equal(await failureOf(root.llm.stream({ ...route, messages: [shows(...images)] })), "stop");
  const source = server.requests[0]?.messages[0]?.content[1]?.source as { data: string } | undefined;
  // Decoding the bytes again proves that the request holds a whole picture of the right size,
  // whatever format it was encoded in.
  const sent = await sharp(Buffer.from(source?.data ?? "", "base64")).metadata();
  assert.deepEqual([sent.width, sent.height], [40, 30]);
  assert.equal(server.files.size, 0);
});

test("too many images: the failure says how many must go, and the others still do", async (t) => {
  // Three images against a limit of two leave one too many, and with steps of one the failure asks
  // for exactly one.
  const limits = { maxImagesPerRequest: 2, imageOffloadCountQuantum: 1 };
  const { root, server, images } = await withImages(t, ["red", "green", "blue"], limits);
  const { reason } = await finishOf(root.llm.stream({ ...route, messages: [shows(...images)] }));
  assert.ok(reason.kind === "error");
  assert.deepEqual([reason.failure.code, reason.failure.offloadImages], ["IMAGE_OFFLOAD_REQUIRED", 1]);

  // The caller does the offloading: the first image is marked, and the request is sent anew. It is
  // the first one the server sees, hence requests[0] below, and red.png is now only mentioned in
  // words while the other two are uploaded.
  const kept = images.map((image, place): ImageBlock => (place === 0 ? { ...image, offloaded: true } : image));
  assert.equal(await failureOf(root.llm.stream({ ...route, messages: [shows(...kept)] })), "stop");
  assert.match(JSON.stringify(server.requests[0]?.body), /image omitted to fit request image limits; \\"red.png\\"/);
  assert.equal(server.files.size, 2);
});

test("a refused image is named", async (t) => {
  const { root, server, images } = await withImages(t, ["red", "green"]);
  // The provider only knows its own file id. Red was uploaded as file_1 and green as file_2, so
  // the adapter has to lead the id back to the name and the place, both counted from 1. Unlike a
  // lost file, a picture that can't be processed isn't uploaded again.
  server.answers.push({ status: 400, message: "Could not process image file_2" });
  const { reason } = await finishOf(root.llm.stream({ ...route, messages: [shows(...images)] }));
  assert.ok(reason.kind === "error");
  assert.match(
    reason.failure.message,
    /^Quorvane rejected normalized image "green.png" at message 1, image 2 \(image\/\w+, 8-bit sRGB, 40x30\): Could not/,
  );
});

test("images that can't be sent are refused before anything is", async (t) => {
  const { root, server, adapter, connection, images } = await withImages(t, ["red"]);
  const answer = createMessage({ role: "assistant", content: images, source: { kind: "model", ...route } });
  const inAnswer = root.llm.stream({ ...route, messages: [answer] });
  assert.equal(await failureOf(inAnswer), "UNSUPPORTED_CONTENT");
  // Straight to the adapter, with a model that isn't in the configured list. The refusal comes out
  // of the first next().
  const blind = adapter.generate({ ...route, model: "blind", messages: [shows(...images)] }, connection);
  await assert.rejects(blind.next(), { code: "UNSUPPORTED_CONTENT", message: /requires a vision model/ });
  const [{ attachment }] = images as [ImageBlock];
  // Everything but the id stays valid, so the lookup in the store is the one thing that can fail.
  const lost: ImageBlock = { type: "image", attachment: { ...attachment, attachmentId: `sha256:${"0".repeat(64)}` } };
  assert.equal(await failureOf(root.llm.stream({ ...route, messages: [shows(lost)] })), "ATTACHMENT_NOT_FOUND");
  // Uploads would be among the other requests, so this shows that the checks come before any
  // traffic at all.
  assert.deepEqual([...server.requests, ...server.otherRequests], []);
});
