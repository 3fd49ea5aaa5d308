/*
 * Hands a person's message to a chosen target and then records the request and the assistant's
 * answer in the chat. The chat counts as busy from before the first await until the end, so no
 * other turn or removal that checks `assertIdle` gets in between. The chat is written to only
 * after the target has accepted. The two helpers below only reshape data: one names images for the
 * work, the other says what a plan was made from.
 */
import type { AssistantPort, ChatImage, FanoutPlan, UploadedFile } from "@plenvaro/api";
import type { ComposeMessage } from "../attachments/compose-message.ts";
import type { WorkMedia } from "../ports.ts";
import type { Assistant } from "../positions.ts";
import type { Topics } from "../topics/topics.ts";
import type { Chats } from "./chats.ts";
import type { Message } from "./records.ts";

const IMAGE_EXTENSIONS = new Map([
  ["image/jpeg", "jpg"],
  ["image/gif", "gif"],
  ["image/webp", "webp"],
]);

interface HandOffDeps {
  chats: Chats;
  topics: Topics;
  assistant: Assistant;
  compose: ComposeMessage;
}

/** The chat shows the request and where it went, and later gets the reports on it. */
export function createHandOff({ chats, topics, assistant, compose }: HandOffDeps): AssistantPort["handOff"] {
  return async (actor, session_id, target, said) => {
    // No await stands between this check and the next line, so a second request can't pass it as
    // well.
    chats.assertIdle(chats.own(actor, session_id).id);
    chats.inflight.add(session_id);
    try {
      const message = await compose(said);
      const result = await assistant.direct(actor, target, message.text, openMediaOf(said.files, said.images));
      // A refusal goes back to the caller as it is, and the chat shows nothing of it.
      if ("reason" in result) return result;
      const { dispatch } = result;
      chats.store.transaction(() => {
        // Comes before the posts because `post` files a message under the topic that is open at
        // that moment. Within the transaction, a failure leaves neither the request nor the answer
        // behind.
        topics.splitFor(session_id, message.text);
        chats.post(session_id, message);
        chats.say(session_id, { text: `交给${dispatch.position_name}了：${dispatch.title}`, dispatches: [dispatch] });
      });
      return result;
    } finally {
      // Runs after a refusal or an error too; otherwise the chat would stay busy for as long as
      // the process lives.
      chats.inflight.delete(session_id);
    }
  };
}

export function openMediaOf(files: UploadedFile[] = [], images: ChatImage[] = []): WorkMedia {
  // Images get a name from their place and type: a second image of type `image/JPEG` becomes
  // `图片-2.jpg`. A type missing from the map, PNG included, gets `png`.
  const named = images.map((image, index) => ({
    ...image,
    name: `图片-${index + 1}.${IMAGE_EXTENSIONS.get(image.mime.toLowerCase()) ?? "png"}`,
  }));
  return { ...(files.length > 0 && { files }), ...(named.length > 0 && { images: named }) };
}

/** Where a plan that is made from this message comes from. */
export function sourceOf({ text, attachments = [] }: Pick<Message, "text" | "attachments">): FanoutPlan["source"] {
  // The first file with readable text takes precedence over the message: with `周会.docx` the plan
  // is named after it and its kind is `meeting`, whatever the message says.
  const file = attachments.find((attachment) => attachment.text);
  const speaksOfMeeting = (words: string): boolean => /会议|纪要|周会|例会/.test(words);
  if (file) return { name: file.name, kind: speaksOfMeeting(file.name) ? "meeting" : "document" };
  return { name: "对话里的一段话", kind: speaksOfMeeting(text) ? "meeting" : "human" };
}
