/*
 * Defines what can be done in a Gmail mailbox. Each action pairs a strict input schema with a call
 * through the account's `request`, and most pick out the fields of the answer that they pass on.
 * Listing with summaries goes on to fetch each message and shape it, by the same two steps that
 * `get_message` takes. Sending builds its multipart body by hand. The actions are exported only
 * after each has been given the Gmail scope.
 */
import { listOf, recordOf, recordsOf, textOf } from "@plenvaro/contracts/lenient";
import { ConcurrencyLimiter } from "@quorvane-ai/kiv-util-values";
import { z } from "zod";
import { RuntimeError } from "../../runtime-error.ts";
import { type Account, defineAction, type ProviderAction } from "../provider.ts";

export const GMAIL_URL = "https://gmail.googleapis.com/gmail/v1/users/me";
/** A mail with attachments is too large for the other address. */
const UPLOAD_URL = "https://gmail.googleapis.com/upload/gmail/v1/users/me/messages/send";
/** Reads, sends, and files mail; it can't delete for good. */
export const GMAIL_SCOPE = "https://www.googleapis.com/auth/gmail.modify";

/** Gmail lists ids alone, so each summary is a request of its own. */
const SUMMARIES_AT_ONCE = 10;

const id = z.string().min(1);
/** It becomes a part of an address. */
const messageId = z.string().regex(/^[\w-]+$/);
const labelIds = z.array(id).max(100).optional();

const actions: ProviderAction[] = [
  defineAction({
    name: "list_messages",
    description: "Finds messages, the newest first.",
    input: z.strictObject({
      query: z.string().optional(),
      detail: z.enum(["summary", "ids"]).default("summary"),
      maxResults: z.int().min(1).max(500).default(100),
      pageToken: z.string().optional(),
      includeSpamTrash: z.boolean().optional(),
    }),
    writes: false,
    // `page` is the rest of the input: those fields go to Gmail under their own names, while
    // `query` becomes `q` and `detail` stays here. A field added to the schema lands in Gmail's
    // query string unless it is taken out here too.
    async run({ query, detail, ...page }, account) {
      const found = recordOf(await account.request(`${GMAIL_URL}/messages`, { query: { q: query, ...page } }));
      const listed = recordsOf(found.messages);
      // With `summary`, a page of 100 messages costs 101 requests: one for the list and one for
      // each message. With `ids` it costs one.
      const messages =
        detail === "ids"
          ? listed.map((message) => ({ messageId: message.id, threadId: message.threadId }))
          : await summariesOf(listed, account);
      // The key is absent when Gmail names no further page. That is the sign to stop, not a short
      // page, since summaries of deleted messages are dropped.
      return { messages, ...(textOf(found.nextPageToken) && { nextPageToken: found.nextPageToken }) };
    },
  }),
  defineAction({
    name: "get_message",
    description: "Gives one message: whole, or its headers.",
    input: z.strictObject({ messageId, format: z.enum(["raw", "metadata"]).default("metadata") }),
    writes: false,
    run: async (input, account) => messageOf(await fetchMessage(account, input.messageId, input.format)),
  }),
  defineAction({
    name: "modify_messages",
    description: "Adds labels to messages, or takes them off. Folders are labels too.",
    input: z.strictObject({
      messageIds: z.array(messageId).min(1).max(1000),
      addLabelIds: labelIds,
      removeLabelIds: labelIds,
    }),
    writes: true,
    async run({ messageIds: ids, ...labels }, account) {
      await account.request(`${GMAIL_URL}/messages/batchModify`, { method: "POST", json: { ids, ...labels } });
      // Gmail's answer to a batch holds nothing to pass on, so success is an empty object.
      return {};
    },
  }),
  defineAction({
    name: "list_labels",
    description: "Lists the mailbox's labels.",
    input: z.strictObject({}),
    writes: false,
    async run(_input, account) {
      const { labels } = recordOf(await account.request(`${GMAIL_URL}/labels`));
      return { labels: recordsOf(labels).map((label) => ({ id: label.id, name: label.name })) };
    },
  }),
  defineAction({
    name: "create_label",
    description: "Creates a label.",
    input: z.strictObject({ name: z.string().min(1).max(225) }),
    writes: true,
    async run({ name }, account) {
      const label = recordOf(await account.request(`${GMAIL_URL}/labels`, { method: "POST", json: { name } }));
      return { id: label.id, name: label.name };
    },
  }),
  defineAction({
    name: "get_profile",
    description: "Gives the mailbox's address.",
    input: z.strictObject({}),
    writes: false,
    run: async (_input, account) => {
      const { emailAddress } = recordOf(await account.request(`${GMAIL_URL}/profile`));
      return { emailAddress };
    },
  }),
  defineAction({
    name: "list_send_as",
    description: "Lists the addresses that the mailbox may send from.",
    input: z.strictObject({}),
    writes: false,
    async run(_input, account) {
      const { sendAs } = recordOf(await account.request(`${GMAIL_URL}/settings/sendAs`));
      const aliases = recordsOf(sendAs);
      return {
        sendAs: aliases.map(({ sendAsEmail, displayName, isPrimary, isDefault, verificationStatus }) => ({
          sendAsEmail,
          displayName,
          isPrimary,
          isDefault,
          verificationStatus,
        })),
      };
    },
  }),
  defineAction({
    name: "send_message",
    description: "Sends a whole message, given in base64url.",
    input: z.strictObject({ raw: z.base64url().min(1), threadId: z.string().min(1).optional() }),
    writes: true,
    async run({ raw, threadId }, account) {
      // The thread goes into the JSON part, and only when one is given. The mail is decoded to
      // bytes first, because its part is sent as `message/rfc822` and not as base64url.
      const sent = await account.request(UPLOAD_URL, {
        method: "POST",
        query: { uploadType: "multipart" },
        body: relatedParts({ ...(threadId && { threadId }) }, Buffer.from(raw, "base64url")),
      });
      const { id: sentId, threadId: sentThread, labelIds: labels } = recordOf(sent);
      return { messageId: sentId, threadId: sentThread, labelIds: labels };
    },
  }),
];

