/*
 * Answers Gmail's REST paths by running the matching action on a `GmailStandIn` mailbox and
 * reshaping the result. A middleware checks the bearer token and its scope first, and the handlers
 * then find the mailbox through that same token. Sending also reads and changes state on the
 * shared `GoogleStandIn`: `sends` counts attempts, and `nextSend` says how one of them goes wrong.
 * Assertion and channel errors thrown on the way come out as Gmail's error JSON, and other errors
 * are passed on.
 */
import { AssertionError } from "node:assert";
import { ChannelError } from "@plenvaro/channels/delivery";
import type { GmailStandIn } from "@plenvaro/channels/testing";
import { recordOf, recordsOf, textOf, textsOf } from "@plenvaro/contracts/lenient";
import { type Context, Hono } from "hono";
import { RESPONSE_ALREADY_SENT } from "@hono/node-server/utils/response";
import type { GoogleStandIn } from "./google.ts";

const MODIFY_SCOPE = "https://www.googleapis.com/auth/gmail.modify";

/** Gmail's own interface, over the account that knows its rules. */
export function gmailApi(google: GoogleStandIn): Hono {
  const app = new Hono();
  app.onError((error, context) => {
    // Of what Gmail doesn't know, and of a search that it can't read.
    if (!(error instanceof AssertionError || error instanceof ChannelError)) throw error;
    // The status hangs on how the message begins: "no such message" gives 404, and the rest, such
    // as a malformed upload, gives 400.
    return refuse(context, error.message.startsWith("no such message") ? 404 : 400, error.message);
  });
  // Has to be registered before the routes, because Hono runs handlers in the order they were
  // added.
  app.use(async (context, next) => {
    const grant = google.grantOf(context.req.header("authorization"));
    if (!grant) return refuse(context, 401, "Invalid Credentials", "authError");
    // A token can be good and still lack this scope, for instance when `google.ticked` left it
    // out. That is a 403, while an unknown or expired token is a 401.
    if (!grant.scope.includes(MODIFY_SCOPE)) {
      return refuse(context, 403, "Request had insufficient authentication scopes.", "insufficientPermissions");
    }
    await next();
  });
  const mailboxOf = (context: Context): GmailStandIn =>
    google.mailbox(google.grantOf(context.req.header("authorization"))?.account);

  const me = "/gmail/v1/users/me";
  app.get(`${me}/profile`, async (context) =>
    context.json(recordOf(await mailboxOf(context).run("gmail.get_profile", {}))),
  );
  app.get(`${me}/messages`, async (context) => {
    const { q, maxResults, pageToken, includeSpamTrash } = context.req.query();
    const found = recordOf(
      await mailboxOf(context).run("gmail.list_messages", {
        detail: "ids",
        maxResults: Number(maxResults),
        ...(q && { query: q }),
        ...(pageToken && { pageToken }),
        ...(includeSpamTrash === "true" && { includeSpamTrash: true }),
      }),
    );
    const messages = recordsOf(found.messages).map((mail) => ({ id: mail.messageId, threadId: mail.threadId }));
    // An empty page has no list at all.
    return context.json({
      ...(messages.length > 0 && { messages }),
      ...(textOf(found.nextPageToken) && { nextPageToken: found.nextPageToken }),
      resultSizeEstimate: messages.length,
    });
  });
  app.get(`${me}/messages/:id`, async (context) => {
    const mailbox = mailboxOf(context);
    const messageId = context.req.param("id");
    const format = context.req.query("format");
    const mail = recordOf(await mailbox.run("gmail.get_message", { messageId, format }));
    // The headers are read from the mail's source, which is looked up in the mailbox itself by the
    // same id.
    const { source } = mailbox.mails.find(({ id }) => id === messageId) ?? { source: "" };
    const { threadId, labelIds, internalDate, snippet, raw } = mail;
    const facts = { id: messageId, threadId, labelIds, internalDate, snippet };
    // With `raw` in the action's answer the mail goes out as that alone; without it, as parsed
    // headers under `payload`.
    return context.json({ ...facts, ...(raw === undefined ? { payload: { headers: headersOf(source) } } : { raw }) });
  });
  app.post(`${me}/messages/batchModify`, async (context) => {
    // Whatever the body holds besides `ids` goes on to the action under the names it came with.
    const { ids, ...labels } = recordOf(await context.req.json());
    await mailboxOf(context).run("gmail.modify_messages", { messageIds: textsOf(ids), ...labels });
    return context.body(null, 204);
  });
  app.get(`${me}/labels`, async (context) =>
    context.json(recordOf(await mailboxOf(context).run("gmail.list_labels", {}))),
  );
  app.post(`${me}/labels`, async (context) => {
    const { name } = recordOf(await context.req.json());
    const { id } = recordOf(await mailboxOf(context).run("gmail.create_label", { name }));
    return context.json({ id, name });
  });
  app.get(`${me}/settings/sendAs`, async (context) =>
    context.json(recordOf(await mailboxOf(context).run("gmail.list_send_as", {}))),
  );
  app.post(`/upload${me}/messages/send`, async (context) => {
    // Counted before the upload is read, so a malformed or refused one counts as well.
    google.sends += 1;
    const { facts, message } = await relatedPartsOf(context);
    // Taken and cleared before it is acted on, so it meets one send. A malformed upload has thrown
    // by now and leaves it for the next.
    const next = google.nextSend;
    google.nextSend = undefined;
    // A status refuses here, before the mail reaches the mailbox. The other two kinds act after it
    // was sent, so the caller is left unsure about a mail that did go out.
    if (typeof next === "number") return refuse(context, next, "Backend Error", "backendError");
    const threadId = textOf(facts.threadId);
    const input = { raw: message.toString("base64url"), ...(threadId && { threadId }) };
    const sent = recordOf(await mailboxOf(context).run("gmail.send_message", input));
    if (typeof next === "function") await next();
    if (next === "hang up") {
      const { incoming } = context.env as { incoming: { socket: { destroy(): void } } };
      incoming.socket.destroy();
      return RESPONSE_ALREADY_SENT;
    }
    return context.json({ id: sent.messageId, threadId: sent.threadId, labelIds: ["SENT"] });
  });
  return app;
}

