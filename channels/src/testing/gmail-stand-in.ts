/*
 * Keeps a mail account in memory and answers the connector's Gmail actions from it. A call enters
 * through `run`, which logs it, lets `before` make it fail, checks the input's names against the
 * `actions` table and then hands it to one private method. These read and change `mails` and
 * `labels`, while `deliver` stores incoming and sent mail alike. Sender, subject and snippet are
 * parsed from a mail's `source` at the time of asking, so a changed source shows at once.
 */
import assert from "node:assert/strict";
import { normalizeMailAddress } from "@plenvaro/contracts/mail";
import { GMAIL_ACTIONS, type GmailAction, type GmailRun } from "../gmail/actions.ts";
import { SYSTEM_LABELS } from "../gmail/labels.ts";
import { gmailSearch } from "../gmail/search.ts";
import { parseHeadersBlock, splitEntity } from "../notifications/mime.ts";

/**
 * `labels` holds label ids, not names, and `received_ms` decides the order of listings.
 */
export interface StandInMail {
  id: string;
  thread_id: string;
  labels: string[];
  received_ms: number;
  source: string;
}

/**
 * The inputs of all actions in one type. Which members an action takes is decided by the names
 * beside it in `actions`.
 */
interface Input {
  query?: string;
  detail?: string;
  maxResults?: number;
  pageToken?: string;
  includeSpamTrash?: boolean;
  messageId?: string;
  format?: string;
  messageIds?: string[];
  addLabelIds?: string[];
  removeLabelIds?: string[];
  name?: string;
  raw?: string;
  threadId?: string;
}

/**
 * A Gmail account behind the connector's actions. It refuses inputs, search terms and ids that it doesn't know, and
 * like Gmail it replaces the Message-ID of what it sends, and a sender that isn't set up.
 */
export class GmailStandIn {
  /**
   * The next id comes from the length, so removing an entry would let a later mail repeat an id.
   */
  readonly mails: StandInMail[] = [];
  /** From id to name. */
  readonly labels = new Map([...SYSTEM_LABELS].map((label) => [label, label]));
  /**
   * From address to state. `send` looks a sender up after normalizing it, so the keys must be in
   * normalized form. The account's own address is not in here.
   */
  readonly sendAs = new Map<string, "accepted" | "pending">();
  /**
   * Holds failed calls too, because a call is logged before anything can refuse it.
   */
  readonly calls: { action: GmailAction; input: Record<string, unknown> }[] = [];
  /** Called before each action; what it throws is the action's failure. */
  before: (action: GmailAction, input: Record<string, unknown>) => void = () => {};
  /**
   * Compared with a normalized sender in `send`, so it has to be given in normalized form.
   */
  private readonly address: string;
  private readonly now: () => number;

  constructor(address: string, now: () => number = Date.now) {
    this.address = address;
    this.now = now;
  }

  /**
   * Ids count up in hex: the first mail gets "1000" and thread "t1000", the eleventh "100a".
   * `given` is spread last and overrides any default. The returned object is the stored one, so
   * changing it changes the mailbox.
   */
  deliver(source: string, given: Partial<StandInMail> = {}): StandInMail {
    const id = (0x1000 + this.mails.length).toString(16);
    const mail = { id, thread_id: `t${id}`, labels: ["INBOX", "UNREAD"], received_ms: this.now(), source, ...given };
    this.mails.push(mail);
    return mail;
  }

  readonly run: GmailRun = async (action, input) => {
    // Nothing is logged or changed until the caller's synchronous code has run on.
    await Promise.resolve();
    this.calls.push({ action, input });
    this.before(action, input);
    const [members, act] = this.actions[action];
    // A name counts even when its value is undefined.
    for (const name of Object.keys(input)) assert.ok(members.includes(name), `${action} takes no "${name}"`);
    return act(input);
  };

  private readonly actions: Record<GmailAction, [string[], (input: Input) => unknown]> = {
    [GMAIL_ACTIONS.list]: [
      ["query", "detail", "maxResults", "pageToken", "includeSpamTrash"],
      (input) => this.list(input),
    ],
    [GMAIL_ACTIONS.fetch]: [["messageId", "format"], (input) => this.fetch(input)],
    [GMAIL_ACTIONS.modify]: [["messageIds", "addLabelIds", "removeLabelIds"], (input) => this.modify(input)],
    [GMAIL_ACTIONS.listLabels]: [[], () => ({ labels: [...this.labels].map(([id, name]) => ({ id, name })) })],
    [GMAIL_ACTIONS.createLabel]: [["name"], (input) => this.createLabel(input)],
    [GMAIL_ACTIONS.profile]: [[], () => ({ emailAddress: this.address })],
    [GMAIL_ACTIONS.listSendAs]: [[], () => this.listSendAs()],
    [GMAIL_ACTIONS.send]: [["raw", "threadId"], (input) => this.send(input)],
  };

