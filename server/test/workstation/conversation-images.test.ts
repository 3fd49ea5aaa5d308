/*
 * Sends uploads over real HTTP to the conversation image routes, with a stub store behind them
 * that notes the size and role of each image it is handed. formWith makes a form, and declared or
 * inChunks turns it into a request with or without a stated length. `send` gives back the message
 * or the status, and `stored` then tells whether anything got past the checks.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { Agent, request as httpRequest, type IncomingMessage } from "node:http";
import { json } from "node:stream/consumers";
import { test } from "node:test";
import { CHAT_IMAGE_MAX_BYTES, conversationImageRoutes } from "@plenvaro/api/routes/work/conversation-images";
import { defineFeature } from "../../src/assembly/feature.ts";
import { attachments } from "../../src/attachments/feature.ts";
import { startTestServer, type Scope } from "../../src/testing/index.ts";
import { createMatterImages, type ChatAttachments } from "../../src/work/matter-images.ts";

const PATH = "/v1/matters/mine/attachments";
const TOO_LARGE = "图片太大了（单张最多 20 MB）";

interface Upload {
  body: string | Uint8Array;
  headers?: Record<string, string>;
}

/**
 * Each call has a list and a server of its own, so `stored` holds just the uploads of one test, in
 * order.
 */
async function startWithStore(scope: Scope) {
  const stored: { size: number; role?: string }[] = [];
  const store: ChatAttachments = {
    async put(_matter_id, { byteLength: size }, role) {
      stored.push({ size, role });
      return { image: { id: "att_1", kind: "image", mime: "image/png", size } };
    },
    urlOf: (_matter_id, id) => `/images/${id}`,
    decline: () => undefined,
  };
  const images = createMatterImages({ maySee: () => true, chatAttachments: () => store, editMask: () => true });
  const feature = defineFeature({ name: "test-images", routes: () => conversationImageRoutes(async () => images) });
  // The server's own attachments feature is left out, and the test's routes with the stub store
  // take its place.
  const { owner, url } = await startTestServer(scope, { features: [feature], without: [attachments] });
  // Each on a connection of its own: the server ends one whose body it has refused.
  const send = async ({ body, headers }: Upload) => {
    const request = httpRequest(url + PATH, {
      method: "POST",
      agent: new Agent({ keepAlive: true }),
      headers: { ...owner.headers, ...headers },
    });
    request.end(body);
    // `once` rejects if the request fails before a response comes, so such an error still fails
    // the test. That is why errors are silenced only after this line.
    const [response] = (await once(request, "response")) as [IncomingMessage];
    // What is left of a refused body can't be written.
    request.on("error", () => undefined);
    const { error } = (await json(response)) as { error?: { message: string } };
    // The agent would keep the connection open, so it is closed by hand.
    request.destroy();
    // A refusal gives its message and a success its status number, so one comparison tells them
    // apart.
    return error?.message ?? response.statusCode;
  };
  return { stored, send };
}

function formWith(size: number, fields: Record<string, string> = {}): FormData {
  const form = new FormData();
  form.set("file", new File([new Uint8Array(size)], "photo.png"));
  for (const [name, value] of Object.entries(fields)) form.set(name, value);
  return form;
}

async function declared(form: FormData): Promise<Upload> {
  // Response encodes the form and supplies the content-type with the boundary used in this very
  // body, so the two have to stay together. Node adds the content-length, because `end` is given
  // the whole body at once.
  const encoded = new Response(form);
  return { headers: Object.fromEntries(encoded.headers), body: await encoded.bytes() };
}

async function inChunks(form: FormData): Promise<Upload> {
  const { body, headers } = await declared(form);
  // With this header Node sends no content-length, so the server can't know the size before it
  // reads the body.
  return { body, headers: { ...headers, "transfer-encoding": "chunked" } };
}

test("an image that is too large, or no upload at all, is refused and nothing is stored", async (t) => {
  const { stored, send } = await startWithStore(t);
  assert.equal(await send(await inChunks(formWith(21 * 1024 * 1024))), TOO_LARGE);
  assert.equal(await send(await declared(formWith(21 * 1024 * 1024))), TOO_LARGE);
  // One byte over, to pin the edge that the next test meets from the other side.
  assert.equal(await send(await declared(formWith(CHAT_IMAGE_MAX_BYTES + 1))), TOO_LARGE);
  assert.equal(await send({ body: "{}" }), "上传要用 multipart/form-data，字段名 file");
  // `set` replaces the file under the same name, so the form has a field called file that is only
  // text.
  assert.equal(await send(await declared(formWith(1, { file: "only words" }))), "multipart 里没有 file");
  // The headers announce a form, but the body has no boundary in it.
  assert.equal(await send({ ...(await inChunks(formWith(1))), body: "cut off" }), "multipart 的内容读不出来");
  assert.deepEqual(stored, []);
});

test("an image of exactly the limit is stored, and only a mask gets a role", async (t) => {
  const { stored, send } = await startWithStore(t);
  // The multipart wrapping makes the body longer than the limit, so the limit has to be measured
  // on the file alone.
  assert.equal(await send(await inChunks(formWith(CHAT_IMAGE_MAX_BYTES, { role: "mask" }))), 201);
  // An unknown role is dropped rather than refused: the image is stored without one.
  assert.equal(await send(await declared(formWith(3, { role: "logo" }))), 201);
  assert.deepEqual(stored, [
    { size: CHAT_IMAGE_MAX_BYTES, role: "mask" },
    { size: 3, role: undefined },
  ]);
});
