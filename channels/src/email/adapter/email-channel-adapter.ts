/*
 * Connects one mailbox to the delivery pipeline. Polling, by the adapter's loop or by a caller,
 * claims a scan lease, scans the folder and passes each mail to the handler, whose outcome decides
 * whether the mail is moved to the archive folder. Separately, a raw mail can be turned into an
 * inbound draft with its thread and raw copy, and outgoing mail goes through the outbox to the
 * mailer. One abort controller ends the waits and the loop; `stop` replaces it once everything has
 * settled, so the adapter can be started again.
 */
import { setTimeout as delay } from "node:timers/promises";
import { MINUTE_MS } from "@plenvaro/contracts/durations";
import { normalizeMailAddress } from "@plenvaro/contracts/mail";
import { ChannelError } from "../../delivery/channel-error.ts";
import type { InboundDraft, PipelineAdapter } from "../../delivery/inbound/inbound-event.ts";
import { MemoryMailboxStateStore, type MailboxStateStore } from "../../delivery/stores/mailbox-state.ts";
import { scanFolder } from "../folder-scan.ts";
import { asRawEmail, INBOX, type MailHealth, type MailSource, type RawEmail } from "../mail-source.ts";
import { archiveMail, existingSpelling, isHistorical, observation } from "../mailbox-actions.ts";
import type { Mailer } from "../mailer.ts";
import { parseMail } from "../parsing/parse-mail.ts";
import { storeRawCopy } from "../parsing/raw-copy.ts";
import { claimScan } from "../scan-lease.ts";
import { MailThreads } from "../threads/mail-threads.ts";
import { formatFromHeader } from "../threads/reply-headers.ts";
import { outcomeOf, type EmailAdapterOptions, type MailHandler } from "./adapter-options.ts";
import { inboundOfMail, subChannelHintsOf } from "./inbound-mail.ts";
import { sendOnce, type MailerInput, type MailerResult, type OutgoingMail, type SendOutcome } from "./send-once.ts";

export const DEFAULT_INTERVAL_MS = MINUTE_MS;

/** The channel "email" of one mailbox: it reads new mail in rounds, turns a mail into an inbound event, and sends. */
export class EmailChannelAdapter implements PipelineAdapter<OutgoingMail, SendOutcome> {
  readonly name = "email";
  readonly address: string;
  /** Whether the last round found another one at work. */
  leaseBusy = false;
  private readonly options: EmailAdapterOptions;
  private readonly threads: MailThreads;
  /**
   * Rounds under way, including those a caller began through `poll`, so that `stop` can wait for
   * them.
   */
  private readonly rounds = new Set<Promise<unknown>>();
  /**
   * Filled at the first round when no store was given, then kept, so the cursor carries over from
   * round to round.
   */
  private state: MailboxStateStore | undefined;
  /**
   * The last folder listing that wasn't empty; empty means that the next lookup asks the source.
   */
  private folders: readonly string[] = [];
  private stopping = new AbortController();
  private loop: Promise<void> | undefined;

  constructor(options: EmailAdapterOptions) {
    this.options = options;
    this.address = normalizeMailAddress(options.address);
    this.state = options.mailbox_state;
    this.threads = new MailThreads({ ...options, outbox: options.outbox?.store });
  }

  capabilities(): Record<string, boolean> {
    const { source, mailer } = this.options;
    return {
      receive: source !== undefined,
      send: mailer !== undefined,
      thread: true,
      attachments: true,
      streaming: false,
    };
  }

  /** With a handler, polls until `stop`. Without one, the rounds are the caller's. */
  start(handler?: MailHandler): void {
    // While a loop exists, a second call changes nothing, and its handler is not used.
    if (handler) this.loop ??= this.receive(handler, this.stopping.signal);
  }

  /** Settles when the round under way has finished the mail at hand. */
  async stop(): Promise<void> {
    // The abort comes first, or the loop would go on polling and never settle. `allSettled` lets a
    // failed round pass without making `stop` fail. The new controller comes last, because rounds
    // and waits that are still running read `this.stopping`.
    this.stopping.abort();
    await Promise.allSettled([this.loop, ...this.rounds]);
    this.stopping = new AbortController();
    this.loop = undefined;
  }