  /**
   * `maxResults` has to be given, since its default of 0 fails the check. Mails with equal times
   * stay in the order they were stored.
   */
  private list({ query = "", detail, maxResults = 0, pageToken = "0", includeSpamTrash }: Input): unknown {
    assert.ok((detail === "summary" || detail === "ids") && maxResults >= 1 && maxResults <= 500, "invalid listing");
    const matches = gmailSearch(query, { now_ms: this.now(), labelNamed: (name) => this.labelNamed(name) });
    const found = this.mails
      .filter(({ labels }) => includeSpamTrash || !(labels.includes("SPAM") || labels.includes("TRASH")))
      .filter((mail) => matches({ ...mail, message_id: headerOf(mail, "message-id") }))
      .toSorted((a, b) => b.received_ms - a.received_ms);
    // The token is an offset into the sorted matches. With 5 matches and pages of 2, the tokens
    // are "2", "4" and then null. Mail that arrives between two pages shifts what the next one
    // shows.
    const end = Number(pageToken) + maxResults;
    return {
      messages: found.slice(Number(pageToken), end).map(detail === "ids" ? idsOf : summaryOf),
      nextPageToken: end < found.length ? String(end) : null,
    };
  }

  private fetch({ messageId, format }: Input): unknown {
    const mail = this.mail(messageId);
    if (format === "raw") return { ...summaryOf(mail), raw: Buffer.from(mail.source).toString("base64url") };
    assert.equal(format, "metadata");
    // `headerOf` wants the name in lower case, but the answer keeps this spelling. A missing
    // header gives an empty value.
    const headers = ["From", "Message-Id"].map((name) => ({ name, value: headerOf(mail, name.toLowerCase()) }));
    return { ...summaryOf(mail), payload: { headers } };
  }

  private modify({ messageIds = [], addLabelIds = [], removeLabelIds = [] }: Input): unknown {
    // Labels are checked here and ids by the `map` below, both before the first change, so a
    // refused call leaves the mails as they were.
    for (const id of [...addLabelIds, ...removeLabelIds]) assert.ok(this.labels.has(id), `invalid label: ${id}`);
    for (const mail of messageIds.map((id) => this.mail(id))) {
      // Removing comes after adding, so a label in both lists ends up removed.
      mail.labels = [...new Set([...mail.labels, ...addLabelIds])].filter((id) => !removeLabelIds.includes(id));
    }
    return {};
  }

  private createLabel({ name = "" }: Input): unknown {
    assert.ok(name && !this.labelNamed(name), "label name exists or conflicts");
    // `run` has already logged this call, so the first call ever made would give "Label_1", and a
    // later call gets a higher number.
    const id = `Label_${this.calls.length}`;
    this.labels.set(id, name);
    return { id };
  }

  /**
   * The account's own address comes first and has no verification status.
   */
  private listSendAs(): unknown {
    const aliases = [...this.sendAs].map(([sendAsEmail, verificationStatus]) => ({ sendAsEmail, verificationStatus }));
    return { sendAs: [{ sendAsEmail: this.address }, ...aliases] };
  }

  private send({ raw = "", threadId }: Input): unknown {
    assert.ok(!threadId || this.mails.some(({ thread_id }) => thread_id === threadId), "no such thread");
    const given = Buffer.from(raw, "base64url").toString();
    assert.match(splitEntity(given).head, /^(?:To|Cc|Bcc): /m, "recipient address required");
    const sender = normalizeMailAddress(headerOf({ source: given }, "from"));
    const isAllowed = sender === this.address || this.sendAs.get(sender) === "accepted";
    // Only the first match of each pattern is replaced, and "." stops before a CR, so line ends
    // stay intact. A pending or unknown alias is swapped for the account's address rather than
    // refused.
    const source = given
      .replace(/^Message-ID:.*$/im, `Message-ID: <sent${this.mails.length}@mail.gmail.com>`)
      .replace(/^From:.*$/m, (line) => (isAllowed ? line : `From: ${this.address}`));
    // Without a thread id the spread adds nothing, and `deliver` gives the mail a thread of its
    // own.
    return idsOf(this.deliver(source, { labels: ["SENT"], ...(threadId && { thread_id: threadId }) }));
  }

  private mail(id: string | undefined): StandInMail {
    return this.mails.find((mail) => mail.id === id) ?? assert.fail(`no such message: ${id}`);
  }

  /**
   * Answers the label's id, ignoring case, system labels included.
   */
  private labelNamed(name: string): string | undefined {
    return [...this.labels].find(([, known]) => known.toLowerCase() === name.toLowerCase())?.[0];
  }
}

/**
 * Takes the first of repeated headers, and gives "" when there is none.
 */
function headerOf({ source }: Pick<StandInMail, "source">, name: string): string {
  return parseHeadersBlock(splitEntity(source).head)[name]?.[0] ?? "";
}

function idsOf({ id, thread_id }: StandInMail): object {
  return { messageId: id, threadId: thread_id };
}

function summaryOf(mail: StandInMail): object {
  return {
    ...idsOf(mail),
    labelIds: [...mail.labels],
    internalDate: String(mail.received_ms),
    sender: headerOf(mail, "from"),
    subject: headerOf(mail, "subject"),
    snippet: splitEntity(mail.source).body.slice(0, 100),
  };
}