/**
 * Adding the scope in one place means that no action can be left without it. It also replaces any
 * `requiredScopes` that an action sets for itself.
 */
export const GMAIL_ACTIONS: readonly ProviderAction[] = actions.map((action) => ({
  ...action,
  requiredScopes: [GMAIL_SCOPE],
}));

/**
 * `Promise.all` keeps the order of the list whichever request ends first, so the newest stays on
 * top. Messages that are gone come back as undefined and are filtered out: 100 listed with 2
 * deleted give 98 summaries.
 */
async function summariesOf(listed: Record<string, unknown>[], account: Account): Promise<unknown[]> {
  // Made anew for each call, so the limit holds for one listing: two at the same time may have 20
  // requests open between them.
  const limiter = new ConcurrencyLimiter(SUMMARIES_AT_ONCE);
  const summaries = listed.map((message) => limiter.run(() => summaryOf(textOf(message.id), account)));
  return (await Promise.all(summaries)).filter((summary) => summary !== undefined);
}

async function summaryOf(listedId: string, account: Account): Promise<unknown> {
  try {
    // `payload` holds all the headers; a summary needs only the sender and subject that
    // `messageOf` has already drawn from them.
    const { payload: _, ...summary } = messageOf(await fetchMessage(account, listedId, "metadata"));
    return summary;
  } catch (error) {
    // The person has deleted it since it was listed.
    if (error instanceof RuntimeError && error.code === "not_found") return undefined;
    // Anything else, such as a rate limit, fails the whole listing, because a list that was merely
    // shorter would look complete.
    throw error;
  }
}

function fetchMessage(account: Account, wanted: string, format: "raw" | "metadata"): Promise<unknown> {
  return account.request(`${GMAIL_URL}/messages/${wanted}`, { query: { format } });
}

/**
 * Tells the two formats apart by the answer itself. A `raw` field means the whole mail, which
 * comes without a parsed payload, so sender and subject are given only when `raw` is absent.
 */
function messageOf(message: unknown): Record<string, unknown> {
  const { id: foundId, threadId, labelIds: labels, internalDate, snippet, raw, payload } = recordOf(message);
  const headers = recordsOf(recordOf(payload).headers);
  // Mail allows `From` and `FROM` alike, so the header's name is lowered before comparing, and
  // `name` has to be in lower case already. The first match wins.
  const header = (name: string): string =>
    textOf(headers.find((each) => textOf(each.name).toLowerCase() === name)?.value);
  return {
    messageId: foundId,
    threadId,
    labelIds: listOf(labels),
    internalDate,
    snippet,
    ...(raw === undefined ? { sender: header("from"), subject: header("subject"), payload: { headers } } : { raw }),
  };
}

/** Gmail's form of a message with facts about it. */
function relatedParts(facts: Record<string, string>, message: Buffer): { type: string; bytes: Buffer } {
  // Random, so that it doesn't turn up inside the mail, where it would end the part early.
  const boundary = `part-${crypto.randomUUID()}`;
  // Joined with CRLF, an empty entry after a part's headers makes the blank line that ends them.
  // The two at the end leave the text ending in two line breaks, so the mail's first byte follows
  // the blank line directly.
  const head = [
    `--${boundary}`,
    "content-type: application/json; charset=UTF-8",
    "",
    JSON.stringify(facts),
    `--${boundary}`,
    "content-type: message/rfc822",
    "",
    "",
  ];
  // The mail is joined as bytes and never turned into text, which could change bytes that aren't
  // UTF-8. The line break before the closing boundary belongs to the boundary, not to the mail.
  return {
    type: `multipart/related; boundary=${boundary}`,
    bytes: Buffer.concat([Buffer.from(head.join("\r\n")), message, Buffer.from(`\r\n--${boundary}--\r\n`)]),
  };
}