  /** `stop` ends the wait at once. */
  async sleep(ms: number): Promise<void> {
    const { signal } = this.stopping;
    // A listener added after the abort would never fire, and the wait would last its full time.
    if (signal.aborted) return;
    const { promise, resolve } = Promise.withResolvers<void>();
    const wake = (): void => resolve();
    signal.addEventListener("abort", wake);
    // Either ending wakes it, also the rejection by which an aborted `delay` ends. The clock's own
    // `sleep` gets no signal, so there the listener is what cuts the wait short. With `ref: false`
    // the timer alone doesn't keep the process alive.
    (this.options.clock.sleep?.(ms) ?? delay(ms, undefined, { signal, ref: false })).then(wake, wake);
    await promise;
    // The controller outlives many waits; without this, each would leave a listener on it.
    signal.removeEventListener("abort", wake);
  }

  /** One round. Answers how many mails were dealt with. */
  async poll(handler: MailHandler): Promise<number> {
    const round = this.round(handler);
    this.rounds.add(round);
    // The caller still gets the round's error; `finally` just takes the round off the set.
    return round.finally(() => this.rounds.delete(round));
  }

  async toInbound(value: unknown, workspace_id: string): Promise<InboundDraft> {
    const { clock, messages, classify_sub_channel } = this.options;
    const raw = asRawEmail(value);
    // Read once, so that parsing, classification, the raw copy and the draft carry the same time.
    const at = clock.now();
    const mail = await parseMail(raw, at);
    const thread_id = this.threads.place(mail, this.address);
    const sub = await classify_sub_channel?.(subChannelHintsOf(mail), at);
    // The classification is noted on the thread, so `place` has to run first to give its id.
    if (sub) this.threads.annotate(thread_id, { channel: sub.channel, channel_meta: sub.meta });
    // The same Message-ID can be stored for several accounts; the copy of this address is the one
    // to reuse. Without it, a new raw copy is stored.
    const stored = messages?.withMessageId(mail.message_id).find(({ account }) => account === this.address);
    const raw_ref = stored?.raw_ref ?? storeRawCopy(this.options, raw, { sender: mail.from.email, at });
    return inboundOfMail(mail, { workspace_id, thread_id, raw_ref, received_at: at, sub });
  }

  /** Sends at most once for a key. The caller has checked the approval, the halt and a hold on the sender. */
  async send(mail: OutgoingMail): Promise<SendOutcome> {
    const { outbox, clock } = this.options;
    if (!outbox) throw new ChannelError("invalid_input", "未注入 Outbox，邮件适配器无法发信");
    // Checked before `sendOnce` runs, so a missing mailer fails the call before the outbox is
    // involved.
    this.mailerOrThrow();
    return sendOnce(mail, this, outbox, clock);
  }

  async sendViaMailer(input: MailerInput): Promise<MailerResult> {
    const { sender_name, display_name, send_as } = this.options;
    const { to, cc, bcc, headers, text, html, message_id, idempotency_key, attachments, extra_headers } = input;
    const answer = await this.mailerOrThrow().send({
      from: formatFromHeader(sender_name || display_name, send_as || this.address),
      to,
      ...headers,
      text,
      message_id,
      idempotency_key,
      ...(cc?.length && { cc }),
      ...(bcc?.length && { bcc }),
      ...(html !== undefined && { html }),
      ...(attachments?.length && { attachments }),
      ...(extra_headers && { extra_headers }),
      ...(input.wantRaw && { capture_raw: true, date: input.sent_at }),
    });
    const { raw, sender_mismatch, rejected } = answer;
    return {
      external_id: answer.message_id || message_id,
      ...(raw !== undefined && { raw }),
      ...(answer.confirmed === true && { confirmed: true }),
      ...(sender_mismatch && { sender_mismatch }),
      ...(rejected?.length && { rejected }),
    };
  }

  /**
   * Failures to list or append are reported and answered with false instead of being thrown, so a
   * missing copy doesn't look like a failed send.
   */
  async appendSentToArchive(raw: string | Uint8Array, sent_at: string): Promise<boolean> {
    const { source, sent_archive_folder, sent_archive_enabled = true, support_mailbox, on_error } = this.options;
    if (!sent_archive_folder || !sent_archive_enabled || support_mailbox?.shadow_mode || !source?.appendMessage)
      return false;
    try {
      const folder = await this.archiveFolderOn(source, sent_archive_folder);
      return await source.appendMessage(folder, raw, { seen: true, date: sent_at });
    } catch (error) {
      on_error?.(error);
      return false;
    }
  }

  /** Where the mailbox holds a mail of ours: the evidence for an outbox row whose outcome is open. */
  async findSent(message_id: string): Promise<string | undefined> {
    const { source, sent_archive_folder } = this.options;
    const filedByProvider = await source?.findMessageId(message_id);
    // The source's own search comes first; the configured folder is searched as a second step,
    // when that found nothing.
    if (filedByProvider || !source || !sent_archive_folder) return filedByProvider;
    return source.findMessageId(message_id, [await this.archiveFolderOn(source, sent_archive_folder)]);
  }