function refuse(context: Context, status: number, message: string, reason = "invalidArgument"): Response {
  const error = { code: status, message, errors: [{ message, domain: "global", reason }] };
  // The cast only satisfies Hono's type for statuses; the real number, such as 404, is what gets
  // sent.
  return context.json({ error }, status as 400);
}

function headersOf(source: string): { name: string; value: string }[] {
  const [head = ""] = source.split(/\r?\n\r?\n/, 1);
  // Joins folded headers first: "Subject: a", continued on a line " b", becomes "Subject: a b".
  // Split before that, the continuation would pass for a header of its own.
  const lines = head.replaceAll(/\r?\n[ \t]+/g, " ").split(/\r?\n/);
  return lines.map((line) => {
    // Only the first colon divides, so "Subject: Re: hi" gives the value "Re: hi".
    const colon = line.indexOf(":");
    return { name: line.slice(0, colon), value: line.slice(colon + 1).trim() };
  });
}

/** The two parts, in the form that an upload has to have. */
async function relatedPartsOf(context: Context): Promise<{ facts: Record<string, unknown>; message: Buffer }> {
  const type = context.req.header("content-type") ?? "";
  const boundary = /^multipart\/related; boundary=(\S+)$/.exec(type)?.[1];
  if (context.req.query("uploadType") !== "multipart" || !boundary) throw malformed(type);
  // Latin-1 maps each byte to one character and back, so the mail's bytes survive being handled as
  // a string. UTF-8 would replace invalid sequences.
  const body = Buffer.from(await context.req.arrayBuffer()).toString("latin1");
  // The added line break lets the opening delimiter match like the later ones. With boundary `b`,
  // a good body splits into an empty string, the JSON part, the mail part and `--\r\n`. A third
  // part would land in `end` and be refused.
  const [before, facts = "", message = "", end] = `\r\n${body}`.split(`\r\n--${boundary}`);
  const json = /^\r\ncontent-type: application\/json[^\r]*\r\n\r\n([^]*)$/i.exec(facts)?.[1];
  const mail = /^\r\ncontent-type: message\/rfc822\r\n\r\n([^]*)$/i.exec(message)?.[1];
  if (before !== "" || end !== "--\r\n" || json === undefined || mail === undefined) throw malformed(body);
  return { facts: recordOf(JSON.parse(json)), message: Buffer.from(mail, "latin1") };
}

/**
 * An AssertionError, so that `onError` turns it into a 400 instead of throwing it on. The text is
 * cut to 200 characters, since it may be a whole body.
 */
function malformed(what: string): AssertionError {
  return new AssertionError({ message: `not an upload: ${what.slice(0, 200)}` });
}
