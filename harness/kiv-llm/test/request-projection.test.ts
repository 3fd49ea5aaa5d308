/*
 * Pins how a request is rewritten before it goes to a model: files and images become text, old
 * images are dropped to meet limits, and tool changes in the history are folded into the tool list
 * where the model can't follow them. The first tests take the single steps one by one, and the
 * last runs projectRequest over them together. Strict assert.equal compares objects by identity,
 * so wherever it is used on arrays or messages it also proves that nothing was copied. The
 * fixtures below are shared by the tests.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { MessageId } from "@quorvane-ai/kiv-brand";
import {
  type CallOptions,
  type ContentBlock,
  createUserMessage,
  fileHandleText,
  type ImageBlock,
  offloadedImagePrefixCount,
  offloadedImageText,
  projectFilesToText,
  projectImagesForTextModel,
  rebaseAdditionOnlyHistory,
  replaceOffloadedImages,
  requestImageHandleText,
  requiredImageOffload,
  type ToolDeclaration,
  toolDeclarations,
} from "../src/index.ts";
import { projectRequest } from "../src/request-projection.ts";

/**
 * Longer than what a file's text shows: the expected handle below holds only the first eight
 * digits after the colon, 01234567.
 */
const attachmentId = "sha256:0123456789abcdef";
/**
 * The quotes in the name make the test prove that the handle escapes them, so a name can't end its
 * own quoted part early.
 */
const file = { attachmentId, name: 'a "b".txt', bytes: 12 };
const noPath = (): undefined => undefined;
const image = { attachmentId, mediaType: "image/png", width: 40, height: 30, bytes: 600, name: "shot.png" };
const imageBlock: ImageBlock = { type: "image", attachment: image };
const text: ContentBlock = { type: "text", text: "look" };

function userMessage(...content: ContentBlock[]): ReturnType<typeof createUserMessage> {
  return createUserMessage({ content, source: { kind: "user" } });
}

