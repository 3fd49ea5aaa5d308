import type { SendActionRequest, SendProgress } from "@plenvaro/api/routes/cards/lifecycle";
import type { MailPort } from "@plenvaro/api/routes/mail/mailboxes";
import type { HandOver, MailboxSync, RawEmail, SyncReport } from "@plenvaro/channels/email";
import type { DeskRoute, MessageRecord } from "@plenvaro/channels/messages";
import type { ApprovalItem } from "@plenvaro/contracts";
import { DAY_MS } from "@plenvaro/contracts/durations";
import type { ToolCall, ToolResult } from "@plenvaro/contracts/runs";
import type { Matter } from "@plenvaro/work";
import type { Brand } from "../assembly/brand.ts";
import type { Drafted, RevisionContext } from "../cards/revision/rewriter.ts";
import type { LearnerMailSource } from "../knowledge/imports/mail-look-back.ts";
import type { ReplyDefaults } from "../runs/run-part.ts";
import { createChannels, openRoad, type Channels } from "./channels.ts";
import type { PollReport } from "./inbound/channel-poll.ts";
import { createMailboxSync, handToSupport, intakeSupport, openDesks, syncMailboxes } from "./inbound/mail-sync.ts";
import { sweepOrphanConversations } from "./inbound/orphan-sweep.ts";
import { supportThreads } from "./inbound/support-threads.ts";
import { createLearnerMailSource } from "./learner-mail.ts";
import { openMailContext, type MailContext } from "./mail-context.ts";
import { createMailPort } from "./mail-port.ts";
import { startMailTimer } from "./mail-timer.ts";
import { eraseCorrespondent } from "./mailboxes/local-copies.ts";
import { tendOutbox } from "./outbound/outbox-upkeep.ts";
import { replyDefaultsOf } from "./outbound/reply-target.ts";
import { followResolution } from "./outbound/resolution.ts";
import { actOnSend, sendProgressOf } from "./outbound/send-actions.ts";
import { rewriteReply } from "./reply-cards/rewritten-reply.ts";
import { sweepStaleReplies } from "./reply-cards/stale-replies.ts";
import type { MailSlots } from "./slots.ts";

export interface BeatReport {
  /** Absent where the channel poll reads the mailboxes, and after a failure. */
  sync: SyncReport | undefined;
  poll: PollReport | undefined;
}

/** The mail of one brand. It asks for nobody's rights, apart from `port`. */
export interface Mail extends MailContext {
  channels: Channels;
  port: MailPort;
  /** For backfills. A round is `sync`. */
  mailboxSync: MailboxSync;
  learnerMail: LearnerMailSource;
  /** One round over all mailboxes, through the inbox's hooks. Mail that support took waits for `channels.poll`. */
  sync(): Promise<SyncReport>;
  /** What the timer does. It begins when the beat under way has ended. */
  beat(): Promise<BeatReport>;
  /** Those that can take mail now. */
  desks(): DeskRoute[];
  /** Gives "support" for a person's mail that was sorted to support and is queued for its run. */
  handToSupport(mail: HandOver): Promise<DeskRoute | undefined>;
  /** Queues a stored mail for support, whatever its verdict. False when nobody holds the desk or its mailbox is gone. */
  intakeSupport(record: MessageRecord, raw: RawEmail): Promise<boolean>;
  sendProgressOf(card: ApprovalItem): SendProgress | undefined;
  actOnSend(card: ApprovalItem, request: SendActionRequest & { by: string }): Promise<void>;
  replyDefaults(matter: Matter): ReplyDefaults | undefined;
  rewriteReply(context: RevisionContext): Promise<Drafted>;
  supportThreads(call: ToolCall): Promise<ToolResult>;
  followDecision(card_id: string): Promise<void>;
  erase(address: string): number;
}

export function createMail(brand: Brand, slots: MailSlots): Mail {
  const context = openMailContext(brand, slots);
  const road = openRoad(context);
  const channels = createChannels(road);
  const mailboxSync = createMailboxSync(road);
  const sync = (): Promise<SyncReport> => syncMailboxes(road, mailboxSync);

  /** A step that fails keeps no later one from running. */
  const step = async <Result>(what: string, run: () => Promise<Result>): Promise<Result | undefined> => {
    try {
      return brand.disposal.aborted ? undefined : await run();
    } catch (error) {
      if (!brand.disposal.aborted) brand.server.report(what, error);
      return undefined;
    }
  };

  let nextOrphanSweepMs = 0;
  const runBeat = async (): Promise<BeatReport> => {
    const readMail = async () => (await context.inbox()).poll?.() ?? sync();
    const synced = context.inbox_intake === "message_sync" ? await step("syncing mail", readMail) : undefined;
    const poll = await step("polling the mail channels", () => channels.poll());
    await step("tending the outbox", () => tendOutbox(road));
    await step("redrafting stale replies", () => sweepStaleReplies(brand));
    const nowMs = Date.parse(brand.clock.now());
    if (nowMs >= nextOrphanSweepMs) {
      nextOrphanSweepMs = nowMs + DAY_MS;
      await step("archiving orphan conversations", () => sweepOrphanConversations(context));
    }
    await step("the inbox's share of a beat", async () => (await context.inbox()).afterBeat?.());
    return { sync: synced, poll };
  };

  let latest: Promise<unknown> = Promise.resolve();
  const inTurn = <Result>(run: () => Result | Promise<Result>): Promise<Result> => {
    const turn = latest.then(run);
    // Whoever asked for the turn gets its failure.
    latest = turn.catch(() => undefined);
    return turn;
  };
  // All who ask during one beat share the next, so that no flood of requests queues logins at the provider.
  let nextBeat: Promise<BeatReport> | undefined;
  const beat = (): Promise<BeatReport> =>
    (nextBeat ??= inTurn(() => {
      nextBeat = undefined;
      return runBeat();
    }));

  const startTimerOnceConnected = (): void => {
    if (context.mailboxes.mailAccounts().length > 0) startMailTimer(brand);
  };
  startTimerOnceConnected();
  context.mailboxes.onMailChange(startTimerOnceConnected);
  brand.onStop(() => Promise.all([mailboxSync.stop(), road.list.close(), latest]));

  return {
    ...context,
    channels,
    port: createMailPort(road, channels, { beat, inTurn }),
    mailboxSync,
    learnerMail: createLearnerMailSource(road, mailboxSync),
    sync,
    beat,
    desks: () => openDesks(road),
    handToSupport: (mail) => handToSupport(road, mail),
    intakeSupport: (record, raw) => intakeSupport(road, record, raw),
    sendProgressOf: (card) => sendProgressOf(road, card),
    actOnSend: (card, request) => actOnSend(road, card, request),
    replyDefaults: (matter) => replyDefaultsOf(context, matter),
    rewriteReply: (revision) => rewriteReply(slots, revision),
    supportThreads: (call) => supportThreads(context, call),
    erase: (address) => eraseCorrespondent(context, address),
    async followDecision(card_id) {
      const card = brand.cards.get(card_id);
      if (!card) return;
      road.holds.followDecision(card);
      await followResolution(context, card);
    },
  };
}