  async archiveFolderOn(source: MailSource, configured: string): Promise<string> {
    // A listing that fails is tried again the next time.
    if (this.folders.length === 0) this.folders = (await source.listFolders?.().catch(() => [])) ?? [];
    return existingSpelling(configured, this.folders);
  }

  /** A mailbox that only sends is healthy; one that can't send is not. */
  async health(): Promise<MailHealth> {
    // The defaults apply where a side isn't configured, as `?.` then gives undefined. With a
    // healthy mailer and no source the answer is `ok: true` with the detail "imap: 未配置".
    const [reading = { ok: true, detail: "imap: 未配置" }, sending = { ok: false, detail: "smtp: 未配置" }] =
      await Promise.all([
        this.options.source?.health().then(explained("imap: 不可用")),
        this.options.mailer?.health().then(explained("smtp: 不可用")),
      ]);
    const detail = [reading.detail, sending.detail].filter(Boolean).join("; ");
    return { ok: reading.ok && sending.ok, ...(detail && { detail }) };
  }

  private async receive(handler: MailHandler, signal: AbortSignal): Promise<void> {
    while (!signal.aborted) {
      // Caught here, a failing round doesn't end the loop. An error that arrives after the abort
      // is dropped.
      await this.poll(handler).catch((error: unknown) => signal.aborted || this.options.on_error?.(error));
      // The pause starts when the round is over, so the loop's own rounds don't overlap, however
      // long one takes.
      await this.sleep(this.options.interval_ms ?? DEFAULT_INTERVAL_MS);
    }
  }

  private async round(handler: MailHandler): Promise<number> {
    const { source, clock, scan_owner: owner, scan_lease_ms: ttl_ms, mailbox = INBOX, support_mailbox } = this.options;
    if (!source) throw new ChannelError("invalid_input", "未注入 MailSource，邮件适配器无法收信");
    const state = (this.state ??= new MemoryMailboxStateStore());
    // `using` gives the lease back on every way out, also when the scan throws.
    using lease = claimScan({ state, clock, key: this.address, owner, ttl_ms }, this.stopping.signal);
    this.leaseBusy = !lease;
    if (!lease) return 0;
    // The `await` matters: with a bare `return` the lease would be disposed while the scan was
    // still running.
    return await scanFolder({
      state,
      lease,
      source,
      folder: mailbox,
      at: clock.now(),
      first_since: support_mailbox?.connected_at,
      handle: (raw) => this.handOver(raw, handler, source),
      onError: (error) => this.options.on_error?.(error),
      onFault: (recorded) => this.options.on_folder_fault?.({ account: this.address, ...recorded }),
    });
  }

  /**
   * An error from the handler is left to rise into the scan, which offers the mail again. The
   * checks run from handler to archive, and each early return leaves the mail in its folder.
   */
  private async handOver(raw: RawEmail, handler: MailHandler, source: MailSource): Promise<void> {
    const { support_mailbox: policy = {}, archive_folder, archive_mark_read = true, on_mailbox_action } = this.options;
    if (isHistorical(raw, policy)) return;
    const outcome = outcomeOf(await handler(raw));
    // A skip takes precedence over `support`: it is reported, and the mail isn't moved.
    if (outcome?.skip) return on_mailbox_action?.(observation(this.address, raw, outcome.skip));
    // A handler that returns nothing, or something that isn't a `HandlerOutcome`, counts as not
    // support.
    if (!outcome?.support || !archive_folder) return;
    // Shadow mode reports the mail at the point where it would otherwise be moved.
    if (policy.shadow_mode) return on_mailbox_action?.(observation(this.address, raw, "shadow_mode"));

    const to_folder = await this.archiveFolderOn(source, archive_folder);
    const action = await archiveMail(source, raw, { account: this.address, to_folder, mark_read: archive_mark_read });
    on_mailbox_action?.(action);
  }

  private mailerOrThrow(): Mailer {
    if (this.options.mailer) return this.options.mailer;
    throw new ChannelError("provider_unavailable", "没有注入发信端（SMTP / Gmail 连接器）");
  }
}

/**
 * Drops the detail of a healthy side, so `health` joins just the explanations of what fails or
 * isn't configured.
 */
function explained(fallback: string): (health: MailHealth) => MailHealth {
  return ({ ok, detail }) => (ok ? { ok } : { ok, detail: detail || fallback });
}