test("files and images give way to text, and messages without them stay the very same", () => {
  const plain = userMessage(text);
  const withFile = userMessage(text, { type: "file", attachment: file }, text);
  const unchanged = [plain, userMessage(imageBlock)];
  // There is an image in this list but no file, so the very same array has to come back, not just
  // an equal one.
  assert.equal(
    projectFilesToText(unchanged, () => "/x"),
    unchanged,
  );
  // One message with a file makes a new array, yet the message beside it is still passed on by
  // identity. In the changed message, the file's text takes the place of the file, between the two
  // text blocks.
  const [first, second] = projectFilesToText([plain, withFile], () => "/copy/a");
  assert.equal(first, plain);
  assert.deepEqual(second, {
    ...withFile,
    content: [text, { type: "text", text: fileHandleText(file, "/copy/a") }, text],
  });
  assert.match(
    fileHandleText(file, "/copy/a"),
    /^\[File "a \\"b\\"\.txt" \(12 bytes, sha256:01234567\): verbatim .+ at "\/copy\/a"\./,
  );
  assert.match(fileHandleText(file), /cannot access a readable path/);

  const [message] = projectImagesForTextModel([userMessage(imageBlock)]);
  assert.match(JSON.stringify(message?.content), /"type":"text","text":"\[image .+ accepts text only/);
  // Only the block marked as offloaded is replaced. The one without the mark comes back as the
  // same object, although both show the same attachment.
  const [kept, replaced] = replaceOffloadedImages([imageBlock, { ...imageBlock, offloaded: true }], (block) =>
    offloadedImageText(block.attachment),
  );
  assert.equal(kept, imageBlock);
  assert.match(
    JSON.stringify(replaced),
    /image omitted to fit request image limits; .+ No local normalized image path/,
  );
});

test("an image's text tells the preview and where its copy can be read", () => {
  const preview = requestImageHandleText(image, { width: 20, height: 15 });
  assert.match(preview, /^Image "shot\.png" .+; request preview 20x15px\. It may be resized/);
  const copy =
    'Normalized copy (read-only; may be resized or re-encoded): "/i/1" (40x30px, image/png). Source dimensions, format, and byte size may differ. Copy to a writable path ending in .png before editing.';
  const access = { readonlyPath: "/i/1" };
  // The image itself serves as the preview here, so its own size, 40x30, is what the text must
  // give.
  assert.ok(requestImageHandleText(image, image, access).endsWith(`request preview 40x30px. ${copy}`));
  assert.ok(offloadedImageText(image, access).endsWith(`. ${copy}]`));
});

test("images leave from the oldest on, in steps", () => {
  const twelve = Array.from({ length: 12 }, () => 1);
  // Lengths run from the oldest image to the newest, and the result is how many to drop from the
  // front. Three of 60 under 100 bytes: dropping one leaves 120, dropping two leaves 60, so 2; a
  // byte step of 60 takes the third as well. In the last case the count limit alone would ask for
  // 1, but 210 bytes would remain, so the byte limit makes it 2. A single image over the limit
  // goes too, which leaves none.
  const cases: [lengths: number[], budget: Parameters<typeof offloadedImagePrefixCount>[1], count: number][] = [
    [twelve, {}, 0],
    [twelve, { maxImages: 12, maxBytes: 12 }, 0],
    [twelve, { maxImages: 10 }, 2],
    [twelve, { maxImages: 10, countQuantum: 4 }, 4],
    [[60, 60, 60], { maxBytes: 100 }, 2],
    [[60, 60, 60], { maxBytes: 100, byteQuantum: 60 }, 3],
    [[200], { maxBytes: 100 }, 1],
    [[10, 200, 10], { maxImages: 2, maxBytes: 100 }, 2],
  ];
  for (const [lengths, budget, count] of cases) assert.equal(offloadedImagePrefixCount(lengths, budget), count);

  const messages = [userMessage({ ...imageBlock, offloaded: true }, imageBlock), userMessage(text, imageBlock)];
  const bytes = (): number => 100;
  // The image already offloaded must not count: the other two make 200 raw bytes, which just fits,
  // while three would make 300. In base64, 100 bytes become 136 characters, so two make 272 and
  // one has to go.
  assert.equal(requiredImageOffload(messages, { maxBytes: 200, representation: "raw" }, bytes), 0);
  assert.equal(requiredImageOffload(messages, { maxBytes: 200, representation: "base64" }, bytes), 1);
});

function tool(name: string, deferLoading?: true): ToolDeclaration {
  // The key is left out rather than set to undefined, because strict deepEqual tells the two
  // apart.
  return { name, description: name, parameters: {}, ...(deferLoading && { deferLoading }) };
}

test("a model that learns only of new tools gets a history without removals", () => {
  const [a, b, c] = [tool("a"), tool("b"), tool("c", true)];
  const [first, second] = [MessageId("m1"), MessageId("m2")];
  const removal = { messageId: first, additions: [] };
  const addition = { messageId: second, additions: [c] };
  const messages = new Map<MessageId, ContentBlock[]>([
    [first, [{ type: "tool-removal", toolName: "b" }]],
    [second, [{ type: "tool-addition", toolName: "c" }]],
  ]);
  // The removal in the first message takes b out of the starting tools, and the update that held
  // nothing else disappears. The later addition of c stays where it was.
  assert.deepEqual(rebaseAdditionOnlyHistory({ tools: [a, b], updates: [removal, addition] }, messages), {
    tools: [a],
    updates: [addition],
  });
  const additionsOnly = { tools: [a], updates: [addition] };
  // Without a removal there is nothing to rebase, so the same object returns.
  assert.equal(rebaseAdditionOnlyHistory(additionsOnly, messages), additionsOnly);
  // With no starting tools, the added tool moves to the front and loses its deferLoading mark, and
  // no update is left.
  assert.deepEqual(rebaseAdditionOnlyHistory({ tools: [], updates: [addition] }, messages), {
    tools: [tool("c")],
    updates: [],
  });
  const redeclared = { tools: [a], updates: [{ messageId: first, additions: [{ ...a, description: "new" }, b] }] };
  // The first declaration of a name wins, so the new description of a is ignored. A tool that
  // comes only with an update is marked as deferred.
  assert.deepEqual([...toolDeclarations(redeclared).values()], [a, tool("b", true)]);
});

test("a request fits what the model can take", () => {
  // Frozen, like the options below, so that a projection that wrote to its input would throw
  // instead of passing unnoticed.
  const developer = (id: string, ...content: ContentBlock[]): CallOptions["messages"][number] =>
    Object.freeze({ id: MessageId(id), role: "developer", content, source: { kind: "tools" } });
  const options: CallOptions = Object.freeze({
    provider: "p",
    model: "m",
    tools: [tool("a"), tool("b"), tool("c", true), tool("unannounced", true)],
    messages: [
      userMessage(imageBlock),
      developer("d1", { type: "tool-removal", toolName: "b" }),
      developer("d2", text, { type: "tool-addition", toolName: "c" }),
    ],
  });
  const info = { provider: "p", id: "m", name: "m" };
  // A model that takes tool updates in its history, and has no stated limit on input kinds, gets
  // the caller's own object.
  assert.equal(projectRequest(options, { ...info, toolUpdate: "in-history" }, noPath), options);

  const additionOnly = projectRequest(options, { ...info, toolUpdate: "addition-only" }, noPath);
  // Here b is gone because of its removal, and "unannounced" because no message adds it, while c
  // keeps its mark. The message that held only the removal goes with it.
  assert.deepEqual(additionOnly.tools, [tool("a"), tool("c", true)]);
  assert.deepEqual(additionOnly.messages, [options.messages[0], options.messages[2]]);

  const leadingOnly = projectRequest(options, { ...info, inputModalities: ["text"] }, noPath);
  // Without toolUpdate, the list must say by itself what is available at the end of the history: c
  // becomes an ordinary tool, and its message keeps only the text.
  assert.deepEqual(leadingOnly.tools, [tool("a"), tool("c")]);
  assert.deepEqual(leadingOnly.messages.at(-1), developer("d2", text));
  assert.equal(leadingOnly.messages[0]?.content[0]?.type, "text");
  assert.ok(Object.isFrozen(leadingOnly) && Object.isFrozen(leadingOnly.messages));

  const deferred = projectRequest({ ...options, messages: [] }, info, noPath);
  // An empty history neither removes b nor announces the deferred tools, so just the two plain
  // ones remain.
  assert.deepEqual(deferred.tools, [tool("a"), tool("b")]);
});
